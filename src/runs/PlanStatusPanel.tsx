/*
 * Reads the plan of one board folder through the bridge and shows its main facts. The outer
 * component decides whether to read at all, and the inner one holds the hook, so no request is
 * made while plans are switched off or no folder is open.
 */
import { ORCHESTRATION_PLANS_ENABLED } from "../../common/featureSwitches.js";
import { isJsonObject, objectsIn, textsIn } from "../../common/json.js";
import { Facts } from "../components/ui/Facts.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";

/** How the board's plan stands. Nothing while this version has no plans. */
export function PlanStatusPanel({ folder }: { folder: string | null }) {
  return ORCHESTRATION_PLANS_ENABLED && folder ? <PlanStatus folder={folder} /> : null;
}

function PlanStatus({ folder }: { folder: string }) {
  const plan = useKeyedBridgeRead(folder, async (boardFolderPath) =>
    getTavrinBridge()?.orchestrationStatus({ boardFolderPath }),
  );
  if (plan.error !== null) return <p role="status">The plan could not be read.</p>;
  // The answer is untyped, so it is checked before use. No bridge, a read that hasn't finished and
  // a board without a plan all end here and show nothing.
  if (!isJsonObject(plan.value) || !plan.value.planId) return null;
  const { planId, status, steps, startable, chainVerified } = plan.value;
  return (
    <section>
      <h2>Plan</h2>
      <Facts
        facts={[
          ["Plan", String(planId)],
          ["Status", String(status)],
          ["Steps", objectsIn(steps).length],
          ["Can start now", textsIn(startable).join(", ") || "None"],
          ["Record", chainVerified === true ? "Verified" : "Not verified"],
        ]}
      />
    </section>
  );
}
