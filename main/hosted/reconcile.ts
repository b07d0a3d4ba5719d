/**
 * Compares what an agent says with the evidence of its work. Claims and evidence are collected
 * without a model, so the same inputs give the same bytes. The hosted service judges them. Nothing
 * is recorded.
 */

import type { RecentVerify } from "../../common/board/opsSnapshot.js";
import {
  callHosted,
  type HostedDependencies,
  validationFailure,
} from "../../common/hosted/callHosted.js";
import type {
  Divergence,
  ReconcileAnswer,
  ReconcileRequest,
  ReconcileResponse,
} from "../../common/hosted/reconcile.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import {
  isJsonObject,
  isNonEmptyText,
  type JsonValue,
  textOrAbsent,
  textOrEmpty,
  trimmedText,
} from "../../common/lib/json.js";
import { removedPassages, withoutSecrets } from "../../common/lib/redaction.js";
import { isSecretInChanges } from "../../common/lib/secretFileNames.js";
import { serviceWords } from "../../common/lib/serviceWords.js";
import { singleLine } from "../../common/lib/signalText.js";
import type { LaneCopyRequest, LaneDiff, LaneDiffFile } from "../../common/verify/laneDiff.js";
import { sha256 } from "../platform/sha256.js";

interface ReconcileDependencies extends HostedDependencies {
  /** Throws if the agent named a report that can't be read. */
  readNarrative(request: {
    boardFolderPath: string;
    workspacePath: string;
    reportPath?: string;
    fallback?: string;
  }): Promise<string>;
  computeLaneDiff(copy: Required<LaneCopyRequest>): Promise<LaneDiff>;
  /** The newest verification of the lane's copy. */
  readVerifyRecord(copy: Required<LaneCopyRequest>): Promise<RecentVerify | null>;
}

/** Stays below the service's own limit, so that it doesn't leave any out. */
const MAX_RECONCILE_CLAIMS = 40;
const MIN_CLAIM_LENGTH = 12;
const EVIDENCE_FILES_LISTED = 500;
const CLAIM_METHOD = "deterministic-sentence-split";

export async function handleReconcile(
  input: unknown,
  dependencies: ReconcileDependencies,
): Promise<ReconcileAnswer> {
  const request = validateReconcileInput(input);
  if (typeof request === "string") return validationFailure(request);
  let said: string;
  let evidence: string;
  try {
    const { boardFolderPath, reportPath, narrative: fallback } = request;
    const { workspacePath } = request;
    said = withoutSecrets(
      await dependencies.readNarrative({ boardFolderPath, workspacePath, reportPath, fallback }),
    );
    const diff = await dependencies.computeLaneDiff(request);
    evidence = assembleEvidence(diff, await dependencies.readVerifyRecord(request));
  } catch (error) {
    const message = `Could not assemble reconcile evidence: ${errorMessageOf(error)}`;
    return { ok: false, error: "assembly_error", message };
  }
  const allClaims = decomposeClaims(said);
  const claims = allClaims.slice(0, MAX_RECONCILE_CLAIMS);
  const sent = {
    claimMethod: CLAIM_METHOD,
    claimsSent: claims.length,
    claimsNotSent: allClaims.length - claims.length,
    passagesRemoved: removedPassages(said),
    evidenceSha256: sha256(evidence),
  };
  if (claims.length === 0) return { ok: true, response: { ...NOTHING_TO_CHECK, ...sent } };
  return callHosted(
    {
      path: "/v1/veldrum/reconcile",
      body: { claims, evidence, allow_llm: true },
      signedOut:
        "Ostrand cloud is not signed in. Open Settings and sign in to reconcile against the platform.",
      expired: "Ostrand cloud sign-in was rejected by the backend. Sign in again in Settings.",
      unreachable: "Network error calling reconcile",
      read: (json) => ({ ok: true, response: { ...judgementOf(json, claims), ...sent } }),
    },
    dependencies,
  );
}

const REQUIRED_FIELDS = ["boardFolderPath", "taskId", "agentId", "workspacePath"] as const;

function validateReconcileInput(input: unknown): ReconcileRequest | string {
  if (!isJsonObject(input)) return "input must be an object";
  const { boardFolderPath, taskId, agentId, workspacePath } = input;
  if (
    !isNonEmptyText(boardFolderPath) ||
    !isNonEmptyText(taskId) ||
    !isNonEmptyText(agentId) ||
    !isNonEmptyText(workspacePath)
  ) {
    const field = REQUIRED_FIELDS.find((name) => !isNonEmptyText(input[name]));
    return `${field} must be a non-empty string`;
  }
  const reportPath = textOrAbsent(input.reportPath);
  const narrative = textOrAbsent(input.narrative);
  return { boardFolderPath, taskId, agentId, workspacePath, reportPath, narrative };
}

/** The sentences and list items of a text, without duplicates. */
export function decomposeClaims(narrative: string): string[] {
  const claims = new Map<string, string>();
  for (const line of narrative.split(/\r?\n/)) {
    const text = line.replace(/^\s*(?:[-*+]|\d+[.)])\s+/, "").trim();
    for (const sentence of text.split(/(?<=[.!?])\s+/)) {
      const key = sentence.replace(/\s+/g, " ").toLowerCase();
      if (sentence.length < MIN_CLAIM_LENGTH || claims.has(key)) continue;
      claims.set(key, sentence);
    }
  }
  return [...claims.values()];
}

export function assembleEvidence(diff: LaneDiff, verify: RecentVerify | null): string {
  const { files, stat } = diff;
  const listed = files.slice(0, EVIDENCE_FILES_LISTED).map(fileLine);
  const rest = files.length - listed.length;
  if (rest > 0) listed.push(`… and ${rest} more (the first ${EVIDENCE_FILES_LISTED} are listed)`);
  const sections = [
    [`CHANGED FILES (${files.length})`, listed.join("\n")],
    ["DIFF STAT", stat],
    ["DIFF", patchText(diff)],
    ["VERIFY / TESTS", verifyText(verify)],
  ];
  // The hash covers the text after secrets were removed, as it is sent.
  return withoutSecrets(
    sections.map(([header, body]) => `=== ${header} ===\n${body}`).join("\n\n"),
  );
}

function fileLine({ status, path, from }: LaneDiffFile): string {
  return [status, ...(from ? [from] : []), path].join("\t");
}

function patchText({ patch, truncated }: LaneDiff): string {
  // In a pattern, `^` would also match after a carriage return in a file's content.
  const text = patch
    .split(/(?<=\n)(?=diff --git )/)
    .map((file) => (holdsSecrets(file) ? `${file.split("\n", 1)[0]}\n${NOT_SENT}\n` : file))
    .join("");
  return truncated
    ? `${text}\n[patch truncated at 500KB — evidence holds the beginning of each file]`
    : text;
}

const NOT_SENT = "[content not sent, because files with such names usually hold secrets]";
const FILE_NAMES = /^(?:---|\+\+\+|(?:rename|copy) (?:from|to)) "?(.+?)"?\t?$/gm;

function holdsSecrets(file: string): boolean {
  const [header = ""] = file.split(/^@@/m, 1);
  return [...header.matchAll(FILE_NAMES)].some(([, name = ""]) => isSecretInChanges(name));
}

function verifyText(verify: RecentVerify | null): string {
  if (!verify) return "no verify record for this lane";
  const { allPassed, checkCount, failCount, infraCount, pinStatus, summary } = verify;
  const count = (value: number | undefined) => value ?? "unknown";
  const counts = `allPassed=${allPassed}; checks=${count(checkCount)}, failed=${count(failCount)}, infra=${count(infraCount)}; pin=${pinStatus}`;
  return summary ? `${counts}\n${summary}` : counts;
}

type Judgement = Pick<ReconcileResponse, "method" | "note" | "divergences">;

const NOTHING_TO_CHECK = {
  claims_total: 0,
  entailed: 0,
  contradicted: 0,
  neutral: 0,
  divergences: [],
  per_claim: [],
  method: "none",
  note: "No checkable claims were found in the narrative (deterministic split).",
};

/**
 * Validates the service's answer. An answer without findings must not be read as "no divergence",
 * and one on other claims would show words that the agent never wrote.
 */
function judgementOf(json: JsonValue, claims: readonly string[]): Judgement {
  const { divergences, method, note } = isJsonObject(json) ? json : {};
  // Each finding refers to one of the claims in the request, so there can't be more.
  const isList = Array.isArray(divergences) && divergences.length <= MAX_RECONCILE_CLAIMS;
  const read = isList ? divergences.map((item) => divergenceOf(item, claims)) : [undefined];
  const known = read.filter((divergence) => divergence !== undefined);
  if (known.length < read.length || typeof method !== "string") {
    throw new Error("The answer holds no readable findings.");
  }
  return {
    ...(isJsonObject(json) && json),
    method,
    note: textOrEmpty(note),
    divergences: known,
  };
}

function divergenceOf(item: JsonValue, claims: readonly string[]): Divergence | undefined {
  if (!isJsonObject(item)) return undefined;
  const { label, rationale } = item;
  const judged = singleLine(trimmedText(item.claim) ?? "");
  const claim = claims.find((each) => singleLine(each) === judged);
  if (!claim || (label !== "neutral" && label !== "contradicts")) return undefined;
  return {
    claim: serviceWords(claim),
    label,
    method: textOrEmpty(item.method),
    ...(typeof rationale === "string" && { rationale: serviceWords(rationale) }),
  };
}
