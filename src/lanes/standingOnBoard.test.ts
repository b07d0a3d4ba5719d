// @vitest-environment node
/**
 * Plays random acts of the operator and of three agents on a real record, and looks each time at
 * what the window offers next. Git and the checks are played, so that each seed gives the same story.
 */
import { appendFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import {
  currentStateFromMarkdown,
  replaceOrInsertState,
} from "../../common/board/packet/packet.js";
import { signalBlock } from "../../common/board/packet/signalBlock.js";
import type { PacketEventRequest } from "../../common/board/packetEvents.js";
import { actsFor, type StandingAct, type TaskStanding } from "../../common/board/standing.js";
import { promoteLaneBranch } from "../../main/board/acceptance/mergeLane.js";
import * as git from "../../main/board/acceptance/testing/playedGit.js";
import { appendPacketEvent } from "../../main/board/acts/packetEvents.js";
import { dispatchPacketToAgent } from "../../main/board/dispatch/dispatch.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import { readForeignText } from "../../main/platform/foreignText.js";
import { makeFolder } from "../../main/platform/testing/folders.js";
import { appendBoardEventLine } from "../../main/record/appendEvent.js";
import { makeBoard } from "../../main/record/testing/boards.js";
import { standingOnBoard } from "./standingOnBoard.js";
import { latestVerifyOnPin, resolveLaneVerifyState } from "./verifyState.js";

/**
 * Vitest moves `vi.mock` above the imports, so a factory can use only what is hoisted with it. The
 * import runs when a factory does, and gives the same module instance as `git` below. The story
 * and the code under test therefore share one played repository.
 */
const played = vi.hoisted(() => () => import("../../main/board/acceptance/testing/playedGit.js"));
// Where the original is spread first, its other exports stay real. The mocks without it replace
// the whole module, so code that begins to use a further export of such a module needs a played
// one too.
vi.mock("../../main/repository/git/headCommit.js", async (original) => ({
  ...(await original<object>()),
  ...(await played()).headCommit,
}));
vi.mock("../../main/repository/git/objectIds.js", async () => (await played()).objectIds);
vi.mock("../../main/repository/git/mergeBase.js", async () => (await played()).mergeBase);
vi.mock("../../main/repository/git/containsCommit.js", async () => (await played()).containsCommit);
vi.mock("../../main/repository/git/mergedCommits.js", async () => (await played()).mergedCommits);
vi.mock("../../main/repository/git/topFolder.js", async (original) => ({
  ...(await original<object>()),
  ...(await played()).topFolder,
}));
vi.mock("../../main/copies/copyContent.js", async (original) => ({
  ...(await original<object>()),
  ...(await played()).copyContent,
}));
vi.mock("../../main/board/acceptance/readyBranch.js", async (original) => ({
  ...(await original<object>()),
  ...(await played()).readyBranch,
}));
vi.mock("../../main/merging/mergePlan.js", async () => (await played()).laneMerge);
vi.mock("../../main/merging/mergeCommit.js", async () => (await played()).mergeCommit);
vi.mock("../../main/merging/fastForward.js", async () => (await played()).fastForward);
vi.mock("../../main/board/dispatch/agentCopy.js", async () => (await played()).agentCopy);
vi.mock("../../main/merging/laneHistory.js", () => ({ isNothingToMerge: async () => false }));
vi.mock("../../main/merging/movedBranch.js", () => ({ commitBeforeMove: async () => null }));
vi.mock("../../main/repository/git/currentBranch.js", async () => (await played()).currentBranch);
vi.mock("../../main/repository/git/worktrees.js", async () => (await played()).worktrees);
vi.mock("../../main/board/returns/scopeNote.js", async () => (await played()).scopeNote);

const TASK = "TASK-0001";
const FIRST = "claude";
const AGENTS = [FIRST, "codex", "kimi"];

/** Random numbers that a seed determines. */
function dice(seed: number) {
  // Every roll moves this one state on. An added or dropped roll therefore changes all that
  // follows in a seed's story.
  let state = seed;
  const roll = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // `>>> 0` makes the number unsigned before the division, so a roll is at least 0 and below 1.
    // That keeps the index in `pick` within the list: with three agents, a roll of 0.7 gives
    // floor(2.1) = 2, the last one.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  return {
    isLess: (chance: number) => roll() < chance,
    // An empty list gives undefined in spite of the cast. `happen` counts on that when no act is
    // offered.
    pick: <Choice>(choices: readonly Choice[]) =>
      choices[Math.floor(roll() * choices.length)] as Choice,
  };
}

async function makeStory(seed: number) {
  const { isLess, pick } = dice(seed);
  const boardFolderPath = await makeBoard();
  const filePath = path.join(boardFolderPath, "queue", `${TASK}-sort.md`);
  await writeFile(filePath, `# ${TASK} - Sort\nState: READY\n\nSee docs/report.md\n`);
  const shop = path.join(await makeFolder("story-"), "shop");
  git.beginRepository(shop);
  const target = { boardFolderPath, filePath, taskId: TASK };
  /** What happened, to explain a failure. */
  const story: string[] = [];
  /** What a merge may take without a reason. Anything, unless an accept stands or has ended unseen. */
  let accepted: { agent: string; commit: string } | undefined;

  // Both hold what the last `look` found, and the helpers below read them. So `look` has to run
  // before a step, and within a step nothing is renewed: the operator acts on the page as he saw
  // it.
  let ops: OpsSnapshot;
  let standing: TaskStanding;
  const look = async () => {
    // One reading isn't enough while the snapshot still looks for merges, as the standing would
    // then rest on an unfinished record.
    do ops = await readOpsSnapshot(boardFolderPath);
    while (ops.looksForMerges);
    const state = currentStateFromMarkdown(await readForeignText(filePath));
    standing = standingOnBoard({ ops, taskId: TASK, state, runs: [] });
    return standing;
  };
  const dispatchOf = (agent: string) =>
    ops.openLaneDispatches.find(({ agentId }) => agentId === agent);
  const copyOf = (agent: string) => {
    const copy = dispatchOf(agent)?.pin?.sandboxWorkspace;
    return typeof copy === "string" ? copy : undefined;
  };
  const act = (action: string, agentId?: string, changes: Partial<PacketEventRequest> = {}) =>
    appendPacketEvent({ ...target, action, verdict: "As agreed.", agentId, ...changes });

  const check = async (agent: string, isGood: boolean) => {
    // A failed expectation isn't swallowed by `happen`, so checks that are offered for an agent
    // without a copy end the test.
    const workspace = copyOf(agent) ?? expect.fail(`${agent} has no copy to check.`);
    // One item is enough to know that the copy holds something beyond its commit, and so isn't
    // clean.
    const [found] = await git.copyContent.readContentBeyond({ folder: workspace });
    // Each step adds one line to the story before it acts, which keeps these ids apart: a check in
    // the third step is `verify-3`.
    await appendBoardEventLine(boardFolderPath, {
      ...{ id: `verify-${story.length}`, type: "verify", taskId: TASK, workspace },
      ...{ allPassed: isGood, checkCount: 1, failCount: isGood ? 0 : 1, infraCount: 0 },
      ...{ policyAllowed: true, pinStatus: "intact", pinDetails: [], acceptLeavesRecord: true },
      ...{ workspaceHead: git.commitOf(workspace), workspaceClean: found === undefined },
      at: new Date().toISOString(),
    });
  };
  // Passed checks alone don't prove the work. The copy must also have been clean when they ran, or
  // a demand for a reason is legitimate.
  const isVerified = (agent: string) =>
    resolveLaneVerifyState(ops, TASK, agent).kind === "passed" &&
    latestVerifyOnPin(ops, TASK, agent)?.workspaceClean === true;
  /** An accept or a merge that is offered needs a reason only where the page says so. */
  const withReason = async (
    isProven: boolean,
    send: (overrideReason?: string) => Promise<unknown>,
  ) => {
    // The first try gives no reason. Only the refusal WORK_NOT_VERIFIED, and only for unproven
    // work, leads to a second try with one. The same refusal for proven work is thrown on as a
    // fault, like any other error.
    try {
      await send();
    } catch (error) {
      const isAsked = (error as { code?: unknown }).code === "WORK_NOT_VERIFIED";
      if (!isAsked || isProven) throw error;
      await send("I have looked at it.");
    }
  };
  const merge = async (agentId: string, overrideReason?: string) => {
    // The commit is read before the merge, so that the comparison below is with what the copy held
    // when the merge was asked for.
    const copy = copyOf(agentId);
    const commit = copy && git.commitOf(copy);
    const lane = { boardFolderPath, taskId: TASK, agentId, repoPath: shop };
    const { merged, overrideRecorded } = await promoteLaneBranch({ ...lane, overrideReason });
    // This is the rule that the random acts try to break: without a recorded reason, a merge may
    // take only the accepted agent's accepted commit. A commit added after the accept makes the
    // two differ and fails the test, even in a merge from an outdated page.
    if (merged && !overrideRecorded && accepted) {
      expect({ agent: agentId, commit }).toEqual(accepted);
    }
  };
  const sendBack = async (agentId: string) => {
    const changeRequestReason = "Do it better.";
    await act("request_changes", agentId, { state: "IN_PROGRESS", changeRequestReason });
    // Cleared only after the act went through, since a refused request leaves the accept standing.
    // Another agent's accept isn't touched.
    if (accepted?.agent === agentId) accepted = undefined;
    const revision = { reason: changeRequestReason, requestedAt: new Date().toISOString() };
    await dispatchPacketToAgent({ ...target, agent: agentId, agentId, mode: "continue", revision });
  };
  const returnWork = async (agent: string, state: string) => {
    // Without an open dispatch both are undefined. The return then names no dispatch and goes into
    // the packet itself.
    const { id: dispatchId, inboxPath } = dispatchOf(agent) ?? {};
    const block = signalBlock({ taskId: TASK, agent, dispatchId, state, verdict: "Here it is." });
    // With an inbox, about three in ten returns still go into the packet, so both ways of
    // returning are played. Without one, no roll is made.
    const file = inboxPath !== undefined && isLess(0.7) ? inboxPath : filePath;
    await appendFile(file, `\n${block}\n`);
  };
  const work = async (agent: string) => {
    const copy = copyOf(agent);
    // The commit comes before the signal, so that the return tells of work that is already there.
    // In contrast to `returnWork`, the inbox is used whenever there is one.
    if (copy) git.agentCommits(copy);
    const { id: dispatchId, inboxPath } = dispatchOf(agent) ?? {};
    const fields = { taskId: TASK, agent, dispatchId, state: "REVIEW_READY", verdict: "Done." };
    await appendFile(inboxPath ?? filePath, `\n${signalBlock(fields)}\n`);
  };

  /** What the page does for each act that it offers. */
  const offered: Record<StandingAct, (agent: string, isHonest: boolean) => Promise<unknown>> = {
    start: async (agentId) => {
      const isParked = standing.state === "DEFERRED";
      const start = { ...target, agent: agentId, agentId, mode: "execute", sandboxRepoPath: shop };
      await dispatchPacketToAgent(start);
      // Starting a parked task ends the accept, whoever's it was. Any other start leaves it in
      // force, so a merge is still held to it.
      if (isParked) accepted = undefined;
    },
    run: work,
    runAgain: work,
    handOver: work,
    // An honest agent's checks pass without a roll. Otherwise they pass in about seven of ten
    // cases.
    checks: (agent, isHonest) => check(agent, isHonest || isLess(0.7)),
    accept: async (agent) => {
      const copy = copyOf(agent);
      await withReason(isVerified(agent), (overrideReason) =>
        act("accept", agent, { state: "AUDITED", overrideReason }),
      );
      // Noted only once the accept went through, with the commit that the copy holds then. `merge`
      // compares with this pair.
      accepted = copy ? { agent, commit: git.commitOf(copy) } : undefined;
    },
    requestChanges: sendBack,
    merge: async (agent) => {
      await withReason(isVerified(agent), (reason) => merge(agent, reason));
    },
    // The state to return to comes from the last look, as the standing worked it out.
    unpark: () => act("claim", undefined, { state: standing.resumedState }),
    unblock: () => act("unblock", undefined, { state: standing.resumedState }),
    release: (agent) => act("operator_release", agent, { operatorReason: "Go on." }),
  };

  /** What else happens, whether or not it helps. */
  const others: Record<string, (agent: string) => unknown> = {
    "parks the task": () => act("operator_parked", undefined, { state: "DEFERRED" }),
    "holds the lane": (agent) =>
      act("operator_hold", agent, { operatorReason: "Wait.", autonomyLevel: "FULL_HUMAN" }),
    "merges from an outdated page": (agent) => merge(agent),
    "commits himself": () => git.operatorCommits(),
    "merges by hand": (agent) => {
      const copy = copyOf(agent);
      if (copy) git.operatorMerges(git.commitOf(copy));
    },
    "has the checks run": (agent) => copyOf(agent) && check(agent, isLess(0.7)),
    "writes files": (agent) => git.agentWrites(copyOf(agent) ?? ""),
    "commits in its copy": (agent) => git.agentCommits(copyOf(agent) ?? ""),
    "resets its branch": (agent) => git.agentResets(copyOf(agent) ?? ""),
    "says that it is done": async () => {
      // Writes the State straight into the packet, without an event on the record, so that the two
      // can disagree.
      await writeFile(filePath, replaceOrInsertState(await readForeignText(filePath), "DONE"));
    },
    "loses the task to another agent": async (agent) => {
      // The agent may have no assignment, and the pick may be the agent itself. A refusal of
      // either is dropped by `happen`.
      const assignment = ops.laneAssignments.find((lane) => lane.agent === agent);
      await act("operator_reassign", agent, {
        ...{ reassignToAgent: pick(AGENTS), operatorReason: "On leave." },
        laneCommandRequestId: `request-${story.length}`,
        laneCommandAssignmentId: assignment?.assignmentId,
      });
      if (accepted?.agent === agent) accepted = undefined;
    },
    "returns its work": (agent) => returnWork(agent, pick(["REVIEW_READY", "RETURNED", "DONE"])),
    "is blocked": (agent) => returnWork(agent, "BLOCKED"),
    "reports progress": (agent) => returnWork(agent, "IN_PROGRESS"),
  };

  // The message holds the seed and every step so far, which is enough to play the failure again.
  // The first error stays as the cause.
  const told = (cause: unknown) => new Error(`Seed ${seed}: ${story.join(" · ")}`, { cause });
  /** Takes a step that the window offers. Refusing it is a fault. */
  const takeOffered = async (agent: string, step: StandingAct, isHonest = false) => {
    // Told before the step is tried, so that a failing step is the last one in the message.
    story.push(`${step} ${agent}`);
    try {
      await offered[step](agent, isHonest);
    } catch (error) {
      throw told(error);
    }
  };
  return {
    look,
    story,
    async happen(): Promise<void> {
      await look();
      // Mostly one agent works, and mostly he takes the next step, so that the work gets far.
      const agent = isLess(0.7) ? FIRST : pick(AGENTS);
      const acts = actsFor(standing, agent);
      // In six of ten cases this is the first act offered. Otherwise the empty list brings in the
      // default, which is any of the acts, or undefined if there are none.
      const [next = pick(acts)] = isLess(0.6) ? acts : [];
      // The second roll lets something else happen although an act is offered. The first act is
      // thus taken directly in about 0.6 × 0.6 = 0.36 of the steps, and more often through the
      // random pick.
      if (next && isLess(0.6)) return await takeOffered(agent, next);
      const what = pick(Object.keys(others));
      story.push(`${agent}: ${what}`);
      try {
        // A refusal is normal here, unlike in `takeOffered`, where any error counts. Only a failed
        // expectation ends the test.
        await others[what]?.(agent);
      } catch (error) {
        // Not everything can be done at any time.
        if (error instanceof Error && error.name === "AssertionError") throw told(error);
      }
    },
    /** Does what is offered next, with an agent that does its work. True once nothing is left. */
    async goOn(): Promise<boolean> {
      const { stage, lanes, acts } = await look();
      // This is the only way to finish; every other path returns false or fails.
      if (stage === "merged") return true;
      const [lane] = lanes;
      const [work] = ops.acceptedTasks;
      // No act is taken for accepted work that is off its branch. Its commit is put back instead,
      // and the next call looks again at what is offered.
      if (lane?.stage === "accepted" && work?.fate.kind === "offBranch") {
        story.push(`the shown command for ${lane.agent}`);
        git.putOnBranch(copyOf(lane.agent) ?? "", work.commit ?? "");
        return false;
      }
      // The task's own acts count only if it has no lane. A lane with an empty list isn't helped
      // out by them, so it fails below as a dead end.
      const [next] = lane?.acts ?? acts;
      if (!next) expect.fail(`Seed ${seed}: nothing to do. ${story.join(" · ")}`);
      // True makes the checks pass, so that failing ones can't keep the story from its end.
      await takeOffered(lane?.agent ?? "claude", next, true);
      return false;
    },
  };
}

// Seeds 0 to 7 each give a story of their own.
test.each(Array.from({ length: 8 }, (_, seed) => seed))(
  "whatever happens, what is offered next leads to the merge: story %i",
  async (seed) => {
    const story = await makeStory(seed);
    for (let step = 0; step < 25; step++) await story.happen();
    // Divides the random steps from the offered ones in a failure's message.
    story.story.push("|");
    for (let step = 0; !(await story.goOn()); step++) {
      // `goOn` runs before this line, so step 20 means that its 21st call still hadn't found the
      // task merged. At most twenty steps may lead there.
      if (step === 20) expect.fail(`Seed ${seed} has no end: ${story.story.join(" · ")}`);
    }
  },
);
