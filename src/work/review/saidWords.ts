import { useMemo } from "react";
import { SIGNAL_MARKER } from "../../../common/board/packet/signalBlock.js";
import { isLiveStatus } from "../../../common/runs/runs.js";
import { dispatchBefore, latestLaneReturn } from "../../lanes/laneRecords.js";
import type { ReturnedLane } from "../../lanes/useLaneDiff.js";
import { sanitizeLog } from "../../lib/cleanOutput.js";
import { runWith } from "../../runs/runRecords.js";
import { useRuns } from "../../runs/useRuns.js";

/**
 * What the agent behind a lane's newest return said in that run. If it wrote no report, its findings
 * are there. Empty if that isn't known.
 */
export function useSaidWords(lane: ReturnedLane): string {
  const { ops, taskId, agentId } = lane;
  const returned = ops && agentId ? latestLaneReturn(ops, taskId, agentId) : undefined;
  const dispatch = ops && returned && dispatchBefore(ops, returned);
  const words = useRuns(({ boardRuns }) => {
    if (!agentId || !dispatch) return "";
    const ended = boardRuns.filter(({ status }) => !isLiveStatus(status));
    return runWith(dispatch, ended, { taskId, agent: agentId })?.words ?? "";
  });
  return useMemo(() => wordsBesideReturn(sanitizeLog(words)), [words]);
}

const RETURN = new RegExp(
  `^(?:#+ ${SIGNAL_MARKER}\\s+|[ \\t]*)(\`{3,})\\w*\\s+${SIGNAL_MARKER}:[^]*?(?:\\1|$(?![^]))`,
  "gm",
);

/** The review quotes the return already. */
export function wordsBesideReturn(words: string): string {
  return words.replace(RETURN, "").trim();
}

/** Ostrand's own notes on what the operator did have it. */
const ACT = /^action=/m;

/** What an agent wrote into the file of its task: what stands below the newest start that it answered. */
export function wordsInTask(packet: string): string {
  const [, ...sinceStarts] = packet.split(/^action=dispatch$/m);
  const answers = sinceStarts.map((text) =>
    text
      .slice(text.indexOf("\n```") + 4)
      .replace(RETURN, (block) => (ACT.test(block) ? "" : block)),
  );
  return wordsBesideReturn(answers.findLast((text) => text.trim() !== "") ?? "");
}
