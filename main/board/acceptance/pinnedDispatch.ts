import { realpath } from "node:fs/promises";
import path from "node:path";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { type ExamPinGrade, SAME_AS_OPERATORS } from "../../../common/board/packetVerification.js";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  membersOf,
  textOrAbsent,
  textOrEmpty,
  textOrNull,
} from "../../../common/lib/json.js";
import { workspaceKey } from "../../../common/verify/verifyPass.js";
import { pinnedCheckout } from "../../copies/checkoutSettings.js";
import type { LaneOrigin } from "../../copies/copyView.js";
import type { ExamConfigHash, ExamConfigHashes } from "../../copies/dispatchPin.js";
import type { Exam } from "../../copies/examFiles.js";
import { type ChecksOutput, checksOutputOf } from "../../copies/leftByChecks.js";
import { eventChainBoardRoot } from "../../record/boardPlaces.js";
import type { AnchoredEventChainWalk } from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { repositoryOfCopy } from "../../repository/copyPlaces.js";
import { FULL_ID } from "../../repository/git/headCommit.js";
import { readPinnedCheckInputs } from "../../verify/inputs/checkInputsCompare.js";
import { examFilesOf, isSameExam, readConfigHashes } from "../../verify/inputs/examPin.js";
import type { CheckInputsBasis } from "../../verify/verifyWorkspace.js";
import { assertOwnCopy } from "../lanes/copyHolder.js";
import { dispatchesByTask } from "../lanes/dispatchRecord.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";

/** The dispatch that belongs to a copy, or the reason why none can be used. */
export type PinnedDispatchLookup =
  | {
      kind: "match";
      dispatchId: string;
      exam: ExamConfigHashes;
      checkInputs: JsonValue | undefined;
      realWorkspace: string;
      /** The branch that a merge takes; null when the dispatch recorded none. */
      branch: string | null;
      origin: LaneOrigin;
    }
  | { kind: "none"; result: ExamPinGrade & { status: NoPinStatus } };

type NoPinStatus = "unpinned" | "workspace_mismatch" | "pin_unverifiable";

/**
 * Finds the newest dispatch that used this copy. The search goes by copy, since every agent has its
 * own. A caller that already holds the append lock must pass the plain walk. Throws if the copy has
 * become another board's.
 */
export async function findPinnedDispatch(
  eventPath: string,
  taskId: string,
  workspacePath: string,
  walk: (eventPath: string) => Promise<AnchoredEventChainWalk> = walkWithSecondLook,
): Promise<PinnedDispatchLookup> {
  const walked = await walk(eventPath).catch(() => undefined);
  if (!walked) return none("unpinned", "no event log — nothing was pinned at dispatch");
  if (!walked.anchorValid) {
    return none(
      "pin_unverifiable",
      `event chain broken at line ${brokenLineOf(walked)} — pinned values cannot be trusted`,
    );
  }
  const board = eventChainBoardRoot(eventPath);
  return await pinnedDispatchIn(walked.chained, board, taskId, workspacePath);
}

/**
 * The same for a caller that holds the validated records. Whoever asks about many copies must use
 * this one: reading a long record takes longer than everything else.
 */
export async function pinnedDispatchIn(
  records: readonly BoardEventRecord[],
  boardFolderPath: string,
  taskId: string,
  workspacePath: string,
): Promise<PinnedDispatchLookup> {
  const pinned = (dispatchesByTask(records).get(taskId) ?? []).flatMap(({ id, pin }) =>
    typeof id === "string" && isJsonObject(pin) && typeof pin.sandboxWorkspace === "string"
      ? [{ id, pin, workspace: pin.sandboxWorkspace }]
      : [],
  );
  const newest = pinned.at(-1);
  if (!newest) {
    return none(
      "unpinned",
      "no pinned dispatch for this task — the exam was not anchored at dispatch",
    );
  }
  const realWorkspace = await realpath(workspacePath).catch(() => undefined);
  if (realWorkspace === undefined) {
    return none("workspace_mismatch", `workspace does not resolve on disk: ${workspacePath}`);
  }
  const here = pinned.filter(({ workspace }) => path.resolve(workspace) === realWorkspace);
  const [first] = here;
  const match = here.at(-1);
  if (!first || !match) {
    return none(
      "workspace_mismatch",
      `verified workspace is not a dispatched sandbox for ${taskId} (got ${realWorkspace}; latest dispatched: ${newest.workspace})`,
    );
  }
  await assertOwnCopy(realWorkspace, boardFolderPath, records);
  const exam = pinnedExam(match.pin);
  if (!exam) throw new Error("the dispatch pin is incomplete; start the task again");
  return {
    kind: "match",
    dispatchId: match.id,
    exam,
    checkInputs: match.pin.checkInputs,
    realWorkspace,
    branch: textOrNull(match.pin.sandboxBranch),
    origin: originFrom(first.pin, match.pin, records),
  };
}

/** The first dispatch tells where a lane began, and the newest one how its files are written. */
function originFrom(
  first: JsonObject,
  newest: JsonObject,
  records: readonly BoardEventRecord[],
): LaneOrigin {
  const commit = textOrEmpty(first.sandboxHeadCommit);
  return {
    // Git would take other words for options, and some of those write files.
    commit: FULL_ID.test(commit) ? commit : null,
    checkout: pinnedCheckout(newest.checkout),
    madeOn: textOrAbsent(first.madeOn),
    byChecks: outputsByCopy(records).get(workspaceKey(textOrEmpty(newest.sandboxWorkspace))),
  };
}

/** What the newest checks of each copy left there. */
const outputsByCopy = rememberedWithWalk((records: readonly BoardEventRecord[]) => {
  const outputs = new Map<string, ChecksOutput | null>();
  for (const { type, workspace, byChecks, pin } of records) {
    if (type === "verify") {
      outputs.set(workspaceKey(textOrEmpty(workspace)), checksOutputOf(byChecks));
    } else if (type === "dispatch") {
      const copy = workspaceKey(textOrEmpty(membersOf(pin).sandboxWorkspace));
      const output = outputs.get(copy);
      if (output) outputs.set(copy, { ...output, isBeforeRound: true });
    }
  }
  return outputs;
});

/** The same for one copy in a validated record. Null if no dispatch of the task names it. */
export function laneOriginIn(
  records: readonly BoardEventRecord[],
  taskId: string,
  copy: string,
): LaneOrigin | null {
  const pins = pinsOfCopy(records, taskId, copy);
  const [first, newest] = [pins[0], pins.at(-1)];
  return first && newest ? originFrom(first, newest, records) : null;
}

/** What the task's dispatches noted of this copy, oldest first. The copy needn't be there any more. */
export function pinsOfCopy(
  records: readonly BoardEventRecord[],
  taskId: string,
  copy: string,
): JsonObject[] {
  return (dispatchesByTask(records).get(taskId) ?? []).flatMap(({ pin }) =>
    isJsonObject(pin) && pin.sandboxWorkspace === copy ? [pin] : [],
  );
}

/** Null when the record doesn't name the copy or can't be trusted. */
export function originOf(lookup: PinnedDispatchLookup): LaneOrigin | null {
  return lookup.kind === "match" ? lookup.origin : null;
}

function none(status: NoPinStatus, detail: string): PinnedDispatchLookup {
  return { kind: "none", result: { status, details: [detail] } };
}

/** Counted from zero; "?" when only the head records disagree. */
export function brokenLineOf({ valid, brokenAt }: AnchoredEventChainWalk): string {
  return valid || brokenAt === null ? "?" : String(brokenAt);
}

/** Undefined when a part of the exam is missing. */
export function pinnedExam({
  verifyConfig,
  policyConfig,
}: JsonObject): ExamConfigHashes | undefined {
  return isConfigHash(verifyConfig) && isConfigHash(policyConfig)
    ? { verifyConfig, policyConfig }
    : undefined;
}

function isConfigHash(value: JsonValue | undefined): value is JsonObject & ExamConfigHash {
  return (
    isJsonObject(value) &&
    typeof value.present === "boolean" &&
    (value.sha256 === null || typeof value.sha256 === "string") &&
    (value.valueSha256 === undefined || typeof value.valueSha256 === "string")
  );
}

/** Identifies the dispatch, to notice when the copy was dispatched again between two lookups. */
export function dispatchIdentity(lookup: PinnedDispatchLookup): string {
  return lookup.kind === "match" ? `match:${lookup.dispatchId}` : `none:${lookup.result.status}`;
}

/** What the inputs of the checks are compared with. */
export function checkInputsBasis(lookup: PinnedDispatchLookup): CheckInputsBasis {
  if (lookup.kind === "none") {
    return { kind: "not_noted", detail: NOT_NOTED[lookup.result.status] };
  }
  const pinned = readPinnedCheckInputs(lookup.checkInputs);
  if (pinned === "unusable") return { kind: "unusable" };
  if (pinned) return { kind: "pinned", pinned, origin: lookup.origin };
  return {
    kind: "not_noted",
    detail:
      "the task was started by an earlier Ostrand, which did not note the programs checks run",
  };
}

const NOT_NOTED: Record<NoPinStatus, string> = {
  pin_unverifiable:
    "the record can’t be checked, so what it noted when the task started can’t be used",
  workspace_mismatch: "this folder is not the run’s copy the task was started in",
  unpinned: "nothing was noted when the task started",
};

/**
 * Compares the exam in the copy with the one that was fixed at the dispatch. A file that has
 * appeared since counts as a change too.
 */
export async function resolveExamPin(
  lookup: PinnedDispatchLookup,
  graded: Exam,
): Promise<ExamPinGrade> {
  if (lookup.kind === "none") return lookup.result;
  const { dispatchId, exam, realWorkspace } = lookup;
  const now = await readConfigHashes(graded).catch(() => undefined);
  if (!now) {
    return {
      status: "pin_unverifiable",
      details: [`could not read exam configs in ${realWorkspace} to compare against the pin`],
    };
  }
  const configs = [
    { name: "verify.json", pinned: exam.verifyConfig, current: now.verifyConfig },
    { name: "policy.json", pinned: exam.policyConfig, current: now.policyConfig },
  ];
  if (configs.every(({ pinned, current }) => !pinned.present && !current.present)) {
    const detail = "no exam configs were pinned at dispatch (nothing to drift)";
    return { status: "unpinned", details: [detail], dispatchId };
  }
  const details = configs.flatMap(({ name, pinned, current }) => {
    if (pinned.present && !current.present) return [`${name} REMOVED after dispatch`];
    if (!pinned.present && current.present) {
      return [`${name} ADDED after dispatch (none was pinned)`];
    }
    if (isSameExam(pinned, current)) return [];
    return [
      `${name} CHANGED after dispatch (pinned ${shortHash(pinned)}… → now ${shortHash(current)}…)`,
    ];
  });
  if (details.length === 0) return { status: "intact", details, dispatchId };
  const repository = await repositoryOfCopy(realWorkspace);
  const isOwn =
    repository === null ? null : await examFilesOf(repository, graded).catch(() => null);
  if (isOwn?.("verifyConfig") && isOwn("policyConfig")) details.push(SAME_AS_OPERATORS);
  return { status: "drift", details, dispatchId };
}

function shortHash({ sha256 }: ExamConfigHash): string {
  return (sha256 ?? "").slice(0, 12);
}
