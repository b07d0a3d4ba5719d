import { safeAgentSlug } from "../../../common/board/lanes.js";
import { SIGNAL_MARKER } from "../../../common/board/packet/signalBlock.js";
import { followsDispatch, isLiveStatus } from "../../../common/runs/runs.js";
import { dispatchBefore, latestLaneReturn } from "../../lanes/laneRecords.js";
import type { ReturnedLane } from "../../lanes/useLaneDiff.js";
import { sanitizeLog } from "../../lib/redaction.js";
import { cleanRunTail } from "../../runs/runTail.js";
import { useRuns } from "../../runs/useRuns.js";
import { useReturnReport } from "./useReturnReport.js";

/**
 * What the run behind a lane's newest return printed before it. If its agent wrote no report, its
 * findings are there. Empty if that isn't known.
 */
export function usePrintedWords(lane: ReturnedLane): string {
  const { ops, taskId, agentId } = lane;
  const returned = ops && agentId ? latestLaneReturn(ops, taskId, agentId) : undefined;
  const dispatch = ops && returned && dispatchBefore(ops, returned);
  const run = useRuns(({ boardRuns }) =>
    boardRuns.find(
      (each) =>
        each.taskId === taskId &&
        safeAgentSlug(each.agent) === safeAgentSlug(agentId ?? "") &&
        !isLiveStatus(each.status) &&
        dispatch &&
        followsDispatch(each, dispatch),
    ),
  );
  const log = useReturnReport({ lane, reportPath: run?.logPath ?? null, sourceRoot: null });
  if (!run || log.status === "none") return "";
  // Of a long log, only the beginning is read.
  const whole = log.isCut ? null : log.body;
  return wordsBeforeReturn(whole === null ? cleanRunTail(run.tail) : sanitizeLog(whole));
}

/** What Ostrand itself writes into a log. */
const OWN_BEGINNING = /^(?:# .*\n)+/;
const OWN_END = /\n\[exit \d+\]\s*$/;
const RETURN_OPENING = new RegExp(`(?:^|\\n)(?:#+ ${SIGNAL_MARKER}\\s+)?[ \\t]*\`{3,}\\w*\\s*$`);

/** The review quotes the return already. */
export function wordsBeforeReturn(log: string): string {
  const printed = log.replace(OWN_BEGINNING, "").replace(OWN_END, "");
  const lastAt = printed.lastIndexOf(`${SIGNAL_MARKER}:`);
  if (lastAt === -1) return printed.trim();
  // Codex prints its last message twice.
  const [returned = ""] = printed.slice(lastAt).split("```");
  return printed.slice(0, printed.indexOf(returned)).replace(RETURN_OPENING, "").trim();
}
