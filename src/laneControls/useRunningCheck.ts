import { useEffect, useState } from "react";
import type { RunningCheck } from "../../common/verify/verification.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { durationText } from "../lib/times.js";

const LOOK_MS = 1000;

/** Names the check that runs in a copy, and how long it has run. Null while nothing is known. */
export function useRunningCheck(workspacePath: string | null): string | null {
  const [words, setWords] = useState<string | null>(null);
  useEffect(() => {
    const bridge = getTavrinBridge();
    if (!bridge || workspacePath === null) return;
    let isOpen = true;
    const look = async () => {
      const check = await bridge.runningCheck(workspacePath).catch(() => null);
      if (isOpen) setWords(check && runningCheckText(check, Date.now()));
    };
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
  const place = count > 1 ? ` (${number} of ${count})` : "";
  return `${name}${place} has run for ${durationText(now - Date.parse(startedAt))}.`;
}
