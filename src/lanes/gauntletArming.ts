/** Whether a task must pass an adversarial review, and which agent is the adversary. */
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { Tone } from "../components/ui/tone.js";

export type GauntletArmingView = { taskId: string } & (
  | { kind: "unverifiable" | "not_armed" }
  | { kind: "round_open"; laneId: string; adversary: string; round: number }
  | { kind: "offered"; laneId: string; agent: string; adversary: string; armedDispatchId: string }
);

export function gauntletArming(ops: OpsSnapshot | null, taskId: string): GauntletArmingView {
  if (ops?.gauntletArmingIntegrity !== "verified" || ops.gauntletIntegrity !== "verified") {
    return { taskId, kind: "unverifiable" };
  }
  const armed = ops.gauntletArmedLanes.find((lane) => lane.taskId === taskId);
  if (!armed) return { taskId, kind: "not_armed" };
  const { laneId, agent, adversary, armedDispatchId } = armed;
  const open = ops.gauntletLanes.find((lane) => lane.laneId === laneId)?.openRound;
  return open
    ? { taskId, kind: "round_open", laneId, adversary, round: open.round }
    : { taskId, kind: "offered", laneId, agent, adversary, armedDispatchId };
}

export function gauntletArmingText(view: GauntletArmingView): { text: string; tone: Tone } {
  switch (view.kind) {
    case "offered":
      return { text: `Armed for adversarial review by ${view.adversary}.`, tone: "amber" };
    case "round_open":
      return {
        text: `Round ${view.round} is open with ${view.adversary} — record the verdict before standing down.`,
        tone: "amber",
      };
    case "unverifiable":
      return {
        text: 'Arming projection unverifiable — whether this lane is armed is UNKNOWN, not "no".',
        tone: "faint",
      };
    case "not_armed":
      return { text: "No adversarial review armed on this lane.", tone: "operator" };
  }
}
