/*
 * Creates a new Ed25519 key with the openssl program, publishes its public half through a test
 * account service, and answers that service's sign requests with receipts signed by the key. Tests
 * may also call the same `sign` directly and use its `changes` to bend a receipt. Key and input
 * files live in a folder made for each signer.
 */
import { execFileSync } from "node:child_process";
import type { JsonObject } from "../../../common/lib/json.js";
import type { AccountService } from "../../account/testing/accountService.js";
import { sha256 } from "../../platform/sha256.js";
import { makeFolder } from "../../platform/testing/folders.js";

export interface AcceptanceSigner {
  /** The fingerprint of its key, in a spelling that people may use. */
  anchors: string[];
  /** Signs like another program, without using any of the code that checks signatures. */
  sign(request: JsonObject, changes?: JsonObject): JsonObject;
}

/** Lets the service sign acceptances and publish its key. */
export async function playAcceptanceSigner(service: AccountService): Promise<AcceptanceSigner> {
  const folder = await makeFolder("signer-");
  const openssl = (...args: string[]) => execFileSync("openssl", args, { cwd: folder });
  openssl("genpkey", "-algorithm", "ed25519", "-out", "key.pem");
  const pem = openssl("pkey", "-in", "key.pem", "-pubout").toString();

  function sign(request: JsonObject, changes: JsonObject = {}): JsonObject {
    const receipt = {
      kind: "corvane.operator_acceptance",
      v: "1",
      receipt_id: "r-1",
      user_id: "user-1",
      tenant_id: null,
      accepted_at: "2026-05-01T10:00:00.000Z",
      ...request,
      ...changes,
    };
    // Only the top level is sorted, by code unit: of the defaults, `accepted_at` comes first and
    // `v` last. Nested objects keep their own order.
    const sorted = Object.fromEntries(Object.entries(receipt).sort(([a], [b]) => (a < b ? -1 : 1)));
    const domain = "corvane.operator_acceptance.v1";
    const input = `${domain}\n${JSON.stringify(sorted)}`;
    // Each call overwrites `bytes`. The calls are synchronous, so two signatures can't mix their
    // input.
    execFileSync("bash", ["-c", "cat > bytes"], { cwd: folder, input });
    const command = ["pkeyutl", "-sign", "-rawin", "-inkey", "key.pem", "-in", "bytes"];
    const signature = openssl(...command).toString("base64");
    return { domain, algorithm: "Ed25519", key_id: "k-1", signature, receipt };
  }

  service.before.set("/v1/public/corvane/acceptance-keys", async () => ({
    status: 200,
    body: { keys: [{ key_id: "k-1", public_key_pem: pem }] },
  }));
  // Requests for other paths still reach the handler that was set before. `playLedger` replaces
  // `hosted` outright, so it has to run before this.
  const others = service.hosted;
  service.hosted = (request) =>
    request.path === "/v1/corvane/acceptances/sign"
      ? { status: 200, body: sign(request.body) }
      : others(request);
  // Without its marker lines and whitespace, the PEM text is plain base64. The fingerprint is the
  // hash of the decoded bytes, not of the text.
  const key = pem.replace(/-----.*-----|\s/g, "");
  return { anchors: [` SHA256:${sha256(Buffer.from(key, "base64"))}`], sign };
}
