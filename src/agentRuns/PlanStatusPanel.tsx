/*
 * Reads the plan of one board folder over the bridge and lists its main facts. The outer component
 * decides whether to read at all, so the hook in the inner one runs only with a folder and with
 * plans switched on.
 */
import { ORCHESTRATION_PLANS_ENABLED } from "../../common/featureSwitches.js";
import { Facts } from "../components/ui/Facts.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";

/** The state of the board's plan. Shows nothing if this version doesn't support plans. */
export function PlanStatusPanel({ folder }: { folder: string | null }) {
  return ORCHESTRATION_PLANS_ENABLED && folder ? <PlanStatus folder={folder} /> : null;
}

function PlanStatus({ folder }: { folder: string }) {
  const plan = useKeyedBridgeRead(folder, async (boardFolderPath) =>
    getTavrinBridge()?.orchestrationStatus({ boardFolderPath }),
  );
  if (plan.error !== null) return <p role="status">The plan could not be read.</p>;
  // Covers a read without a value yet, a missing bridge and an answer that isn't "ok"; only a
  // failed read gets a text.
  if (plan.value?.status !== "ok") return null;
  const { planId, status, steps, startable, chainVerified } = plan.value;
  return (
    <section>
      <h2>Plan</h2>
      <Facts
        facts={[
          ["Plan", planId],
          ["Status", status],
          ["Steps", steps.length],
          ["Can start now", startable.join(", ") || "None"],
          ["Record", chainVerified ? "Verified" : "Not verified"],
        ]}
      />
    </section>
  );
}
