/*
 * Records one launch event for each mounted user of the hook, as soon as the board gate has left
 * "restoring". Board values, theme and age of the installation are taken at that moment, and the
 * facts from the bridge are added when they arrive.
 */
import { useEffect, useRef } from "react";
import { PRODUCT_VERSION } from "../../common/productVersion.js";
import { boardGateState, useBoardGate } from "../board/firstScreen.js";
import { useBoard } from "../board/useBoard.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { readThemeChoice } from "../lib/theme.js";
import { analyticsEvents } from "./analyticsEvents.js";
import { ensureInstalledAt } from "./installation.js";
import { recordUsageEvent } from "./usageStore.js";

const DAY_MS = 86_400_000;

/** Counts the start of the application, once it is known whether a board is open. */
export function useAppLaunchedEvent(): void {
  const isSettled = boardGateState(useBoardGate()) !== "restoring";
  const boardConnected = useBoard(({ folderPath }) => folderPath !== null);
  const agentsConnected = useBoard(({ opsSnapshot }) => opsSnapshot?.agents.length ?? 0);
  const isCounted = useRef(false);

  useEffect(() => {
    if (isCounted.current || !isSettled) return;
    // Set before anything asynchronous starts, so a later change of the board, which runs the
    // effect again, can't count a second start.
    isCounted.current = true;
    const now = Date.now();
    const launch = {
      version: PRODUCT_VERSION,
      theme: readThemeChoice(),
      daysSinceInstall: Math.max(0, now - ensureInstalledAt(now)) / DAY_MS,
      boardConnected,
      agentsConnected,
    };
    // The event carries the time of the effect, not of the answer.
    void launchFacts().then((facts) =>
      recordUsageEvent(analyticsEvents.appLaunched({ ...launch, ...facts }), now),
    );
  }, [isSettled, boardConnected, agentsConnected]);
}

async function launchFacts() {
  // Without a bridge, or when the call fails, both facts are undefined and the launch is still
  // counted.
  const facts = await getTavrinBridge()
    ?.launchFacts()
    .catch(() => undefined);
  return { osMajor: facts?.osMajor, windowRestored: facts?.windowRestored };
}
