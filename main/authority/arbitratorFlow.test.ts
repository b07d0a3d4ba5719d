/*
 * Drives the nomination of one task against a played hosted service, in a single test whose steps
 * share one board and one account. It starts with the cases that stop early, a switched-off flow
 * and a task without a signature, then verifies and signs the work and changes one answer of the
 * service at a time. The steps therefore can't be reordered: each one relies on what the earlier
 * ones left behind.
 */
import { expect, test } from "vitest";
import { handleLogout } from "../account/signOut.js";
import { accountRefreshDependencies } from "../account/tokenRefresh.js";
import { makeReturnedWork, TASK } from "../board/acceptance/testing/returnedWork.js";
import { verifyReturnedPacket } from "../board/acceptance/verifyReturned.js";
import { openHostedAccount } from "../hosted/testing/hostedService.js";
import { signOperatorAcceptance } from "./acceptanceSigning.js";
import { nominateAcceptedTask } from "./arbitratorFlow.js";
import { playAcceptanceSigner } from "./testing/acceptanceSigner.js";

const WORKSPACE = "/v1/arbitrator/workspaces/w-1";
const interactionId = "7d2f9a10-0000-4000-8000-000000000001";

test("only signed acceptances are submitted to the reviewers, also again after a lost answer", async () => {
  const { account, service, hosted } = await openHostedAccount();
  const { anchors } = await playAcceptanceSigner(service);
  const { request } = await makeReturnedWork();
  const { boardFolderPath } = request;
  const nominate = (isEnabled = true) =>
    nominateAcceptedTask(
      account,
      { boardFolderPath, taskId: TASK, workspaceId: "w-1" },
      { isEnabled, anchors },
    );
  expect(await nominate(false)).toEqual({ status: "disabled" });
  expect(await nominate()).toEqual({
    status: "not_nominated",
    step: "acceptance",
    reason: `Only a checked acceptance signed by Ostrand's signing service can be nominated: ${TASK} has no signed acceptance yet.`,
  });

  // From here on the same board gets an acceptance signed for `anchors`, so the same call passes
  // the step that stopped it above.
  await verifyReturnedPacket(request);
  const { apiBase, fetch } = account;
  const signer = { ...accountRefreshDependencies(account), apiBase, fetch, enabled: true, anchors };
  await signOperatorAcceptance({ boardFolderPath, taskId: TASK }, signer);
  // An answer without `interaction_id` counts as unconfirmed, although the request itself
  // succeeded.
  hosted.answers.set(`${WORKSPACE}/interactions`, {});
  expect(await nominate()).toMatchObject({
    step: "interaction",
    reason: "The server did not confirm the interaction.",
  });
  hosted.answers.set(`${WORKSPACE}/interactions`, { interaction_id: interactionId });
  hosted.answers.set(`${WORKSPACE}/nominations`, { nomination_id: "n-1", status: "NOMINATED" });
  // Plays a version that an earlier attempt already stored. The flow has to go on to the
  // nomination.
  service.before.set(`${WORKSPACE}/artifacts`, async () => ({ status: 409 }));
  expect(await nominate()).toEqual({
    status: "nominated",
    nominationId: "n-1",
    nominationStatus: "NOMINATED",
    taskId: TASK,
  });
  expect(service.requests.at(-1)?.body).toMatchObject({
    contract_key: "ostrand.task.v1",
    idempotency_key: "r-1",
    candidate_artifact_key: expect.stringMatching(/^TASK-\d+@genesis:[0-9a-f]{64}$/),
  });

  // Signs out during the first request, after the flow has noted the session generation, so the
  // change has to be noticed midway.
  service.before.set(`${WORKSPACE}/interactions`, async () => {
    await handleLogout(account);
    return undefined;
  });
  expect(await nominate()).toMatchObject({
    step: "interaction",
    reason: "Sign in again. The account session is unavailable or changed.",
  });
});
