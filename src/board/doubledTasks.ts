import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { addTo } from "../../common/lib/groups.js";
import { workspaceKey } from "../../common/verify/verifyPass.js";
import type { PacketRecord } from "./packetRecord.js";

/** A task whose number other files have too, like the copies that programs make when they sync. */
export interface DoubledTask {
  taskId: string;
  /** The name of the file that counts. */
  filename: string;
  others: readonly string[];
}

/** Each task once, from the file that its agents were given, if they were. */
export function withoutDoubles(
  packets: readonly PacketRecord[],
  ops: OpsSnapshot | null,
): { packets: readonly PacketRecord[]; doubled: readonly DoubledTask[] } {
  const byId = new Map<string, PacketRecord[]>();
  for (const packet of packets) addTo(byId, packet.id, packet);
  if (byId.size === packets.length) return { packets, doubled: [] };
  const given = new Set(ops?.laneAssignments.map(({ packetPath }) => workspaceKey(packetPath)));
  const isGiven = ({ filePath }: PacketRecord) => given.has(workspaceKey(filePath));
  const doubled: DoubledTask[] = [];
  const counting = [...byId].map(([taskId, files]) => {
    // A copy's name has something added.
    const [first, ...others] = files.toSorted(
      (a, b) => Number(isGiven(b)) - Number(isGiven(a)) || a.filename.length - b.filename.length,
    );
    if (first && others.length > 0) {
      doubled.push({
        ...{ taskId, filename: first.filename },
        others: others.map(({ filename }) => filename),
      });
    }
    return first;
  });
  return { packets: counting.filter((packet) => packet !== undefined), doubled };
}

export function doubledText({ taskId, filename, others }: DoubledTask): string {
  const names = new Intl.ListFormat("en").format(others);
  const [have, them] = others.length === 1 ? ["has", "it"] : ["have", "them"];
  return `${names} ${have} the number of ${taskId}, which is shown from ${filename}. Look at ${them}, and then delete ${them} or change the number.`;
}
