/*
 * Asks over the bridge which tasks are released by their dependencies, and words why one still
 * waits.
 */
import type { DependencyRelease } from "../../common/authority/signedAcceptance.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { getTavrinBridge } from "../lib/bridge.js";

/**
 * Blockers with the reasons "a" and "b" give "Waiting for a signed acceptance: a; b."
 */
export function dependencyWaitingText({ released, blockers }: DependencyRelease): string {
  if (released) return "";
  return `Waiting for a signed acceptance: ${blockers.map(({ reason }) => reason).join("; ")}.`;
}

/** Empty if the answer is missing or refused. Then no task is released. */
export async function loadDependencyReleases(
  boardFolderPath: string,
  packets: readonly Pick<PacketRecord, "id" | "dependsOn">[],
): Promise<DependencyRelease[]> {
  const tasks = packets.map(({ id: taskId, dependsOn }) => ({ taskId, dependsOn }));
  // Only a missing bridge or a refusal leads to the empty list; a rejected call reaches the caller
  // as a rejection.
  const answer = await getTavrinBridge()?.readDependencyRelease({ boardFolderPath, tasks });
  return answer?.ok ? answer.releases : [];
}
