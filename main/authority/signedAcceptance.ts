/**
 * Checks offline what a signed acceptance proves: that the hosted service received it from an
 * account, for exactly these records of this board. Anybody who can write to the board can create
 * records, but only the trusted key can create a receipt.
 */

import type { AcceptanceSigningRequest } from "../../common/authority/signedAcceptance.js";
import { isJsonObject, type JsonObject, membersOf, objectsIn } from "../../common/lib/json.js";
import { BUILTIN_RELEASE_PACK_TRUST_ANCHORS } from "../../common/product.js";
import { isSignedBy, readEd25519Key } from "../platform/ed25519.js";
import { compactTimestamp } from "../platform/times.js";
import { bareFingerprint, releasePackKeyFingerprint } from "./releasePackAnchors.js";
import { signingCanonicalJson } from "./signingCanonicalJson.js";

/**
 * Stands both in the envelope and as the first line of the signed bytes, so a signature that the
 * same key made for another purpose doesn't verify here. Changing it invalidates existing
 * receipts.
 */
const ACCEPTANCE_DOMAIN = "corvane.operator_acceptance.v1";
const ACCEPTANCE_RECEIPT_KIND = "corvane.operator_acceptance";
/** Keys that the operator added for packs aren't trusted here. */
export const ACCEPTANCE_TRUST_ANCHORS = BUILTIN_RELEASE_PACK_TRUST_ANCHORS;

/**
 * With a hash of 64 hex digits the id has 72 characters, within the 128 that the request form
 * allows for a board id.
 */
export function acceptanceBoardId(genesisChainHash: string): string {
  return `genesis:${genesisChainHash}`;
}

// The request

const CHAIN_HASH = /^[0-9a-f]{64}$/;
/**
 * One leading letter or digit and up to 199 more characters, so 1 to 200 in all.
 */
const RECORD_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,199}$/;

/** In the order in which they are checked. */
const REQUEST_FORMS: [keyof AcceptanceSigningRequest, RegExp, string][] = [
  ["board_id", /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/, "board id"],
  ["task_id", /^TASK-[0-9]{1,8}$/, "task id"],
  ["agent_id", /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/, "agent id"],
  ["dispatch_id", RECORD_ID, "dispatch record id"],
  ["verify_record_id", RECORD_ID, "verify record id"],
  ["dispatch_chain_hash", CHAIN_HASH, "dispatch chain hash"],
  ["verify_chain_hash", CHAIN_HASH, "verify chain hash"],
  ["chain_head_hash", CHAIN_HASH, "chain head hash"],
  ["verified_head", /^[0-9a-f]{7,64}$/, "verified head"],
];
const MAX_CHAIN_POSITION = 10_000_000;

/**
 * Answers with the first problem in the order of `REQUEST_FORMS`, or `undefined` if the body is
 * well formed. The chain position comes last because it is the one number among the texts.
 */
export function validateAcceptanceRequestBody(body: AcceptanceSigningRequest): string | undefined {
  for (const [member, form, name] of REQUEST_FORMS) {
    const value = body[member];
    // Null is accepted for this member alone. Leaving it out is still malformed.
    const mayBeNull = member === "verified_head";
    if (mayBeNull && value === null) continue;
    // The type is checked first because `test` converts its argument: the number 1234567 would
    // otherwise pass as a verified head.
    if (typeof value !== "string" || !form.test(value)) return `the ${name} is malformed`;
  }
  const { chain_position: position } = body;
  // Positions count from 1. 0, 1.5, 10,000,001 and the text "5" are all refused.
  const isInRange = Number.isInteger(position) && position >= 1 && position <= MAX_CHAIN_POSITION;
  return isInRange ? undefined : "the chain position is out of range";
}

// The receipt

export interface AcceptanceKey {
  /**
   * Compared exactly with the `key_id` of the signed envelope.
   */
  key_id: string;
  public_key_pem: string;
}

const MAX_KEYS = 16;
const MAX_PEM_LENGTH = 1024;

/**
 * Malformed entries are dropped one by one instead of spoiling the whole answer. The limit applies
 * after that, so they don't use up any of the 16 places.
 */
export function parseAcceptanceKeys(answer: unknown): AcceptanceKey[] {
  return objectsIn(membersOf(answer).keys)
    .flatMap(({ key_id, public_key_pem }) => {
      const isKey = typeof key_id === "string" && key_id !== "";
      // Only type and length are checked here. Whether the text holds a usable key shows during
      // verification.
      const isPem = typeof public_key_pem === "string" && public_key_pem.length <= MAX_PEM_LENGTH;
      return isKey && isPem ? [{ key_id, public_key_pem }] : [];
    })
    .slice(0, MAX_KEYS);
}

export type AcceptanceVerification =
  | {
      ok: true;
      receiptId: string;
      keyId: string;
      keyFingerprint: string;
      publicKeyPem: string;
      userId: string;
      tenantId: string | null;
      /**
       * The text from the receipt. Only its type is checked, not that it is a date.
       */
      acceptedAt: string;
    }
  | { ok: false; reason: string };

/** The hosted service signs the same bytes. */
export function acceptanceSigningBytes(receipt: JsonObject): Buffer {
  // The newline separates the two parts unambiguously, because the canonical JSON escapes newlines
  // and so contains none itself.
  return Buffer.from(`${ACCEPTANCE_DOMAIN}\n${signingCanonicalJson(receipt)}`);
}

/** Answers with the first reason against a receipt. */
export function verifySignedAcceptance(
  signed: unknown,
  keys: readonly AcceptanceKey[],
  expected?: AcceptanceSigningRequest,
  anchors: readonly string[] = ACCEPTANCE_TRUST_ANCHORS,
): AcceptanceVerification {
  // The checks go from form to key, pin and signature, and only then to content. Keep the
  // signature before the content, so that the values compared and returned are ones that the
  // pinned key signed.
  const refused = (reason: string) => ({ ok: false, reason }) as const;
  if (!isJsonObject(signed)) return refused("the receipt is not an object");
  const { domain, algorithm, key_id: keyId, signature, receipt } = signed;
  if (domain !== ACCEPTANCE_DOMAIN) return refused("the receipt is for a different signing domain");
  if (algorithm !== "Ed25519") return refused("the receipt algorithm is not Ed25519");
  if (typeof keyId !== "string" || keyId === "") return refused("the receipt has no key id");
  // Decoding base64 skips foreign characters, so different texts could otherwise stand for the
  // same signature. A text of the wrong length passes here and fails when the signature is
  // verified.
  if (typeof signature !== "string" || !/^[A-Za-z0-9+/]*={0,2}$/.test(signature)) {
    return refused("the receipt signature is malformed");
  }
  if (!isJsonObject(receipt)) return refused("the receipt body is missing");
  if (receipt.kind !== ACCEPTANCE_RECEIPT_KIND || receipt.v !== "1") {
    return refused("the receipt is not an operator acceptance");
  }
  // The first key with this id counts, and later duplicates are ignored. Being in `keys` isn't
  // enough, since the key must also match an anchor.
  const publicKeyPem = keys.find(({ key_id }) => key_id === keyId)?.public_key_pem;
  if (publicKeyPem === undefined) return refused("no published key matches the receipt key id");
  const keyFingerprint = releasePackKeyFingerprint(Buffer.from(publicKeyPem));
  const isPinned = anchors.some((anchor) => bareFingerprint(anchor.trim()) === keyFingerprint);
  // A missing fingerprint is refused separately, so that it can't match an anchor that also yields
  // none.
  if (!keyFingerprint || !isPinned) {
    return refused("the signing key is not a pinned Ostrand platform key");
  }
  if (!isReceiptSigned(receipt, publicKeyPem, signature)) {
    return refused("the signature does not verify");
  }
  // Without `expected` nothing is compared. Otherwise each of its members must be strictly equal:
  // a `verified_head` of null needs null in the receipt, and an absent one doesn't match.
  // Additional members of the receipt are ignored.
  const other = Object.entries(expected ?? {}).find(([member, value]) => receipt[member] !== value);
  if (other) return refused(`the receipt ${other[0]} does not match this acceptance`);
  // `tenant_id` may be null but not absent, because `undefined` fails both of its tests.
  const { receipt_id, user_id, tenant_id, accepted_at } = receipt;
  if (
    typeof receipt_id !== "string" ||
    typeof user_id !== "string" ||
    typeof accepted_at !== "string" ||
    (typeof tenant_id !== "string" && tenant_id !== null)
  ) {
    return refused("the receipt is missing its identity fields");
  }
  return {
    ok: true,
    receiptId: receipt_id,
    keyId,
    keyFingerprint,
    publicKeyPem,
    userId: user_id,
    tenantId: tenant_id,
    acceptedAt: accepted_at,
  };
}

function isReceiptSigned(receipt: JsonObject, pem: string, signature: string): boolean {
  try {
    const key = readEd25519Key(pem);
    // Throws for values that the canonical form doesn't allow. A receipt containing 1.5, for
    // example, ends in the `catch` and counts as not signed.
    const bytes = acceptanceSigningBytes(receipt);
    return key !== undefined && isSignedBy(key, bytes, Buffer.from(signature, "base64"));
  } catch {
    // The receipt contains a value that can't have been signed.
    return false;
  }
}

// Its record

/** Members stand in the order in which they are written. */
export function buildOperatorAcceptanceRecord(
  taskId: string,
  signed: JsonObject,
  verification: Extract<AcceptanceVerification, { ok: true }>,
  { now, nonce, caveats = [] }: { now: Date; nonce: string; caveats?: readonly string[] },
) {
  // Picks the five members of the envelope by name, so anything else in it stays out of the
  // record.
  const { domain, receipt, algorithm, key_id, signature } = signed;
  // The ids come from the receipt, while `taskId` comes from the caller. They agree only if the
  // caller verified the receipt with an `expected` request for that task.
  const { agent_id, dispatch_id, verify_record_id } = membersOf(receipt);
  const { receiptId, keyId, keyFingerprint, publicKeyPem } = verification;
  // Without caveats, `verifyCaveats` is absent rather than an empty list. `at` is the time of this
  // record; the time of acceptance and the user stay inside `signed.receipt`.
  return {
    id: `operator-acceptance-${compactTimestamp(now, { utc: true })}Z-${nonce}-${taskId}`,
    type: "operator_acceptance" as const,
    taskId,
    agent: agent_id,
    dispatchId: dispatch_id,
    verifyRecordId: verify_record_id,
    ...(caveats.length > 0 && { verifyCaveats: [...caveats] }),
    receiptId,
    keyId,
    keyFingerprint,
    // Lets the receipt be checked offline, even after the key was replaced.
    publicKeyPem,
    signed: { domain, receipt, algorithm, key_id, signature },
    at: now.toISOString(),
  };
}
