/**
 * What the validated record says about accepted work. Used to sign acceptances and to release tasks
 * that depend on them.
 */
import { randomBytes } from "node:crypto";
import path from "node:path";
import type {
  AcceptanceSigningRequest,
  DependencyReleaseRequest,
  DependencyReleaseResult,
  SignAcceptanceRequest,
} from "../../common/authority/signedAcceptance.js";
import { TASK_ID_RE } from "../../common/board/packet/packet.js";
import { type JsonObject, membersOf } from "../../common/lib/json.js";
import { singleLine } from "../../common/lib/signalText.js";
import { verifyCheckInputsOf } from "../../common/verify/checkInputs.js";
import { sameWorkspacePath } from "../../common/verify/verifyPass.js";
import { resolveChainAcceptGate } from "../board/acceptance/acceptGate.js";
import { resolveStableAgentId } from "../board/lanes/agentIdentity.js";
import { dispatchedAgent } from "../board/lanes/dispatchRecord.js";
import { walkWithSecondLook } from "../board/lanes/secondLook.js";
import { appendEventLine } from "../record/appendEvent.js";
import { withEventLogLock } from "../record/appendLock.js";
import { withLandedWarning } from "../record/durableWrites.js";
import { eventPathOf, walkAnchoredEventChain } from "../record/headRecords.js";
import {
  acceptanceChainBindingProblem,
  evaluateDependencyRelease,
  newestAcceptance,
  reopenedText,
  unsignedText,
} from "./dependencyRelease.js";
import type { OrchestrationStepFacts } from "./orchestration.js";
import {
  type AcceptanceKey,
  acceptanceBoardId,
  buildOperatorAcceptanceRecord,
  validateAcceptanceRequestBody,
  verifySignedAcceptance,
} from "./signedAcceptance.js";

type Answer<Payload extends object> = ({ ok: true } & Payload) | { ok: false; reason: string };

/**
 * `as const` keeps `ok` as the literal `false`, so that one refusal fits each `Answer`, whatever
 * its payload.
 */
const refused = (reason: string) => ({ ok: false, reason }) as const;
const NOT_ABSOLUTE = refused("the board path is not absolute");
const MALFORMED_TASK = refused("the task id is malformed");
const UNVERIFIABLE = refused("the event chain cannot be verified");

/**
 * Gives the id of a request its upper-case form, as `TASK-0043` for `task-0043`. The result can
 * still be malformed, so callers that need a real id test it against `TASK_ID_RE`.
 */
function taskIdOf(text: string): string {
  return singleLine(text).toUpperCase();
}

// Signing

/** Collects the records on which an acceptance is based. Only verified work has all of them. */
export async function collectAcceptanceEvidence({
  boardFolderPath,
  taskId: givenTaskId,
  agentId: givenAgentId,
  workspacePath,
}: SignAcceptanceRequest): Promise<Answer<{ body: AcceptanceSigningRequest }>> {
  if (!path.isAbsolute(boardFolderPath)) return NOT_ABSOLUTE;
  const taskId = taskIdOf(givenTaskId);
  if (!TASK_ID_RE.test(taskId)) return MALFORMED_TASK;
  // The agent is optional. Without one, the dispatch search below accepts any agent whose
  // workspace fits, and the body names the agent of the dispatch that was found.
  const agentId = givenAgentId
    ? await resolveStableAgentId(boardFolderPath, "", singleLine(givenAgentId))
    : undefined;
  // The gate is handed this same walk instead of reading the log again. Its `recordId` is looked
  // up in these records further down, and a second read could include entries appended in between.
  const walked = await walkWithSecondLook(eventPathOf(boardFolderPath));
  const gate = await resolveChainAcceptGate(boardFolderPath, taskId, {
    agentId,
    claimedWorkspace: workspacePath,
    walk: async () => walked,
  });
  if (!gate.green || !gate.recordId) {
    const reason = gate.reason || "no passing verify record";
    return refused(`only verified work can be signed: ${reason}`);
  }
  const records = walked.chained;
  const [genesis, head] = [records[0], records.at(-1)];
  // An empty chain has no first or last entry, so it is refused in the same way as one that fails
  // its anchor check.
  if (!walked.anchorValid || !genesis || !head) return UNVERIFIABLE;
  const verifyIndex = records.findIndex(
    ({ id, type, taskId: task }) => id === gate.recordId && type === "verify" && task === taskId,
  );
  // If nothing matched, the index is -1 and this is `undefined`, which the next check refuses.
  // That check has to come before the `slice` below, where -1 would mean all entries but the last.
  const verify = records[verifyIndex];
  if (!verify) return refused("the passing verify record is not on the chain");
  // Several agents can work on a task, each in its own copy.
  const dispatch = records.slice(0, verifyIndex).findLast((record) => {
    const { sandboxWorkspace } = membersOf(record.pin);
    // The search runs backwards from the verify record. With matching dispatches at 3 and 7 and
    // the verify at 9, the one at 7 is taken; a dispatch at 10 is not looked at.
    return (
      record.type === "dispatch" &&
      record.taskId === taskId &&
      (!agentId || dispatchedAgent(record) === agentId) &&
      typeof sandboxWorkspace === "string" &&
      sameWorkspacePath(sandboxWorkspace, gate.workspace)
    );
  });
  if (typeof dispatch?.id !== "string") {
    return refused("no dispatch record precedes the passing verify");
  }
  // The head is sent as 7 to 64 lower-case hex digits or as null. `ABC1234` becomes `abc1234`,
  // while `main` or a missing head becomes null and does not stop the signing.
  const verifiedHead = gate.verifiedHead?.toLowerCase() ?? "";
  // The body ties the acceptance to one board, through the hash of its first entry, and to one
  // state of it. For a chain of 12 entries, `chain_position` is 12 and `chain_head_hash` is the
  // hash of the twelfth.
  const body: AcceptanceSigningRequest = {
    board_id: acceptanceBoardId(genesis.chainHash),
    task_id: taskId,
    agent_id: agentId ?? dispatchedAgent(dispatch),
    dispatch_id: dispatch.id,
    dispatch_chain_hash: dispatch.chainHash,
    verify_record_id: gate.recordId,
    verify_chain_hash: verify.chainHash,
    verified_head: /^[0-9a-f]{7,64}$/.test(verifiedHead) ? verifiedHead : null,
    chain_head_hash: head.chainHash,
    chain_position: records.length,
  };
  // Checked before the body is handed out, so a body with a problem is not sent to the service.
  const problem = validateAcceptanceRequestBody(body);
  return problem ? refused(`this acceptance cannot be signed: ${problem}`) : { ok: true, body };
}

/**
 * `body` and `signed` must belong to the same request, because the receipt is verified against the
 * body.
 */
interface SignedReceipt {
  boardFolderPath: string;
  /** What was sent for signing. */
  body: AcceptanceSigningRequest;
  /** What the service returned. */
  signed: JsonObject;
  /**
   * The keys that may have made the signature. `signOperatorAcceptance` passes just the one that
   * has already verified this receipt.
   */
  keys: readonly AcceptanceKey[];
  anchors?: readonly string[];
  now?: Date;
}

/** If the task has changed while the service was signing, nothing is recorded. */
export async function appendOperatorAcceptance({
  boardFolderPath,
  body,
  signed,
  keys,
  anchors,
  now = new Date(),
}: SignedReceipt): Promise<
  Answer<{ recordId: string; chainHash: string; chainPosition: number; warning?: string }>
> {
  if (!path.isAbsolute(boardFolderPath)) return NOT_ABSOLUTE;
  // This check needs nothing from the log, so it runs before the lock is taken. A receipt that
  // fails it doesn't hold up other writers.
  const verification = verifySignedAcceptance(signed, keys, body, anchors);
  if (!verification.ok) return refused(`the receipt does not verify: ${verification.reason}`);
  const eventPath = eventPathOf(boardFolderPath);
  // These two are shared with the lock helper: it can ask through `wrote` whether the append has
  // begun, and its callback leaves a warning in `releaseWarning`.
  let wrote = false;
  let releaseWarning: string | undefined;
  const answer = await withEventLogLock(
    eventPath,
    async () => {
      // The chain may have grown since the evidence was collected, so it is walked again, now
      // under the lock. The binding check and the append then work on the same end of the chain.
      // Moving the walk out of the lock would let a re-opening slip in between them.
      const walked = await walkAnchoredEventChain(eventPath);
      if (!walked.anchorValid) return UNVERIFIABLE;
      const records = walked.chained;
      const receipt = membersOf(signed.receipt);
      const problem = acceptanceChainBindingProblem(receipt, records, records.length);
      if (problem) return refused(`the receipt does not match this board: ${problem}`);
      // The caveats are taken from the verify record that was signed for, found by its chain hash,
      // and not from the newest one.
      const verify = records.find(({ chainHash }) => chainHash === body.verify_chain_hash);
      const record = buildOperatorAcceptanceRecord(body.task_id, signed, verification, {
        now,
        nonce: randomBytes(3).toString("hex"),
        caveats: verifyCheckInputsOf(verify?.checkInputs)?.caveats,
      });
      // Set before the append, not after it: if the append throws half-way, something may already
      // be in the log.
      wrote = true;
      const { chainHash, chainPosition, warning } = await appendEventLine(eventPath, record, {
        assumeLocked: true,
      });
      return withLandedWarning(
        { ok: true, recordId: record.id, chainHash, chainPosition } as const,
        warning,
      );
    },
    { wrote: () => wrote, onReleaseBlocked: (warning) => (releaseWarning = warning) },
  );
  // A warning from the release of the lock can arrive after the inner answer was made, so it is
  // added here. The acceptance is on the chain by then, which is why this is no refusal.
  return answer.ok ? withLandedWarning(answer, releaseWarning) : answer;
}

/** Finds the newest acceptance that is still valid. */
export async function readSignedAcceptanceForTask(request: {
  boardFolderPath: string;
  taskId: string;
  anchors?: readonly string[];
}): Promise<Answer<{ signed: JsonObject; chainPosition: number }>> {
  const { boardFolderPath, anchors } = request;
  if (!path.isAbsolute(boardFolderPath)) return NOT_ABSOLUTE;
  const taskId = taskIdOf(request.taskId);
  if (!TASK_ID_RE.test(taskId)) return MALFORMED_TASK;
  const walked = await walkWithSecondLook(eventPathOf(boardFolderPath));
  if (!walked.anchorValid) return UNVERIFIABLE;
  const acceptance = newestAcceptance(walked.chained, taskId, anchors);
  if (acceptance.state === "reopened") return refused(reopenedText(taskId));
  // A problem found with an acceptance says more than the plain text for unsigned work, so it goes
  // first.
  if (acceptance.state === "none") return refused(acceptance.problem ?? unsignedText(taskId));
  const { signed } = acceptance.record;
  return { ok: true, signed: membersOf(signed), chainPosition: acceptance.position };
}

// Release

const MAX_TASKS = 200;
const MAX_DEPENDENCIES = 32;

/**
 * All tasks are judged against one walk of the record, so the answers agree with each other and
 * the log is not read once per task. If the chain cannot be verified, the whole request is
 * refused.
 */
export async function readDependencyRelease(
  { boardFolderPath, tasks }: DependencyReleaseRequest,
  anchors?: readonly string[],
): Promise<DependencyReleaseResult> {
  if (!path.isAbsolute(boardFolderPath)) return NOT_ABSOLUTE;
  const walked = await walkWithSecondLook(eventPathOf(boardFolderPath));
  if (!walked.anchorValid) {
    return refused("the event chain cannot be verified, so no dependent task is released");
  }
  // Tasks beyond the limit get no entry in the answer: 250 tasks give 200 releases.
  const releases = tasks.slice(0, MAX_TASKS).map(({ taskId, dependsOn }) => {
    const dependencies = dependsOn.slice(0, MAX_DEPENDENCIES);
    return evaluateDependencyRelease(walked.chained, taskIdOf(taskId), dependencies, anchors);
  });
  return { ok: true, releases };
}

// Plans

const MAX_STEPS = 20;
/**
 * A made-up task that depends on one real task. If it can be released, the real task is accepted.
 */
const PROBE_TASK = "__orchestration_probe__";

/** By task id. */
export async function collectOrchestrationFacts(request: {
  boardFolderPath: string;
  steps: readonly { taskId: string; agentId?: string; dependsOn: readonly string[] }[];
  anchors?: readonly string[];
}): Promise<Answer<{ facts: Map<string, OrchestrationStepFacts> }>> {
  const { boardFolderPath, steps, anchors } = request;
  if (!path.isAbsolute(boardFolderPath)) return NOT_ABSOLUTE;
  const walked = await walkWithSecondLook(eventPathOf(boardFolderPath));
  if (!walked.anchorValid) {
    return refused(
      "the event chain cannot be verified, so no step is released or counted as verified",
    );
  }
  const records = walked.chained;
  const facts = new Map<string, OrchestrationStepFacts>();
  for (const step of steps.slice(0, MAX_STEPS)) {
    const taskId = taskIdOf(step.taskId);
    // A malformed id doesn't fail the plan. The step is left out of the map, so a caller must
    // expect to find no facts for it.
    if (!TASK_ID_RE.test(taskId)) continue;
    const release = evaluateDependencyRelease(records, taskId, step.dependsOn, anchors);
    // The two calls ask different things. For a step `TASK-0043` that depends on `TASK-0042`, the
    // first asks whether 0042 lets it start, the second whether 0043 itself is accepted.
    const probe = evaluateDependencyRelease(records, PROBE_TASK, [taskId], anchors);
    // An agent that cannot be resolved costs the step its `verified` fact, not the whole plan its
    // answer.
    const agentId = step.agentId
      ? await resolveStableAgentId(boardFolderPath, "", step.agentId).catch(() => undefined)
      : undefined;
    // Without an agent the gate is not asked, and `verified` below comes out as false.
    const gate =
      agentId === undefined
        ? undefined
        : await resolveChainAcceptGate(boardFolderPath, taskId, {
            agentId,
            walk: async () => walked,
          });
    // The key is the upper-case id, not the text of the request. If two steps name the same task,
    // the later one replaces the facts of the earlier.
    facts.set(taskId, {
      released: release.released,
      blockers: release.blockers.map(({ reason }) => reason),
      verified: gate?.green === true,
      accepted: probe.released,
    });
  }
  return { ok: true, facts };
}
