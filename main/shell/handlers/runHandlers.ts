/*
 * Builds the request table through which the page starts, retries, stops and lists supervised
 * runs, wakes agents that run without supervision, handles the budget ceiling and reclaims
 * leftovers. Starting and retrying share one chain of admission checks. Each check is awaited, so
 * the first that throws keeps the later ones and the run itself from happening. Loosely typed
 * payload members pass through the small readers at the end, which throw, drop the value or
 * replace it before the run modules get it. The table keeps no state; it captures just the data
 * folder.
 */
import path from "node:path";
import type { RepositorySettingsRequest } from "../../../common/agents/repositorySettings.js";
import { isJsonObject, membersOf, textOrAbsent, textOrEmpty } from "../../../common/lib/json.js";
import type { ForeignKillApproval } from "../../../common/runs/leftovers.js";
import type { RunStartInput } from "../../../common/runs/runs.js";
import { launchConfiguredAgent } from "../../agents/agentLaunch.js";
import { folderWithSettings } from "../../agents/repositorySettings.js";
import { assertLaneAdmitsSpawn } from "../../board/lanes/heldLane.js";
import { assertBoardPathSafe } from "../../record/boardPathSafety.js";
import { enforceNeverOrThrow } from "../../runs/autonomyEnforce.js";
import {
  budgetCeilingFromEnv,
  currentStartBrake,
  setBudgetCeiling,
} from "../../runs/budget/budgetCeiling.js";
import { assertSpawnWithinBudget, measureBoardBurn } from "../../runs/budget/budgetGuard.js";
import { describeGovernor } from "../../runs/budget/resourceGovernor.js";
import { assertRunCanBegin } from "../../runs/canRunBegin.js";
import { assertAgentSignedInForRun } from "../../runs/command/runAuthGate.js";
import { approveRunCommand, describeRunCommand } from "../../runs/command/runCommandConsent.js";
import { judgeRepositorySettings, repositorySettings } from "../../runs/command/trustedSettings.js";
import {
  reclaimLeftovers,
  settledStartupSurvey,
  surveyLeftovers,
} from "../../runs/leftovers/startupLeftovers.js";
import {
  listRunsForBoard,
  NOT_RETRYABLE,
  retainedStartInput,
  retryRun,
  stopRun,
} from "../../runs/runControls.js";
import { startRun } from "../../runs/runManager.js";
import { publicRunInput } from "../../runs/runRecords.js";
import { budgetCeilingFile } from "../runSupervisor.js";
import type { Shell } from "../shell.js";
import type { RequestHandlers } from "./requestHandlers.js";

export function runHandlers({ dataFolder }: Pick<Shell, "dataFolder">) {
  /** The checks before a run exists, in this order. */
  const admitRun = async ({ boardFolderPath, taskId, agent, workspace }: RunStartInput) => {
    // The kind tells this start apart from the "local-dispatch" kind that board:launchAgent passes
    // to the same check.
    await enforceNeverOrThrow({ kind: "supervised-run", agent, projectId: null }, dataFolder);
    await assertLaneAdmitsSpawn({ boardFolderPath, taskId, agent, verb: "supervised run" });
    // A null, absent or empty workspace short-circuits, so no folder is looked up and the sign-in
    // check gets that value in place of a folder.
    const folder = workspace && (await folderWithSettings(workspace, dataFolder));
    await assertAgentSignedInForRun(boardFolderPath, agent, folder);
  };

  return {
    "run:check": (_request, payload) =>
      assertRunCanBegin({
        boardFolderPath: field(payload, "boardFolderPath"),
        agentId: field(payload, "agentId"),
        taskId: textOrAbsent(membersOf(payload).taskId),
      }),
    async "run:start"(_request, payload) {
      // One input object serves both the checks and the start, so what was admitted is exactly
      // what is started.
      const input = publicRunInput(payload);
      await admitRun(input);
      return await startRun(input);
    },
    async "run:retry"(_request, id) {
      const runId = String(id);
      // The page sends just an id. Board, agent and workspace come from the input retained for
      // that run, so a retry can't be pointed at something else.
      const input = retainedStartInput(runId);
      if (!input) throw new Error(NOT_RETRYABLE);
      // The retry passes the same checks as a first start, so a condition that has changed since
      // then can still refuse it.
      await admitRun(input);
      return await retryRun(runId);
    },
    "run:stop": (_request, runId) => stopRun(String(runId)),
    "run:list"(_request, boardFolderPath) {
      // An absent board is allowed and passed on as undefined. Null, numbers and objects are
      // refused.
      if (boardFolderPath !== undefined && typeof boardFolderPath !== "string") {
        throw new Error("Invalid run-history board path.");
      }
      return listRunsForBoard(boardFolderPath);
    },
    "run:describeCommand": (_request, payload) =>
      describeRunCommand(field(payload, "boardFolderPath"), field(payload, "agentId")),
    "run:approveCommand": (_request, payload) =>
      approveRunCommand(
        field(payload, "boardFolderPath"),
        field(payload, "agentId"),
        field(payload, "fingerprint"),
      ),
    "run:repositorySettings": (_request, payload) => repositorySettings(settingsRequestOf(payload)),
    "run:judgeRepositorySettings": (_request, payload) =>
      judgeRepositorySettings({
        ...settingsRequestOf(payload),
        fingerprint: field(payload, "fingerprint"),
        isTrusted: membersOf(payload).isTrusted === true,
      }),

    /**
     * An agent that isn't supervised can't be stopped later, so holds and the start brake are
     * checked here.
     */
    async "board:launchAgent"(_request, payload) {
      const { boardFolderPath, agentId } = payload;
      // The schema of this channel declares the board folder and the agent but not taskId, so
      // taskId arrives unchecked. Reading it through a map gives it the type unknown, and
      // textOrEmpty turns it into a string for the checks below.
      const taskId = textOrEmpty(new Map<string, unknown>(Object.entries(payload)).get("taskId"));
      const start = { kind: "local-dispatch", agent: agentId, projectId: null } as const;
      await enforceNeverOrThrow(start, dataFolder);
      await assertLaneAdmitsSpawn({ boardFolderPath, taskId, agentId, verb: "agent wake" });
      await assertSpawnWithinBudget(boardFolderPath, agentId, taskId);
      return await launchConfiguredAgent(payload, dataFolder);
    },

    "budget:getCeiling": () => currentStartBrake(),
    "budget:setCeiling": (_request, value) =>
      setBudgetCeiling(budgetCeilingFile(dataFolder), value),
    async "budget:readUsage"(_request, folder) {
      // Unlike run:list, this request needs a board, so undefined and a blank string are refused
      // as well.
      if (typeof folder !== "string" || folder.trim() === "") {
        throw new Error("Choose a board first.");
      }
      // This has to precede the measurement, which works on the folder named in the request.
      assertBoardPathSafe(folder);
      // The ceiling is read once the measurement has finished, and it wins over a member of the
      // same name in the result.
      return { ...(await measureBoardBurn(folder)), ceiling: budgetCeilingFromEnv() };
    },

    "resource:describe": () => describeGovernor(),
    "resource:survey": () => surveyLeftovers(),
    "resource:startupSurvey": () => settledStartupSurvey(),
    "resource:reclaim"(_request, payload) {
      const { boardFolderPath, repoPaths = [] } = payload;
      // The schema doesn't declare this member either, so it stays unknown until approvalsOf has
      // checked its entries.
      const approvals = new Map<string, unknown>(Object.entries(payload)).get(
        "approvedForeignKills",
      );
      // Relative repository paths are left out without an error: on a POSIX system, ["/a", "b"]
      // becomes ["/a"].
      return reclaimLeftovers({
        boardFolderPath,
        approvedForeignKills: approvalsOf(approvals),
        repoPaths: repoPaths.filter((repoPath) => path.isAbsolute(repoPath)),
      });
    },
  } satisfies RequestHandlers;
}

/** Invalid entries are dropped and never repaired, because each approval can end a process. */
function approvalsOf(value: unknown): ForeignKillApproval[] {
  // Anything but an array counts as no approval at all.
  if (!Array.isArray(value)) return [];
  return value.filter(isJsonObject).flatMap(({ pid, startedAt }) => {
    // A pid must be a positive integer of type number. Of the pids 12, "12", 0 and 1.5, just 12 is
    // kept.
    if (typeof pid !== "number" || !Number.isInteger(pid) || pid <= 0) return [];
    // A missing or non-text start time doesn't drop the approval. It is passed on as null, so the
    // receiver can tell that the time is unknown.
    return [{ pid, startedAt: typeof startedAt === "string" ? startedAt : null }];
  });
}

function settingsRequestOf(payload: unknown): RepositorySettingsRequest {
  const { copy, repository } = membersOf(payload);
  // An unusable folder becomes undefined and the request goes on, whereas a missing board or agent
  // makes field throw.
  const folder = (value: unknown) =>
    typeof value === "string" && path.isAbsolute(value) ? value : undefined;
  return {
    boardFolderPath: field(payload, "boardFolderPath"),
    agentId: field(payload, "agentId"),
    copy: folder(copy),
    repository: folder(repository),
  };
}

/**
 * Reads a required text member. A payload that isn't an object is treated like one without the
 * member, so both give the same error.
 */
function field(payload: unknown, key: string): string {
  const value = isJsonObject(payload) ? payload[key] : undefined;
  // Trimming serves the test for blanks alone. The value is returned with its outer spaces: " a "
  // stays " a ".
  if (typeof value !== "string" || value.trim() === "") throw new Error(`Missing ${key}`);
  return value;
}
