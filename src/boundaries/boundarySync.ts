import { getTavrinBridge } from "../lib/bridge.js";
import { onBoundaryRulesChange, readBoundaryRules } from "./boundaryStore.js";

let boundarySyncStarted = false;

/** Sends the rules to the main process, which also refuses what a `never` rule forbids. */
export function startBoundaryRuleSync(): void {
  if (boundarySyncStarted || !getTavrinBridge()) return;
  boundarySyncStarted = true;
  void pushBoundaryRules();
  onBoundaryRulesChange(() => void pushBoundaryRules());
}

/** Rules that can't be read aren't sent, so the main process keeps its previous ones. */
async function pushBoundaryRules(): Promise<void> {
  const stored = readBoundaryRules();
  if (stored.state === "unreadable") return;
  const rules = stored.state === "valid" ? stored.rules : [];
  // An error is ignored, because the next change sends the whole list again.
  await getTavrinBridge()
    ?.syncBoundaryRules(rules)
    .catch(() => {});
}
