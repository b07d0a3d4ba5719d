import { getTavrinBridge } from "../lib/bridge.js";
import { onBoundaryRulesChange, readBoundaryRules } from "./boundaryStore.js";

let boundarySyncStarted = false;

/** Keeps the main process's copy of the rules: it refuses what a `never` forbids on its own. */
export function startBoundaryRuleSync(): void {
  if (boundarySyncStarted || !getTavrinBridge()) return;
  boundarySyncStarted = true;
  void pushBoundaryRules();
  onBoundaryRulesChange(() => void pushBoundaryRules());
}

/** Rules that can't be read aren't sent: the main process keeps those that it has. */
export async function pushBoundaryRules(): Promise<void> {
  const stored = readBoundaryRules();
  if (stored.state === "unreadable") return;
  const rules = stored.state === "valid" ? stored.rules : [];
  // The next change sends the whole list again.
  await getTavrinBridge()
    ?.syncBoundaryRules(rules)
    .catch(() => {});
}
