import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { sha256 } from "../../platform/sha256.js";
import { makeFolder } from "../../platform/testing/folders.js";

const run = promisify(execFile);

/** Sealed with other programs than Ostrand's own code, and with a new key. */
const SEAL = `
mkdir -p root/sub
echo "All tests passed." > root/report.txt
echo "Two agents." > root/sub/agents.txt
openssl genpkey -algorithm ed25519 -out key.pem
openssl pkey -in key.pem -pubout -out root/tessaly_public_key.pem
(cd root && sha256sum report.txt sub/agents.txt > SHA256SUMS)
`;
const SIGN =
  "openssl pkeyutl -sign -rawin -inkey key.pem -in root/SHA256SUMS -out root/SHA256SUMS.sig";

export interface PackOptions {
  /** Shell commands that change the folder before or after it is sealed. */
  before?: string;
  after?: string;
  /** Creates `pack.tar` from the folder. */
  archive?: string;
  /** Creates `pack.tar.gz` from that. */
  zip?: string;
}

interface SealedPack {
  path: string;
  /** The fingerprint of its key. */
  fingerprint: string;
}

export async function makeSealedPack(options: PackOptions = {}): Promise<SealedPack> {
  const { before = "", after = "", archive = "tar -cf pack.tar root" } = options;
  const { zip = "gzip pack.tar" } = options;
  const cwd = await makeFolder("pack-");
  const script = ["set -e", SEAL, before, SIGN, after, archive, zip].join("\n");
  await run("bash", ["-c", script], { cwd });
  const pem = await readFile(path.join(cwd, "root", "tessaly_public_key.pem"), "utf8").catch(
    () => "",
  );
  const body = pem.replace(/-----.*-----|\s/g, "");
  return { path: path.join(cwd, "pack.tar.gz"), fingerprint: sha256(Buffer.from(body, "base64")) };
}
