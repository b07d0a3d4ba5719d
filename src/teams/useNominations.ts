/*
 * Reads the nominations of one workspace through the bridge and gives them to a component as a
 * keyed read.
 */
import { ARBITRATOR_FLOWS_ENABLED } from "../../common/featureSwitches.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { type KeyedRead, useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import { type NominationRow, parseNominations, type WorkspaceSummary } from "./teamAnswers.js";
import { reviewQueueErrorText } from "./teamTexts.js";

/** The work that waits for review in a workspace. */
export function useNominations(workspace: WorkspaceSummary | null): KeyedRead<NominationRow[]> {
  // With the switch off, null is passed as if no workspace were chosen. The identity includes the
  // tenant, so equal workspace ids in two tenants stay apart.
  return useKeyedBridgeRead(ARBITRATOR_FLOWS_ENABLED ? workspace : null, readNominations, {
    identity: ({ workspace_id, tenant_id }) => `${tenant_id} ${workspace_id}`,
  });
}

async function readNominations({
  workspace_id: workspaceId,
  tenant_id: workspaceTenant,
}: WorkspaceSummary): Promise<NominationRow[]> {
  // Without a bridge the whole chain, `catch` included, is skipped and the result is an empty
  // list. A rejected request gets the longer sentence, a refused one keeps its own message.
  const answer = await getTavrinBridge()
    ?.arbitratorRequest({
      action: "nominations",
      workspaceId,
      ...(workspaceTenant !== undefined && { workspaceTenant }),
    })
    .catch((error: unknown) => {
      throw new Error(reviewQueueErrorText(error));
    });
  if (answer && !answer.ok) throw new Error(answer.message);
  return answer ? parseNominations(answer.data) : [];
}
