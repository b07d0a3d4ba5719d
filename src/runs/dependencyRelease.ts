import { isJsonObject, objectsIn } from "../../common/json.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { getTavrinBridge } from "../lib/bridge.js";

/** Whether a task may start although it depends on others: each of them needs a signed acceptance. */
export interface DependencyRelease {
  taskId: string;
  released: boolean;
  blockers: readonly { taskId: string; reason: string }[];
}

export function dependencyWaitingText({ released, blockers }: DependencyRelease): string {
  if (released) return "";
  return `Waiting for a signed acceptance: ${blockers.map(({ reason }) => reason).join("; ")}.`;
}

/** Empty when nothing could be told: then no task is released. */
export async function loadDependencyReleases(
  boardFolderPath: string,
  packets: readonly Pick<PacketRecord, "id" | "dependsOn">[],
): Promise<DependencyRelease[]> {
  const tasks = packets.map(({ id: taskId, dependsOn }) => ({ taskId, dependsOn }));
  const answer = await getTavrinBridge()?.readDependencyRelease({ boardFolderPath, tasks });
  if (!isJsonObject(answer) || answer.ok !== true) return [];
  return objectsIn(answer.releases).map(({ taskId, released, blockers }) => ({
    taskId: String(taskId),
    released: released === true,
    blockers: objectsIn(blockers).map((blocker) => ({
      taskId: String(blocker.taskId),
      reason: String(blocker.reason),
    })),
  }));
}
