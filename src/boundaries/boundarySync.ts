import { getTavrinBridge } from "../lib/bridge.js";
import {
  BOUNDARY_RULES_CHANGED_EVENT,
  BOUNDARY_RULES_STORAGE_KEY,
  readBoundaryRules,
} from "./boundaryStore.js";

let boundarySyncStarted = false;

/** Keeps the main process's copy of the rules: it refuses what a `never` forbids on its own. */
export function startBoundaryRuleSync(): void {
  if (boundarySyncStarted || !getTavrinBridge()) return;
  boundarySyncStarted = true;
  void pushBoundaryRules();
  window.addEventListener(BOUNDARY_RULES_CHANGED_EVENT, () => void pushBoundaryRules());
  // Another window changed them, or cleared the whole storage.
  window.addEventListener("storage", ({ key }) => {
    if (key === null || key === BOUNDARY_RULES_STORAGE_KEY) void pushBoundaryRules();
  });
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
