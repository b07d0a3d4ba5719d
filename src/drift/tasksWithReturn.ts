import type { LatestLaneReturn } from "../../common/board/opsSnapshot.js";
import { beginningOf } from "../../common/lib/redaction.js";
import { newestAgentReturn } from "../board/agentReturn.js";
import type { PacketRecord } from "../board/packetRecord.js";

/** An agent's report, prepared for a check. */
interface PulledReturn {
  text: string;
  agent: string | null;
  state: string | null;
  at: string | null;
}

const RETURN_MAX_CHARS = 4000;

/** The newest return with any content, from the packet or from the record. */
function latestReturnOfPacket(
  { signals }: Pick<PacketRecord, "signals">,
  onRecord?: LatestLaneReturn,
): PulledReturn | null {
  const telling = signals.filter(({ action, verdict }) => action?.trim() || verdict?.trim());
  const signal = newestAgentReturn({ signals: telling }, onRecord)?.signal;
  if (!signal) return null;
  const { action, verdict, extras, owner, state, at } = signal;
  const lines = Object.entries({ action, verdict, tests: extras.tests })
    .filter(([, value]) => value?.trim())
    .map(([name, value]) => `${name}: ${value}`);
  if (lines.length === 0) return null;
  const text = beginningOf(lines.join("\n"), RETURN_MAX_CHARS);
  return { text, agent: extras.agent || owner || null, state: state || null, at };
}

export interface TaskWithReturn {
  packet: PacketRecord;
  returned: PulledReturn;
}

/** Tasks with a return, the newest return first. */
export function tasksWithReturn(
  packets: readonly PacketRecord[],
  laneReturns: readonly LatestLaneReturn[],
): TaskWithReturn[] {
  // The record lists the newest return first. The order is reversed so that the newest one of each
  // task wins.
  const onRecord = new Map(laneReturns.toReversed().map((entry) => [entry.taskId, entry]));
  const timeOf = ({ returned }: TaskWithReturn) => Date.parse(returned.at ?? "") || 0;
  return packets
    .flatMap((packet) => {
      const returned = latestReturnOfPacket(packet, onRecord.get(packet.id));
      return returned ? { packet, returned } : [];
    })
    .sort((a, b) => timeOf(b) - timeOf(a));
}
