import { createHash, generateKeyPairSync, sign } from "node:crypto";
import type { JsonValue } from "../../../common/lib/json.js";
import { serveLocally } from "./localServer.js";

/** A local feed of signed releases for tests. */
export interface ReleaseFeed {
  url: string;
  /** The public key of its releases. */
  key: string;
  /** The requested addresses, oldest first. */
  requests: string[];
  /** The served files by name. Tests can change them. */
  files: Map<string, string | Buffer>;
  /** Signs a feed in which every release consists of this program, for this system. */
  publish(versions: readonly string[], program: string): void;
  /** Signs any manifest. */
  publishManifest(manifest: JsonValue): void;
  close(): void;
}

export async function startReleaseFeed(): Promise<ReleaseFeed> {
  const { privateKey, publicKey } = generateKeyPairSync("ed25519");
  const requests: string[] = [];
  const files = new Map<string, string | Buffer>();
  const server = await serveLocally((request, response) => {
    const name = request.url?.slice(1) ?? "";
    requests.push(name);
    const file = files.get(name);
    response.writeHead(file === undefined ? 404 : 200).end(file);
  });

  function publishManifest(content: JsonValue): void {
    const manifest = JSON.stringify(content);
    const signature = sign(null, Buffer.from(manifest), privateKey).toString("base64");
    files.set("releases.json", JSON.stringify({ manifest, signature }));
  }
  return {
    url: server.origin,
    key: publicKey.export({ format: "der", type: "spki" }).toString("base64"),
    requests,
    files,
    publish(versions, program) {
      const sha512 = createHash("sha512").update(program).digest("hex");
      const file = { path: "installer", size: Buffer.byteLength(program), sha512 };
      files.set("installer", program);
      const system = `${process.platform}-${process.arch}`;
      publishManifest({
        releases: versions.map((version) => ({ version, files: { [system]: file } })),
      });
    },
    publishManifest,
    close: server.close,
  };
}
