import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { StartRefusal } from "../../dispatch/startRefusal.js";

/** Why some agents of a project couldn't start at its last launch, with what can be done about it. */
interface LaunchRefusal {
  /** All that were refused for this reason. */
  agents: readonly string[];
  refusal: StartRefusal;
}

const NONE: readonly LaunchRefusal[] = [];
const refusals = createStore<Readonly<Record<string, readonly LaunchRefusal[]>>>()(() => ({}));

export function keepLaunchRefusals(
  projectId: string,
  refused: ReadonlyMap<string, StartRefusal>,
): void {
  const kept: { agents: string[]; refusal: StartRefusal }[] = [];
  for (const [agent, refusal] of refused) {
    const same = kept.find((each) => each.refusal.message === refusal.message);
    if (same) same.agents.push(agent);
    else kept.push({ agents: [agent], refusal });
  }
  refusals.setState({ [projectId]: kept });
}

export function changeLaunchRefusal(
  projectId: string,
  known: LaunchRefusal,
  refusal: StartRefusal | null,
): void {
  const changed = refusals
    .getState()
    [projectId]?.flatMap((each) => (each !== known ? each : refusal ? { ...each, refusal } : []));
  refusals.setState({ [projectId]: changed ?? [] });
}

export function useLaunchRefusals(projectId: string): readonly LaunchRefusal[] {
  return useStore(refusals, (all) => all[projectId] ?? NONE);
}
