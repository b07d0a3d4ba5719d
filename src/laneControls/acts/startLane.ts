import type { Refusal } from "../../../common/lib/refusals.js";
import {
  madeRepositoryNotice,
  makeRepositoryProblem,
} from "../../../common/repository/makeRepositoryCopy.js";
import { repositoryProblem } from "../../../common/repository/repositoryProblemCopy.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { analyticsEvents } from "../../analytics/analyticsEvents.js";
import { recordUsageEvent } from "../../analytics/usageStore.js";
import { dispatchTask } from "../../dispatch/dispatchTask.js";
import { answerWithin } from "../../lib/answerWithin.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { sentenceText } from "../../lib/errorTexts.js";
import { pathName } from "../../lib/pathName.js";
import { sendAct } from "../../lib/sendAct.js";
import { chooseDefaultRepository, readDefaultRepoPath } from "../../lib/workSettings.js";
import type { RunOutcome } from "../../runs/runOutcome.js";
import type { LaneAct } from "./laneAct.js";

export interface StartAgent {
  /** The agent's name for the operator. */
  label: string;
  agentId: string;
  isDefault?: boolean;
}

/** The data needed to run the agent on a started task. */
export interface RunContext {
  /** The instructions written by this start. */
  handoffPath: string;
  /** The isolated copy. */
  workspace: string | null;
  repo: string | null;
  mode: string;
  /** Says what went wrong after the start was saved. */
  warning?: string | undefined;
  /** Set if the task had been started before this control appeared. */
  resumed?: { last: RunRecord | undefined };
}

interface MakeOffer {
  repo: string;
  hint?: string | undefined;
  /** Making the repository has already been tried. */
  again?: boolean;
}

/** Undefined if nothing was started here. */
export type StartPhase = { agent: StartAgent } & (
  | { kind: "checking" | "dispatching" }
  /** The operator is choosing the repository. */
  | { kind: "choosing" }
  /** Nothing was written. */
  | { kind: "refused"; message: string; make?: MakeOffer }
  | { kind: "making-repo"; make: MakeOffer }
  | { kind: "repo-made"; note: string }
  | { kind: "workspace-error"; reason: string; repo: string }
  | { kind: "error"; message: string }
  | { kind: "sent"; run: RunContext }
  /** `waits` explains why starting takes a while. */
  | { kind: "launching"; run: RunContext; waits: string | null }
  | { kind: "launch-error"; run: RunContext; message: string; refusal?: Refusal }
  | { kind: "running"; run: RunContext; runId: string; warning: string | null }
  | { kind: "run-ended"; run: RunContext; runId: string; outcome: RunOutcome }
);

export type StartAct = LaneAct<StartPhase>;

export interface StartRequest {
  boardFolderPath: string;
  packetPath: string;
  taskId: string;
  agent: StartAgent;
}

const EXISTS_WITHIN_MS = 5000;
const INSPECTED_WITHIN_MS = 10_000;

const BUSY: ReadonlySet<string | undefined> = new Set([
  "choosing",
  "checking",
  "dispatching",
  "making-repo",
]);
export const isStartBusy = (phase: StartPhase | undefined) => BUSY.has(phase?.kind);

/**
 * Sends the task to its agent and creates an isolated copy of the operator's repository. If no
 * repository is chosen yet, he is asked for one. The agent isn't run yet.
 */
export async function startTask(
  act: StartAct,
  request: StartRequest,
  onDispatched: () => void,
): Promise<void> {
  const bridge = getTavrinBridge();
  if (!bridge || isStartBusy(act.phase())) return;
  const { boardFolderPath, packetPath, taskId, agent } = request;
  const refuse = (message: string, make?: MakeOffer) =>
    act.finish({ agent, kind: "refused", message, ...(make && { make }) }, message);

  let repo = readDefaultRepoPath();
  if (!repo) {
    act.set({ agent, kind: "choosing" });
    const chosen = await sendAct(chooseDefaultRepository);
    if (chosen.kind !== "done") {
      refuse(`${sentenceText(chosen.message)} Nothing was dispatched.`);
      return;
    }
    if (!chosen.answer) {
      recordUsageEvent(analyticsEvents.runRefused("no_sandbox"));
      act.set(undefined);
      return;
    }
    repo = chosen.answer;
  }
  act.set({ agent, kind: "checking" });
  const problem = await problemOfRepository(repo);
  if (problem) {
    refuse(problem.message, problem.make);
    return;
  }

  act.set({ agent, kind: "dispatching" });
  const outcome = await sendAct(() =>
    dispatchTask(bridge, {
      boardFolderPath,
      filePath: packetPath,
      taskId,
      agent: agent.label,
      agentId: agent.agentId,
      mode: "execute",
      place: { sandboxRepoPath: repo },
    }),
  );
  if (outcome.kind === "done") {
    const { answer, warning } = outcome;
    const run: RunContext = {
      handoffPath: answer.inboxPath || answer.handoffPath,
      workspace: answer.sandbox?.workspace ?? null,
      repo,
      mode: "execute",
      warning,
    };
    act.finish({ agent, kind: "sent", run }, `started for ${agent.label}. It hasn't run yet.`);
    onDispatched();
    return;
  }
  const { message, code, detail: reason = message } = outcome;
  if (code === "AGENT_NOT_STARTED") {
    refuse(message);
    return;
  }
  if (code === "WORKSPACE_NOT_MADE") {
    const phase = { kind: "workspace-error", reason, repo } as const;
    act.finish({ agent, ...phase }, workspaceErrorText(phase));
    return;
  }
  recordUsageEvent(analyticsEvents.errorShown({ surface: "my_work", kind: "dispatch_failed" }));
  act.finish({ agent, kind: "error", message }, startErrorText(message));
}

/**
 * Null if the repository can be used, or if the answer takes too long. The main process checks it
 * again when it makes the copy.
 */
async function problemOfRepository(
  path: string,
): Promise<{ message: string; make?: MakeOffer } | null> {
  const bridge = getTavrinBridge();
  if (!bridge) return null;
  const found = await answerWithin(
    EXISTS_WITHIN_MS,
    bridge.repositoryExists({ path }).catch(() => ({ exists: true })),
  );
  if (!found) {
    return {
      message: `Could not verify the repository at ${path} in time — nothing was dispatched. Check that the folder is reachable, then start again.`,
    };
  }
  if (!found.exists) {
    return {
      message: `The repository at ${path} no longer exists — choose another. Nothing was dispatched.`,
    };
  }
  const inspection = await answerWithin(INSPECTED_WITHIN_MS, bridge.inspectRepository({ path }));
  if (!inspection || inspection.state === "timeout") return null;
  const problem = repositoryProblem(inspection);
  if (!problem) return null;
  const { summary, canMakeRepository, makeRepositoryHint: hint } = problem;
  return { message: summary, ...(canMakeRepository && { make: { repo: path, hint } }) };
}

export function workspaceErrorText({ repo, reason }: { repo: string; reason: string }): string {
  return `Start did not complete: Ostrand couldn’t make the isolated copy of ${pathName(repo)}, so nothing was written to the record. The reason: ${reason} Check the repository, or choose another, then start again.`;
}

export function startErrorText(message: string): string {
  return `Start did not complete: ${message} Check the chain before retrying — if the dispatch failed partway, a record may already exist (this control can't prove nothing was written).`;
}

/**
 * Turns the chosen folder into a git repository, so that the task can be started in a copy of it.
 */
export async function makeRepositoryForStart(
  act: StartAct,
  agent: StartAgent,
  { repo, hint }: MakeOffer,
): Promise<void> {
  const bridge = getTavrinBridge();
  if (!bridge || isStartBusy(act.phase())) return;
  const make: MakeOffer = { repo, hint, again: true };
  act.set({ agent, kind: "making-repo", make });
  const refuse = (message: string, isAgain: boolean) =>
    act.finish({ agent, kind: "refused", message, ...(isAgain && { make }) }, message);

  const outcome = await sendAct(() => bridge.makeRepository({ path: repo }));
  if (outcome.kind !== "done") {
    refuse(makeUnknownText(repo, outcome.message), true);
    return;
  }
  const { answer } = outcome;
  if (answer.state === "made" || answer.state === "already") {
    const detail =
      madeRepositoryNotice(answer)?.detail ?? `${repo} is already a repository with a commit.`;
    const note = `${detail} Start the task when you’re ready.`;
    act.finish({ agent, kind: "repo-made", note }, note);
    return;
  }
  const problem = makeRepositoryProblem(answer);
  if (problem) refuse(problem.summary, problem.retryable === true);
  else refuse(makeUnknownText(repo), true);
}

function makeUnknownText(path: string, reason = ""): string {
  const why = reason.trim() && ` The reason: ${sentenceText(reason)}`;
  return `Ostrand couldn’t tell whether ${path} was made a repository.${why} Nothing was dispatched. Try again, or choose another folder.`;
}
