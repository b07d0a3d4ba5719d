/*
 * Talks to the evidence service in steps that build on each other: a bundle is fetched or a record
 * stored, an injection refers to it by hash and ids, and the hash of a response is bound to that
 * injection. A dispatch takes the first steps in `assembleAndInject` and leaves the binding to a
 * later `bindSignalResponse`. Decisions and canon texts go through all steps at once in
 * `recordSigned`. Requests are sent through `ask` inside a step given to `orNull`, where a missing
 * required field throws and so ends the step. The only state kept here is the hash of each
 * project's last recorded canon text.
 */
import type {
  BundleScope,
  WendrelDispatchLink,
  WendrelSignalLink,
} from "../../common/board/evidenceLinks.js";
import type { EvidenceRequest } from "../../common/hosted/evidence.js";
import { type JsonObject, objectsIn, textOrAbsent, textOrEmpty } from "../../common/lib/json.js";
import {
  askService,
  EVIDENCE_SERVICE,
  type EvidenceService,
  isServiceConfigured,
  nullOnFailure,
  serviceUrl,
} from "./evidenceService.js";

/**
 * Creates signed records of what agents were told and what they answered. Without a configured
 * service, nothing is sent and every function returns null.
 */

const RECORDS = "/v1/wendrel/records";
const INJECTIONS = "/v1/wendrel/injections";

export function isWendrelConfigured(): boolean {
  return isServiceConfigured(EVIDENCE_SERVICE);
}

/** The address where anybody can verify a bound record. */
export function wendrelVerifyUrl(boundId: string, service = EVIDENCE_SERVICE): string | undefined {
  return isServiceConfigured(service) ? serviceUrl(service, verifyPath(boundId)) : undefined;
}

/**
 * Shared by the public link and `verifyBoundInjection`, so that both name the same proof. The id
 * is encoded because it has to stay one path segment, even with a slash in it.
 */
function verifyPath(boundId: string): string {
  return `/v1/public/wendrel/injections/${encodeURIComponent(boundId)}/verify`;
}

/** The recent records of a project, in the service's own format. */
export interface ContextBundle {
  bundle_hash: string;
  records: readonly {
    id: string;
    record_type: string;
    source_ref: string | null;
    content_text: string;
    this_record_hash: string;
  }[];
  /**
   * Falls back to the length of `records` if the service sends no number.
   */
  record_count: number;
  bundle_assembled_at: string;
  truncated: boolean;
  note: string | null;
}

interface InjectionRequest {
  projectId: string;
  agentName: string;
  agentSurface: string;
  scope?: BundleScope;
  /**
   * Left out of the query if undefined. A 0 is sent as it is.
   */
  maxRecords?: number;
  tenantId?: string;
}

interface Injection {
  link: WendrelDispatchLink;
  bundle: ContextBundle;
}

/** Collects what a project's agents should know, and records that this agent received it. */
export async function assembleAndInject(
  { projectId, agentName, agentSurface, scope = "week", maxRecords, tenantId }: InjectionRequest,
  service = EVIDENCE_SERVICE,
): Promise<Injection | null> {
  if (!isServiceConfigured(service)) return null;
  return await orNull("assembleAndInject", async () => {
    // An empty `tenantId` from the caller replaces the service's own, and then leaves `tenant_id`
    // out of both requests.
    const tenant = tenantId ?? service.tenantId;
    const query = new URLSearchParams({
      project_id: projectId,
      scope,
      ...(tenant && { tenant_id: tenant }),
      ...(maxRecords !== undefined && { max_records: String(maxRecords) }),
    });
    // The bundle has to come first, because the injection names its hash and the ids of its
    // records. If an id or the hash is missing, `bundleOf` throws and no injection is recorded.
    const bundle = bundleOf(await ask(service, { path: `/v1/wendrel/bundle?${query}` }));
    const injectionId = await recordInjection(service, {
      ...(tenant && { tenant_id: tenant }),
      project_id: projectId,
      bundle_hash: bundle.bundle_hash,
      bundle_record_ids: bundle.records.map(({ id }) => id),
      agent_name: agentName,
      agent_surface: agentSurface,
      scope,
    });
    // The link only refers to the bundle. Its `injectionId` is what `bindSignalResponse` needs
    // later as `originalInjectionId`, so it has to be kept until the agent has answered.
    const link = {
      injectionId,
      bundleHash: bundle.bundle_hash,
      scope,
      recordCount: bundle.record_count,
      assembledAt: bundle.bundle_assembled_at,
    };
    return { link, bundle };
  });
}

interface BindingRequest {
  originalInjectionId: string;
  /** SHA-256 as hexadecimal digits. */
  responseHash: string;
  responseRecordedAt?: string | undefined;
}

/**
 * Links an agent's return to what it was told. The service signs this link, so that it can be shown
 * to others as proof.
 */
export async function bindSignalResponse(
  { originalInjectionId, responseHash, responseRecordedAt }: BindingRequest,
  service = EVIDENCE_SERVICE,
): Promise<WendrelSignalLink | null> {
  if (!isServiceConfigured(service) || originalInjectionId === "") return null;
  // A SHA-256 hash has 32 bytes with two digits each. A value of another length is turned down
  // before anything is sent.
  if (responseHash.length !== 64) {
    return warned("bindSignalResponse: invalid responseHash (expected 64-hex)");
  }
  return await orNull("bindSignalResponse", async () => {
    const bound = await bindResponse(
      service,
      originalInjectionId,
      responseHash,
      responseRecordedAt,
    );
    // These fields come from the service's answer, not from the request, because they belong with
    // the signature.
    const proof = {
      keyId: textOrAbsent(bound.key_id),
      tenantId: textOrAbsent(bound.tenant_id),
      projectId: textOrAbsent(bound.project_id),
      bundleHash: textOrAbsent(bound.bundle_hash),
      agentName: textOrAbsent(bound.agent_name),
      injectedAt: textOrAbsent(bound.injected_at),
      responseRecordedAt: textOrAbsent(bound.response_recorded_at),
      signature: textOrAbsent(bound.signature),
    };
    // One absent or empty field is enough for null. The request has been answered by then, so null
    // doesn't mean that nothing was sent.
    if (!isWhole(proof)) {
      return warned(
        "bindSignalResponse: bound row missing canonical portable-proof fields (signature/key_id/tenant/project/bundle/agent/timestamps)",
      );
    }
    // `boundAt` repeats the response time that the service returned, which `isWhole` has shown to
    // be there.
    return {
      boundInjectionId: needed(bound, "id"),
      originalInjectionId,
      responseHash,
      boundAt: proof.responseRecordedAt,
      ...proof,
    };
  });
}

type Whole<T> = { [K in keyof T]: NonNullable<T[K]> };

/**
 * As a type guard, it also removes `undefined` from the fields' types, so that the caller can use
 * them without further checks.
 */
function isWhole<T extends Record<string, string | undefined>>(fields: T): fields is T & Whole<T> {
  return Object.values(fields).every((field) => field !== undefined && field !== "");
}

/**
 * The first two fields come from the answer to the stored record, the last two from the answer to
 * the binding.
 */
interface RecordReceipt {
  recordId: string;
  recordHash: string;
  boundInjectionId: string;
  keyId: string;
}

export interface DecisionReceipt extends RecordReceipt {
  boundAt: string | undefined;
}

interface ContextRecord {
  projectId: string;
  metadata?: JsonObject;
  tenantId?: string;
}

/** Adds a decision of the operator to the signed record. */
export async function recordDecision(
  {
    decisionText,
    alternatives = [],
    ...record
  }: ContextRecord & { decisionText: string; alternatives?: readonly string[] },
  service = EVIDENCE_SERVICE,
): Promise<DecisionReceipt | null> {
  // A list of alternatives replaces an entry of that name in the caller's metadata. An empty list
  // leaves such an entry alone.
  const metadata = {
    ...record.metadata,
    ...(alternatives.length > 0 && { alternatives: [...alternatives] }),
  };
  const bound = await recordSigned(
    service,
    "recordDecision",
    decisionText,
    { ...record, metadata },
    {
      record_type: "decision",
      agent_surface: "decision",
    },
  );
  // The time of the injection stands in if the answer has no response time. With neither,
  // `boundAt` is undefined.
  return (
    bound && {
      ...bound.receipt,
      boundAt: textOrAbsent(bound.row.response_recorded_at) ?? textOrAbsent(bound.row.injected_at),
    }
  );
}

/** The hash of the text recorded last, by project. It is lost when the page reloads. */
const canonSnapshotHashes = new Map<string, string>();

/**
 * Records the decisions that are sent with a dispatch. The same text isn't recorded twice in a row.
 */
export async function recordCanonSnapshot(
  { canonText, ...record }: ContextRecord & { canonText: string },
  service = EVIDENCE_SERVICE,
): Promise<(RecordReceipt & { verifyUrl: string | undefined }) | null> {
  const hash = fnv1aHex(canonText);
  // Only the project's last text is compared: A, A is recorded once, but A, B, A three times. A
  // skipped text gives null, just like one that couldn't be recorded.
  if (canonSnapshotHashes.get(record.projectId) === hash) return null;
  // The caller's metadata comes last, so a `source` in it wins over this one.
  const metadata = { source: "corvane-continuity-canon", ...record.metadata };
  const bound = await recordSigned(
    service,
    "recordCanonSnapshot",
    canonText,
    { ...record, metadata },
    {
      record_type: "canon",
      agent_surface: "canon-snapshot",
    },
  );
  if (!bound) return null;
  // Set only after the whole chain has succeeded. If it were set earlier, a text that failed once
  // would be skipped at the next dispatch.
  canonSnapshotHashes.set(record.projectId, hash);
  const verifyUrl = wendrelVerifyUrl(bound.receipt.boundInjectionId, service);
  return { ...bound.receipt, verifyUrl };
}

/** Asks the service about a proof. Anybody may ask, so no token is sent. */
export async function verifyBoundInjection(
  boundId: string,
  service = EVIDENCE_SERVICE,
): Promise<JsonObject | null> {
  if (!isServiceConfigured(service) || boundId === "") return null;
  return await orNull("verifyBoundInjection", () =>
    ask(service, { path: verifyPath(boundId), token: "none" }),
  );
}

/**
 * Records a text, marks it as handed over, and binds it to itself as the answer. The service signs
 * only records that have an answer.
 */
async function recordSigned(
  service: EvidenceService,
  name: string,
  text: string,
  { projectId, metadata, tenantId = service.tenantId }: ContextRecord,
  kind: { record_type: string; agent_surface: string },
): Promise<{ receipt: RecordReceipt; row: JsonObject } | null> {
  // An empty project id or text ends here, before the first request.
  if (!isServiceConfigured(service) || projectId === "" || text === "") return null;
  return await orNull(name, async () => {
    const owner = { ...(tenantId && { tenant_id: tenantId }), project_id: projectId };
    const { record_type, agent_surface } = kind;
    const body = { ...owner, record_type, content_text: text, metadata };
    const record = await ask(service, { path: RECORDS, body });
    const [recordId, recordHash] = [needed(record, "id"), needed(record, "this_record_hash")];
    // The record forms a bundle of its own: its hash serves as the bundle's hash, and its id is
    // the only one listed.
    const injectionId = await recordInjection(service, {
      ...owner,
      bundle_hash: recordHash,
      bundle_record_ids: [recordId],
      agent_name: "operator",
      agent_surface,
      scope: "archive",
    });
    // Needs the id from the injection, so the three requests can't run side by side. The record's
    // hash is sent again, this time as the response.
    const row = await bindResponse(service, injectionId, recordHash);
    const keyId = textOrAbsent(row.key_id);
    // The record and its injection exist on the service by now. Null only says that there is no
    // signed receipt for them.
    if (!keyId || !row.signature) return warned(`${name}: bound row missing signature/key_id`);
    return { receipt: { recordId, recordHash, boundInjectionId: needed(row, "id"), keyId }, row };
  });
}

async function recordInjection(service: EvidenceService, body: object): Promise<string> {
  return needed(await ask(service, { path: INJECTIONS, body }), "id");
}

async function bindResponse(
  service: EvidenceService,
  injectionId: string,
  responseHash: string,
  recordedAt?: string,
): Promise<JsonObject> {
  const path = `${INJECTIONS}/${encodeURIComponent(injectionId)}/response`;
  const body = {
    response_hash: responseHash,
    ...(recordedAt && { response_recorded_at: recordedAt }),
  };
  return await ask(service, { path, body });
}

function ask(service: EvidenceService, request: Omit<EvidenceRequest, "timeoutMs">) {
  return askService(service, { part: "Wendrel", ...request });
}

/**
 * Reads a field without which the chain can't go on. An empty text counts as missing, and the
 * error ends the step that `orNull` was given.
 */
function needed(answer: JsonObject, field: string): string {
  const text = textOrAbsent(answer[field]);
  if (!text) throw new Error(`the answer has no ${field}`);
  return text;
}

/**
 * Strict about the ids, the hash and the time that later steps use, lenient about the rest: other
 * texts become empty or null, and `truncated` is false unless the service sends exactly true.
 */
function bundleOf(answer: JsonObject): ContextBundle {
  const records = objectsIn(answer.records).map((record) => ({
    id: needed(record, "id"),
    record_type: textOrEmpty(record.record_type),
    source_ref: textOrAbsent(record.source_ref) ?? null,
    content_text: textOrEmpty(record.content_text),
    this_record_hash: textOrEmpty(record.this_record_hash),
  }));
  return {
    bundle_hash: needed(answer, "bundle_hash"),
    records,
    record_count: typeof answer.record_count === "number" ? answer.record_count : records.length,
    bundle_assembled_at: needed(answer, "bundle_assembled_at"),
    truncated: answer.truncated === true,
    note: textOrAbsent(answer.note) ?? null,
  };
}

function orNull<Answer>(name: string, act: () => Promise<Answer>): Promise<Answer | null> {
  return nullOnFailure("[wendrel]", name, act);
}

/**
 * Returns null so that a caller can warn and give up in one statement.
 */
function warned(warning: string): null {
  console.warn(`[wendrel] ${warning}`);
  return null;
}

/** Uses UTF-16 code units, so that the hashes stay the same as in earlier versions. */
export function fnv1aHex(text: string): string {
  let hash = 2166136261;
  for (let at = 0; at < text.length; at += 1) {
    // `Math.imul` keeps the low 32 bits exactly. An ordinary product can exceed 2^53 and would
    // lose its lowest bits.
    hash = Math.imul(hash ^ text.charCodeAt(at), 16777619);
  }
  // The bitwise steps give a signed number, and `>>> 0` makes it unsigned, so that no minus sign
  // gets into the text. Padding keeps the length fixed: 255 becomes "000000ff".
  return (hash >>> 0).toString(16).padStart(8, "0");
}
