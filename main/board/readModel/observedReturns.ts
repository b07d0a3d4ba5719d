import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { laneControlId } from "../../../common/board/lanes.js";
import type { ObservedReturn } from "../../../common/board/opsSnapshot.js";
import { isConsoleAct } from "../../../common/board/packet/operatorActs.js";
import { membersOf, textOrAbsent, textOrEmpty } from "../../../common/lib/json.js";
import { wordsOrAbsent } from "../../../common/lib/signalText.js";
import { dispatchedAgent } from "../lanes/dispatchRecord.js";

/** Enough to tell an agent's returns apart. There is one for each task of the board. */
const TELLING_CHARS = 200;

/** `records` are the validated ones. */
export function observedReturnsOf(
  records: readonly BoardEventRecord[],
): Record<string, ObservedReturn> {
  /** The copies by dispatch, and those of the newest dispatch of each lane. */
  const copies = new Map<unknown, string | undefined>();
  const returns = new Map<string, ObservedReturn>();
  for (const record of records) {
    const { type, id, taskId, agent, dispatchId } = record;
    if (typeof taskId !== "string") continue;
    if (type === "dispatch") {
      const copy = textOrAbsent(membersOf(record.pin).sandboxWorkspace);
      copies.set(id, copy).set(laneControlId(taskId, dispatchedAgent(record)), copy);
    } else if (type === "agent_signal" && record.sourceKind === "packet" && !isConsoleAct(record)) {
      const workspace =
        copies.get(dispatchId) ?? copies.get(laneControlId(taskId, textOrEmpty(agent)));
      returns.set(taskId, {
        at: textOrAbsent(record.at),
        verdict: wordsOrAbsent(record.verdict)?.slice(0, TELLING_CHARS),
        workspace,
        scopeNote: textOrAbsent(record.scopeNote),
      });
    }
  }
  return Object.fromEntries(returns);
}
