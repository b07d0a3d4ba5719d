/*
 * Runs the checks of a repository in a task's returned copy, then puts the result into the task's
 * packet and the event log. Concurrent requests for the same task and copy share one promise. The
 * dispatch found before the checks stays the reference for grading and policy, and it is looked up
 * again under the event log lock before the result is written. One judged result feeds both the
 * event record and the signal block, so the two agree. If the event chain isn't valid, the caller
 * still gets the answer, with `signalAppended` false.
 */
import path from "node:path";
import { currentStateFromMarkdown } from "../../../common/board/packet/packet.js";
import { signalBlock } from "../../../common/board/packet/signalBlock.js";
import type { ExamPinGrade, PacketVerification } from "../../../common/board/packetVerification.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { textOrEmpty } from "../../../common/lib/json.js";
import { requireString } from "../../../common/lib/signalText.js";
import { isPlainInShell } from "../../../common/repository/copyPlaces.js";
import { quotedForShell } from "../../../common/repository/toldCommand.js";
import type { PolicyOutcome } from "../../../common/verify/scopePolicy.js";
import type { CheckKind, CheckResult, VerifyOutcome } from "../../../common/verify/verification.js";
import { NOT_LOADED } from "../../../common/verify/verifyPass.js";
import type { LaneOrigin } from "../../copies/copyView.js";
import { type Exam, examOf } from "../../copies/examFiles.js";
import { readForeignText } from "../../platform/foreignText.js";
import { isMissing } from "../../platform/heldFiles.js";
import { sha256 } from "../../platform/sha256.js";
import { pathPresent } from "../../platform/wholeFiles.js";
import { appendEventLine } from "../../record/appendEvent.js";
import { withEventLogLock } from "../../record/appendLock.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { orNull } from "../../repository/git/answers.js";
import { objectIds } from "../../repository/git/objectIds.js";
import { assertMayRunIn } from "../../repository/knownRepositories.js";
import { ChecksStoppedError } from "../../verify/checkRunner.js";
import { caveatHint } from "../../verify/checkTexts.js";
import { enforceWorkspacePolicy, policyNotChecked } from "../../verify/scopePolicy.js";
import {
  checkInputsStatus,
  type VerifyOptions,
  verifyWorkspace,
} from "../../verify/verifyWorkspace.js";
import { newRecordId } from "../lanes/fields.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { appendToPacket, changePacketFile } from "../packets/packetFile.js";
import {
  assertBoardPaths,
  type PacketTarget,
  packetTargetOf,
  requestObject,
  withPacketFile,
} from "../packets/packetRequest.js";
import { takeInReturns } from "../returns/ingestion.js";
import { findWork, type Graded, gradeWork } from "./gradedCommit.js";
import {
  checkInputsBasis,
  dispatchIdentity,
  findPinnedDispatch,
  originOf,
  type PinnedDispatchLookup,
  pinsOfCopy,
} from "./pinnedDispatch.js";

const VERIFY = "verifyReturnedPacket";

/**
 * Thrown under the lock before the packet or the log is changed, so a result of the earlier start
 * leaves neither a signal block nor a verify event.
 */
class VerifyDispatchMovedError extends Error {
  override readonly name = "VerifyDispatchMovedError";

  constructor() {
    super(
      "the task was started again while the checks ran, so their result belongs to the earlier start. Run the checks again.",
    );
  }
}

/** Running verifications by copy. Two at once in the same copy would disturb each other's files. */
const underWay = new Map<string, Promise<PacketVerification>>();

/**
 * Runs the repository's own checks on returned work and records the results. The task's State
 * doesn't change; the operator decides. No lock is held while the checks run. Anybody who asks for
 * the same verification meanwhile gets the same answer.
 */
export async function verifyReturnedPacket(input: unknown): Promise<PacketVerification> {
  const request = requestObject(VERIFY, input);
  const target = packetTargetOf(request);
  const workspacePath = requireString(request.workspacePath, "workspacePath");
  if (!path.isAbsolute(workspacePath)) throw new Error(`${VERIFY}: paths must be absolute`);
  assertBoardPaths(VERIFY, target);
  // The file path it gives isn't kept, because the file is looked up again after the checks.
  await withPacketFile(VERIFY, target);

  // Resolving the path lets spellings such as `/w/a` and `/w/b/../a` share one key. The target is
  // part of the key, so the answer for one task never goes to a request for another.
  const copy = JSON.stringify([target, path.resolve(workspacePath)]);
  let verification = underWay.get(copy);
  if (!verification) {
    // The entry goes away on success and on failure, so a later request starts a new run and
    // doesn't get an old error. Nothing is awaited between the lookup and `set`, so two requests
    // can't both find the map empty.
    verification = verifyCopy(target, workspacePath).finally(() => underWay.delete(copy));
    underWay.set(copy, verification);
  }
  return await verification;
}

async function verifyCopy(
  target: PacketTarget,
  workspacePath: string,
): Promise<PacketVerification> {
  const { boardFolderPath, taskId } = target;
  const eventPath = eventPathOf(boardFolderPath);
  if (!(await pathPresent(workspacePath))) {
    const help = await howToBringBack(eventPath, taskId, workspacePath);
    throw new Error(`No checks ran, because the copy isn't at ${workspacePath} any more.${help}`);
  }
  // Puts waiting returns on the record first. The return that is being checked must not come after
  // its check.
  await takeInReturns(boardFolderPath);
  // Has to come before the checks, because they run in this folder. A refusal here reaches the
  // caller as an error and leaves no failed verification on the record.
  await assertMayRunIn(workspacePath);
  const lookup = await findPinnedDispatch(eventPath, taskId, workspacePath);
  const basis = checkInputsBasis(lookup);
  const exam = examOf(workspacePath);
  // The work is looked up before the checks and graded after them, and `gradeWork` gets this
  // earlier finding. Keep the three steps in this order.
  const found = await findWork(workspacePath, lookup, exam);
  const outcome = await checksOutcome(workspacePath, { checkInputs: basis, exam });
  const graded = await gradeWork(workspacePath, lookup, found);
  const origin = originOf(lookup);
  const byChecks = graded.commit?.byChecks;
  // A null origin stays null. Otherwise it also carries `byChecks` from the graded commit, which
  // is why the policy comes after the grading.
  const policy = await policyOutcome(workspacePath, origin && { ...origin, byChecks }, exam);
  // A walk that fails counts like an invalid anchor. The checks have already run, so their answer
  // is still returned and only the recording is left out.
  const writable = await walkWithSecondLook(eventPath).then(
    ({ anchorValid }) => anchorValid,
    () => false,
  );
  // The checks can take long enough for somebody to rename the file.
  const { filePath } = await withPacketFile(VERIFY, target);
  // The outcome has no `checkInputs` when the checks couldn't be loaded, and then the status comes
  // from the basis alone. The caveats are joined in a new object, so the compared one stays
  // unchanged.
  const compared = outcome.checkInputs ?? checkInputsStatus(basis);
  const checkInputs = { ...compared, caveats: [...compared.caveats, ...graded.caveats] };
  const checks = withHint(outcome.checks, graded.lack);
  const answer = { ...outcome, checks, checkInputs, policy, configPin: graded.exam, filePath };
  const packet = await readForeignText(filePath);
  // The record is already broken, so the result can't be recorded.
  if (!writable) return { ...answer, hash: sha256(packet), signalAppended: false };

  // Asked before the lock is taken, so that git and file reads don't keep other writers waiting.
  const startedWithoutChecks = await hasNeverHadChecks(lookup, exam);
  // The id and time of the record are fixed here, before the wait for the lock.
  const record = verifyRecord(taskId, answer, graded.commit, startedWithoutChecks);
  let releaseWarning: string | undefined;
  const landed = await withEventLogLock(
    eventPath,
    async () => {
      // The plain walk is passed because the log lock is held here. `walkWithSecondLook` would
      // wait for that same lock and never get it.
      const now = await findPinnedDispatch(
        eventPath,
        taskId,
        workspacePath,
        walkAnchoredEventChain,
      );
      // Only a match with another identity stops the recording. If the lookup finds no match now,
      // the result is still written.
      if (now.kind === "match" && dispatchIdentity(now) !== dispatchIdentity(lookup)) {
        throw new VerifyDispatchMovedError();
      }
      // The packet is changed before the event is appended. If that change fails, the log gets no
      // verify event for it.
      const { hash } = await changePacketFile(boardFolderPath, filePath, (text) =>
        appendToPacket(text, verifyBlock(taskId, text, answer)),
      );
      const { warning } = await appendEventLine(eventPath, record, { assumeLocked: true });
      return { hash, warning };
    },
    {
      // By then both writes may have landed, so a lock that can't be released is reported as a
      // warning beside the result and isn't thrown.
      onReleaseBlocked: (warning) => {
        releaseWarning = warning;
      },
    },
  );
  return withLandedWarning(
    { ...answer, hash: landed.hash, signalAppended: true },
    landed.warning,
    releaseWarning,
  );
}

/** Git keeps the branch of a copy that was removed. Empty if the record doesn't name it. */
async function howToBringBack(eventPath: string, taskId: string, copy: string): Promise<string> {
  const walk = await walkWithSecondLook(eventPath).catch(() => undefined);
  const pins = walk?.anchorValid ? pinsOfCopy(walk.chained, taskId, copy) : [];
  const branch = textOrEmpty(pins.at(-1)?.sandboxBranch);
  const place = quotedForShell(copy);
  // The command is meant to be pasted into a shell. A path that can't be quoted or a branch name
  // that isn't plain therefore gives no hint at all.
  if (place === null || !isPlainInShell(branch)) return "";
  return ` “git worktree add ${place} ${branch}”, run in its repository, brings it back if that branch has its work.`;
}

/**
 * A missing or damaged exam is something that the verification has to report, so it gives an
 * outcome and doesn't throw.
 */
async function checksOutcome(workspace: string, options: VerifyOptions): Promise<VerifyOutcome> {
  try {
    return await verifyWorkspace(workspace, options);
  } catch (error) {
    // Stopped checks say nothing about the work, so they end the verification without a record.
    // Other errors become an outcome with `allPassed` false and no checks, which is recorded with
    // a `failCount` of 0.
    if (error instanceof ChecksStoppedError) throw error;
    return {
      schemaVersion: "corvane-verification.v1",
      workspace,
      allPassed: false,
      summary: `${NOT_LOADED}${errorMessageOf(error)}`,
      checks: [],
    };
  }
}

/** Beside Accept, the page shows what it finds with the checks that passed. */
function withHint(checks: CheckResult[], caveat: string | undefined): CheckResult[] {
  const first = checks.find(({ passed }) => passed);
  if (caveat === undefined || !first) return checks;
  // `filter(Boolean)` drops an absent hint. An existing hint “a” and a caveat text “b” give “a b”,
  // and without an existing hint the result is just “b”.
  const hint = [first.hint, caveatHint("pass", caveat)].filter(Boolean).join(" ");
  // Compares by identity, so one check is copied with its new hint and the others are passed on as
  // they are.
  return checks.map((check) => (check === first ? { ...check, hint } : check));
}

/** Checks that are committed later don't reach a copy by themselves. */
async function hasNeverHadChecks(lookup: PinnedDispatchLookup, exam: Exam): Promise<boolean> {
  const began = originOf(lookup)?.commit;
  if (lookup.kind !== "match" || !began) return false;
  const file = await objectIds(lookup.realWorkspace, [`${began}:.corvane/verify.json`]);
  // Only an explicit null means that the starting commit lacks the file. Without an answer from
  // git the value is undefined, so the method returns false and doesn't claim an absence it
  // couldn't establish.
  if (orNull(file)?.[0] !== null) return false;
  // The exam must lack the file as well. A successful read gives false, and for a failed one
  // `isMissing` decides, so not just any error counts as absence.
  return await exam("verify.json").then(() => false, isMissing);
}

/**
 * A policy that can't be evaluated becomes an outcome with an error text of at most 400
 * characters, so the results of the checks are still recorded.
 */
async function policyOutcome(
  workspace: string,
  origin: LaneOrigin | null,
  exam: Exam,
): Promise<PolicyOutcome> {
  try {
    return await enforceWorkspacePolicy(workspace, origin, exam);
  } catch (error) {
    return policyNotChecked(workspace, errorMessageOf(error).slice(0, 400));
  }
}

/**
 * The part of the answer that the event record and the packet text are both built from.
 */
type JudgedWork = Pick<
  PacketVerification,
  "workspace" | "allPassed" | "summary" | "checks" | "checkInputs" | "policy" | "configPin"
>;

/** Members stand in the order in which they are written. */
function verifyRecord(
  taskId: string,
  judged: JudgedWork,
  graded: Graded["commit"],
  startedWithoutChecks: boolean,
) {
  const { policy, configPin, checkInputs, checks } = judged;
  const at = new Date();
  // Kinds may be grouped. With checks of the kinds fail, timeout and infra, `checkCount` is 3,
  // `failCount` is 1 and `infraCount` is 2.
  const countOf = (...kinds: CheckKind[]) =>
    checks.filter(({ kind }) => kinds.includes(kind)).length;
  return {
    id: newRecordId("verify", taskId, at),
    type: "verify" as const,
    taskId,
    workspace: judged.workspace,
    allPassed: judged.allPassed,
    summary: judged.summary,
    policyPresent: policy.policyPresent,
    policyAllowed: policy.allowed,
    policyError: policy.error,
    pinStatus: configPin.status,
    pinDetails: configPin.details,
    checkCount: checks.length,
    ...(startedWithoutChecks && { startedWithoutChecks }),
    failCount: countOf("fail"),
    // These checks gave no verdict on the work, because the environment kept them from finishing.
    infraCount: countOf("infra", "timeout"),
    workspaceHead: graded?.head,
    workspaceClean: graded?.clean,
    merge: graded?.merge,
    offBranch: graded?.offBranch,
    unpushed: graded?.unpushed,
    byChecks: graded?.byChecks,
    checkInputs: { status: checkInputs.status, caveats: checkInputs.caveats },
    // Marks that acceptances get their own record. In older records, a passing check has to stand
    // for one.
    acceptLeavesRecord: true,
    at: at.toISOString(),
  };
}

/**
 * Gets the packet text as it is at the moment of the change, so the block repeats the State that
 * the packet has then, even if it changed while the checks ran.
 */
function verifyBlock(taskId: string, packet: string, judged: JudgedWork): string {
  return signalBlock({
    taskId,
    state: currentStateFromMarkdown(packet),
    action: "verify",
    verdict: shortened(verdictText(judged)),
    workspace: judged.workspace,
    tests: shortened(judged.summary),
    policy: shortened(policyText(judged.policy)),
  });
}

/**
 * The agent's work decides how long these texts get, and a packet of more than a megabyte isn't
 * shown.
 */
const PACKET_TEXT_MAX = 8000;

/**
 * The limit applies to each field separately. A text of 8000 characters stays whole; one of 8001
 * loses its last character and gains the marker, so the result is slightly longer than the limit.
 */
function shortened(text: string): string {
  return text.length > PACKET_TEXT_MAX ? `${text.slice(0, PACKET_TEXT_MAX)}… (shortened)` : text;
}

/**
 * Joins the parts with “ | ”. A policy error replaces the policy verdict, and a repository without
 * a policy adds no policy part, but the exam part is always there.
 */
function verdictText({ allPassed, summary, policy, configPin, checkInputs }: JudgedWork): string {
  return [
    `verification ${allPassed ? "passed" : "FAILED"} — ${summary}`,
    ...(policy.error ? ["policy NOT CHECKED"] : []),
    ...(!policy.error && policy.policyPresent
      ? [`policy ${policy.allowed ? "passed" : "VIOLATED"}`]
      : []),
    examText(configPin),
    ...(checkInputs.caveats.length > 0 ? [checkInputs.caveats.join("; ")] : []),
  ].join(" | ");
}

/**
 * The error is tested first, so `policyPresent` and `allowed` aren't consulted when the policy
 * couldn't be evaluated.
 */
function policyText(policy: PolicyOutcome): string {
  if (policy.error) return `policy could not be checked — ${policy.error}`;
  if (!policy.policyPresent) return "no policy";
  return policy.allowed
    ? `policy passed (${policy.changedFileCount} files, branch ${policy.branch})`
    : `policy VIOLATED — ${policy.violations.map(({ detail }) => detail).join("; ")}`;
}

/**
 * A status other than “intact” is written in capitals to stand out in the verdict line. Details
 * follow for an intact exam too, if there are any.
 */
function examText({ status, details }: ExamPinGrade): string {
  const exam =
    status === "intact"
      ? "exam intact (configs match the dispatch pin)"
      : `exam ${status.toUpperCase()}`;
  return details.length > 0 ? `${exam} — ${details.join("; ")}` : exam;
}
