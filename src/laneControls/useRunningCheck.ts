/*
 * Answers two questions about the checks on an agent's work: whether the operator's own run of
 * them is under way, read from the lane acts kept for the task, and which check is running in a
 * copy, asked of the bridge again and again. The two hooks share no state, and each finds its copy
 * in its own way.
 */
import { useEffect, useState } from "react";
import type { RunningCheck } from "../../common/verify/verification.js";
import { normalizePathKey } from "../lanes/laneRecords.js";
import type { ReturnedLane } from "../lanes/useLaneDiff.js";
import { trustedDispatchPin } from "../lanes/verifyState.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { durationText } from "../lib/times.js";
import { phaseOn, useLaneActsOfTask } from "./acts/laneActs.js";

const LOOK_MS = 1000;

/** Whether the operator's checks of this agent's work are running. */
export function useAreChecksRunning({
  ops,
  boardFolderPath,
  taskId,
  agentId,
}: ReturnedLane): boolean {
  const acts = useLaneActsOfTask(boardFolderPath ?? "", taskId);
  const pin = agentId === null ? null : trustedDispatchPin(ops, taskId, agentId);
  // Without an agent or a valid pin there is no copy to ask for, so phaseOn gets undefined.
  const copy = pin?.ok ? normalizePathKey(pin.workspacePath) : undefined;
  return phaseOn(acts, "checks", copy)?.kind === "running";
}

/** Names the check that runs in a copy, and how long it has run. Null while nothing is known. */
export function useRunningCheck(workspacePath: string | null): string | null {
  const [words, setWords] = useState<string | null>(null);
  useEffect(() => {
    const bridge = getTavrinBridge();
    if (!bridge || workspacePath === null) return;
    // Cleanup sets this to false, so a look that is still waiting can't write its answer about the
    // old copy over the words for the new one.
    let isOpen = true;
    const look = async () => {
      const check = await bridge.runningCheck(workspacePath).catch(() => null);
      if (isOpen) setWords(check && runningCheckText(check, Date.now()));
    };
    // The interval fires only after a full LOOK_MS, so this look fills the first second.
    void look();
    const timer = setInterval(() => void look(), LOOK_MS);
    return () => {
      isOpen = false;
      clearInterval(timer);
      setWords(null);
    };
  }, [workspacePath]);
  return words;
}

/** "test (2 of 3) has run for 1m 30s." */
function runningCheckText({ name, number, count, startedAt }: RunningCheck, now: number): string {
  // A single check needs no place: with a count of 1 the text reads "test has run for …".
  const place = count > 1 ? ` (${number} of ${count})` : "";
  return `${name}${place} has run for ${durationText(now - Date.parse(startedAt))}.`;
}
