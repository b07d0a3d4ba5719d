/**
 * Writes a decision of the operator to the hosted service's ledger. That takes a project, the
 * operator's membership, a task, and moving the task to "ready". The decision is already saved on
 * this machine, whatever happens there.
 */
import { randomInt } from "node:crypto";
import { fetchAccountJson, jsonPost } from "../../common/account/accountFetch.js";
import type {
  DecisionWriteThroughRequest,
  DecisionWriteThroughResult,
  LedgerDecision,
} from "../../common/authority/decisionWriteThrough.js";
import type { HostedDependencies } from "../../common/hosted/callHosted.js";
import { NO_HOSTED_SERVICE_MESSAGE } from "../../common/hosted/hosted.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import {
  type JsonObject,
  membersOf,
  nonEmptyTextOrNull,
  objectsIn,
  textsIn,
} from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import { serviceWords } from "../../common/lib/serviceWords.js";
import { isSet } from "../../common/product.js";
import { decodeJwtClaims } from "../account/sessionTokens.js";
import {
  isOfAnotherOwner,
  type LedgerOwner,
  loadWriteThroughMapping,
  ownerOf,
  saveWriteThroughMapping,
  type WriteThroughEntry,
} from "./writeThroughMapping.js";

interface WriteThroughDependencies extends HostedDependencies {
  /**
   * The folder that holds the mapping from board projects to ledger projects.
   */
  dataFolder: string;
  /**
   * Shared by both attempts at one request, so that the second continues with the task of the
   * first.
   */
  retryScratch?: { task?: LedgerTask };
}

/**
 * The number is made on this machine and kept with the id, because the service's answer is read
 * only for the id.
 */
interface LedgerTask {
  id: string;
  number: string;
}

/** Only one at a time, because each rewrites the whole mapping after several calls. */
const writes = createKeyedQueue();

/**
 * All calls share one queue key, so writes for different projects also wait for each other.
 * Failures of the steps become results with `ok: false`, so callers must look at `ok` instead of
 * relying on a rejection.
 */
export function recordDecisionWriteThrough(
  input: unknown,
  dependencies: WriteThroughDependencies,
): Promise<DecisionWriteThroughResult> {
  return writes.run("", async () => {
    try {
      // Reading the input belongs inside the `try`, so that invalid input also becomes a result.
      return await writeThrough(requestOf(input), dependencies);
    } catch (error) {
      const message = errorMessageOf(error);
      if (error instanceof StepFailure) {
        const { reason, status } = error;
        // Without an answer from the service there is no status, and the member is left out
        // instead of being set to `undefined`.
        const known = status === undefined ? {} : { status };
        return { ok: false, reason, error: reason, ...known, message };
      }
      // Reached by errors that aren't a `StepFailure`, such as one thrown while the token or the
      // mapping is read.
      console.warn(`[tavrin-write-through] unexpected failure: ${message}`);
      return { ok: false, reason: "unexpected-error", error: "unexpected-error", message };
    }
  });
}

/** Ends the operation from within any step. It is caught in this module. */
class StepFailure extends Error {
  /**
   * `reason` is the code that callers branch on, and `message` is for people. `status` is given
   * only where an answer, or a conflict, stands behind the failure.
   */
  constructor(
    readonly reason: string,
    message: string,
    readonly status?: number,
  ) {
    super(message);
  }
}

function requestOf(input: unknown): DecisionWriteThroughRequest {
  // The link is taken out before `withoutSecrets` runs, so that it reaches the ledger as given.
  // The other members pass through it before any of them can be sent or used in a name.
  const { wendrelVerifyUrl, ...request } = membersOf(input);
  const { alternatives, ...named } = withoutSecrets(request);
  const cvProjectId = nonEmptyTextOrNull(named.cvProjectId);
  const cvProjectTitle = nonEmptyTextOrNull(named.cvProjectTitle);
  const decisionText = nonEmptyTextOrNull(named.decisionText);
  // Empty or non-text values have become null by now, so this one test covers missing, empty and
  // wrongly typed fields.
  if (!cvProjectId || !cvProjectTitle || !decisionText) {
    throw new StepFailure(
      "invalid-input",
      "cvProjectId, cvProjectTitle, and decisionText are required",
    );
  }
  return {
    cvProjectId,
    cvProjectTitle,
    decisionText,
    alternatives: textsIn(alternatives).filter((text) => text !== ""),
    wendrelVerifyUrl: nonEmptyTextOrNull(wendrelVerifyUrl) ?? undefined,
  };
}

/**
 * The order is fixed by the ids: the member and the task need the project, and the move needs both
 * the task and the member. A failure leaves earlier steps in place on the service. The next
 * attempt finds project and member through the mapping, and the task through `retryScratch`.
 */
async function writeThrough(
  request: DecisionWriteThroughRequest,
  dependencies: WriteThroughDependencies,
): Promise<DecisionWriteThroughResult> {
  const { apiBase, getToken, retryScratch = {} } = dependencies;
  if (!isSet(apiBase)) throw new StepFailure("not_configured", NO_HOSTED_SERVICE_MESSAGE);
  // One token serves the whole attempt. If it expires halfway, the attempt ends with
  // `auth_expired`, and a repeated call fetches a token again.
  const token = await getToken();
  if (!token) {
    throw new StepFailure(
      "no-operator-jwt",
      "Ostrand cloud is not signed in — the decision stands as a local record only.",
    );
  }
  const owner = ownerOf(token);
  // Checked before any call, so a token without a user id leaves nothing behind on the service.
  if (!owner.principalRef) {
    throw new StepFailure(
      "jwt-claims-missing",
      "the operator JWT carries no user id (sub) claim — cannot register a board member the platform would accept.",
    );
  }
  const ledger = openLedger(dependencies, token);
  const project = await ensureProject(ledger, request, owner, dependencies.dataFolder);
  const memberId = await ensureMember(ledger, project, {
    principalRef: owner.principalRef,
    displayName: nonEmptyTextOrNull(decodeJwtClaims(token)?.email) ?? "Ostrand operator",
  });
  const { tavrinProjectId } = project.entry;
  // Stored before the move, so that it outlives a failed `claimTask`. A second attempt with the
  // same scratch skips the creation; without a scratch, each attempt creates its own task.
  retryScratch.task ??= await createTask(ledger, tavrinProjectId, request);
  const { id: taskId, number: taskNumber } = retryScratch.task;
  const decision = await claimTask(ledger, taskId, memberId, request);
  return { ok: true, tavrinProjectId, memberId, taskId, taskNumber, decision };
}

// The project

const PROJECT_NAME_PREFIX = "Ostrand: ";

/**
 * `entry` is the same object that the mapping holds, so a later step changes it in place and then
 * calls `save`.
 */
interface MappedProject {
  entry: WriteThroughEntry;
  /** Saves the current entry. */
  save(): Promise<void>;
}

async function ensureProject(
  ledger: Ledger,
  { cvProjectId, cvProjectTitle }: DecisionWriteThroughRequest,
  owner: LedgerOwner,
  dataFolder: string,
): Promise<MappedProject> {
  const mapping = await loadWriteThroughMapping(dataFolder);
  const save = () => saveWriteThroughMapping(dataFolder, mapping);
  const known = mapping.get(cvProjectId);
  if (known && !isOfAnotherOwner(known, owner)) {
    // The old values are kept to see whether filling the gaps below changes anything. If not, the
    // file isn't rewritten.
    const { principalRef, tenantId } = known;
    // An entry saved without an owner is adopted by the current one. Values already present stay.
    known.principalRef ??= owner.principalRef;
    known.tenantId ??= owner.tenantId;
    if (known.principalRef !== principalRef || known.tenantId !== tenantId) await save();
    return { entry: known, save };
  }
  // The service trims names, so a name that isn't trimmed would never be found again.
  const projectName = `${PROJECT_NAME_PREFIX}${cvProjectTitle}`.slice(0, 255).trim();
  // The prefix takes 9 of the 255 characters, leaving 246 for the title. Cutting comes before
  // trimming, because the cut itself can end on a space.
  const tavrinProjectId = await createOrFindProject(ledger, projectName);
  const entry = { tavrinProjectId, memberId: null, projectName, ...owner };
  // Replaces an entry of another owner under the same id, if there is one.
  mapping.set(cvProjectId, entry);
  // Saved before the member is added, so that a failure there doesn't lose the project. The null
  // `memberId` tells the next attempt to catch up.
  await save();
  return { entry, save };
}

async function createOrFindProject(ledger: Ledger, name: string): Promise<string> {
  const created = await ledger.call("project-create", "/projects", {
    name,
    description:
      "Created by Ostrand decision write-through — holds governed operator decisions (compare-and-choose outcomes) for this Ostrand project.",
  });
  // A conflict means that the name is taken, possibly by a project of this operator whose entry
  // was lost, so it is looked up. Other statuses go to `createdId`, which accepts only 201.
  if (created.status !== 409) return createdId("project-create", created);
  const listed = await ledger.call("project-list", "/projects");
  if (listed.status !== 200) throw refusal("project-list", listed);
  // The name must match exactly, and an entry without a usable id is passed over.
  const match = objectsIn(listed.data?.projects).find(
    (project) => project.name === name && nonEmptyTextOrNull(project.id),
  );
  if (match) return String(match.id);
  throw new StepFailure(
    "project-exists-unmapped",
    `a Tavrin project named ${JSON.stringify(name)} already exists but is not visible in the caller project list; refusing to guess — no platform record was written.`,
    409,
  );
}

// The operator's membership

async function ensureMember(
  ledger: Ledger,
  { entry, save }: MappedProject,
  operator: { principalRef: string; displayName: string },
): Promise<string> {
  // Once the id is in the mapping, later decisions need no member call.
  if (entry.memberId) return entry.memberId;
  const { principalRef, displayName } = operator;
  const path = `/projects/${encodeURIComponent(entry.tavrinProjectId)}/members`;
  // The service would add the same member twice, so it is asked first. If it doesn't answer, the
  // member is added.
  const listed = await ledger.call("member-list", path).catch(() => undefined);
  // A rejected sign-in would fail the next call as well, so it ends the step here. Other refusals
  // of the listing count as no list, and the member is added.
  if (listed?.status === 401) throw refusal("member-list", listed);
  // Matches by principal and not by display name, which may change with the email in the token.
  const match = objectsIn(listed?.status === 200 && listed.data?.members).find(
    (member) =>
      member.member_type === "human" &&
      member.principal_ref === principalRef &&
      nonEmptyTextOrNull(member.id),
  );
  const memberId = match
    ? String(match.id)
    : createdId(
        "member-create",
        await ledger.call("member-create", path, {
          member_type: "human",
          display_name: displayName.slice(0, 255),
          principal_ref: principalRef.slice(0, 255),
          role: "governor",
        }),
      );
  // Changes the mapped entry itself; `save` then writes the whole mapping.
  entry.memberId = memberId;
  await save();
  return memberId;
}

// The task

async function createTask(
  ledger: Ledger,
  projectId: string,
  { decisionText, alternatives = [] }: DecisionWriteThroughRequest,
): Promise<LedgerTask> {
  // Draws from 0 to 1,679,615, which in base 36 is at most `zzzz`. Smaller values are padded: 35
  // is `z` and becomes `000z`.
  const random = randomInt(36 ** 4)
    .toString(36)
    .padStart(4, "0");
  // The time in base 36 comes first, and the random part tells apart tasks made within the same
  // millisecond.
  const number = `CV-DEC-${Date.now().toString(36)}-${random}`;
  const considered =
    alternatives.length > 0
      ? `Considered alternatives (preserved): ${alternatives.join("; ")}`
      : "Considered alternatives: none recorded.";
  const objective = `Operator direction chosen in Ostrand.\n\nDecision: ${decisionText}\n\n${considered}`;
  const path = `/projects/${encodeURIComponent(projectId)}/tasks`;
  // The task starts as "proposed", and `claimTask` moves it to "ready". The title holds just the
  // first 140 characters of the decision, so the objective carries the longer text, up to 20,000
  // characters.
  const created = await ledger.call("task-create", path, {
    task_number: number,
    title: decisionText.slice(0, 140),
    objective_md: objective.slice(0, 20_000),
    state: "proposed",
  });
  return { id: createdId("task-create", created), number };
}

async function claimTask(
  ledger: Ledger,
  taskId: string,
  memberId: string,
  { decisionText, wendrelVerifyUrl }: DecisionWriteThroughRequest,
): Promise<LedgerDecision> {
  // Without a link this is `undefined`, and the request below sends an empty list of evidence.
  const evidence = wendrelVerifyUrl && {
    ref_type: "external_url",
    uri: wendrelVerifyUrl.slice(0, 2048),
    description: "Wendrel-bound decision record (Ed25519-signed bind row)",
  };
  const moved = await ledger.call("transition", `/tasks/${encodeURIComponent(taskId)}/transition`, {
    action: "claim",
    to_state: "ready",
    actor_member_id: memberId,
    reason: `Ostrand direction chosen: ${decisionText}`.slice(0, 4000),
    evidence_refs: evidence ? [evidence] : [],
  });
  // Creating answers with 201, but a move must answer with 200.
  if (moved.status !== 200) throw refusal("transition", moved);
  const { decision_id, policy_name, rule_id, rationale, event_id, allowed } = moved.data ?? {};
  // Missing or empty fields become null. Only a literal `true` counts as allowed, so "true" or 1
  // gives false. The write still ends with `ok: true` then, so callers must read `allowed`
  // separately.
  return {
    decisionId: nonEmptyTextOrNull(decision_id),
    policyName: nonEmptyTextOrNull(policy_name),
    ruleId: nonEmptyTextOrNull(rule_id),
    rationale: nonEmptyTextOrNull(rationale),
    eventId: nonEmptyTextOrNull(event_id),
    allowed: allowed === true,
  };
}

// Calls

type Step =
  | "project-create"
  | "project-list"
  | "member-list"
  | "member-create"
  | "task-create"
  | "transition";

interface LedgerAnswer {
  status: number;
  /**
   * Null if the answer holds no JSON object, so readers use optional access or a default.
   */
  data: JsonObject | null;
  /** The reason that the service gave for a refusal. */
  detail: string | null;
}

interface Ledger {
  /** With a body, the request is a POST. Rejects when no answer arrives. */
  call(step: Step, path: string, body?: JsonObject): Promise<LedgerAnswer>;
}

/** Covers the whole exchange. */
const CALL_TIMEOUT_MS = 10_000;
/**
 * 4 MiB, or 4,194,304 bytes.
 */
const MAX_ANSWER_BYTES = 4 * 1024 * 1024;

/**
 * Binds one token to all calls of an attempt, both as a header and as a secret to keep out of
 * messages.
 */
function openLedger({ apiBase, fetch }: HostedDependencies, token: string): Ledger {
  const secrets = [token];
  // The hosting in front of the service uses the standard authorization header itself.
  const headers = { "X-JWT-Token": token };
  const bounds = { timeoutMs: CALL_TIMEOUT_MS, maxBytes: MAX_ANSWER_BYTES, secrets, fetch };
  return {
    async call(step, path, body) {
      const request = body ? jsonPost(body, headers) : { method: "GET", headers };
      try {
        const address = `${apiBase}/v1/tavrin${path}`;
        const { status, data } = await fetchAccountJson(address, request, bounds);
        // The service gives `detail` either as text or as an object: `{"detail": {"message":
        // "No"}}` also yields "No".
        const detail =
          nonEmptyTextOrNull(data?.detail) ?? nonEmptyTextOrNull(membersOf(data?.detail).message);
        return { status, data, detail: detail && serviceWords(detail, secrets) };
      } catch (error) {
        // Refusals with a status are returned above and judged by the step. What arrives here
        // brought no usable answer, so the failure has no status.
        throw new StepFailure(`${step}-network`, `${step}: ${errorMessageOf(error)}`);
      }
    },
  };
}

function createdId(
  step: "project-create" | "member-create" | "task-create",
  answer: LedgerAnswer,
): string {
  // Even a 200 counts as a refusal here, because nothing shows that something was created.
  if (answer.status !== 201) throw refusal(step, answer);
  const id = nonEmptyTextOrNull(answer.data?.id);
  if (id) return id;
  // Replaces the first hyphen, and each of these steps has just one: "task-create" reads "task
  // create".
  const what = step.replace("-", " ");
  throw new StepFailure(`${step}-malformed`, `${what} succeeded but the response carried no id`);
}

/**
 * Returns the error instead of throwing it, so that the `throw` stands at the call, where
 * TypeScript sees that the path ends.
 */
function refusal(step: Step, { status, detail }: LedgerAnswer): StepFailure {
  // The same reason whatever the step, so a caller can recognise an expired sign-in without
  // knowing the steps. Other refusals carry the step in their reason, as in `project-list-failed`.
  if (status === 401) {
    const message = `${step}: the platform rejected the operator sign-in (401).`;
    return new StepFailure("auth_expired", message, status);
  }
  const message = detail
    ? `${step}: backend ${status}: ${detail}`
    : `${step}: backend returned ${status}`;
  return new StepFailure(`${step}-failed`, message, status);
}
