/*
 * Checks how requests for the two workspace clients are validated and what comes back when they
 * are sent. The two tables call the route builders directly, without an account or a network: a
 * request becomes either a route or a text that refuses it. The last test sends requests to a
 * local test service and follows one account through a good answer, an unusable one, a sign-out
 * and a missing service address. Its steps share that account and must stay in this order.
 */
import { expect, it, test } from "vitest";
import { createAccount } from "../../account/account.js";
import { handleLogout } from "../../account/signOut.js";
import { openHostedAccount } from "../testing/hostedService.js";
import { arbitratorRequestRoute, requestArbitrator } from "./arbitratorClient.js";
import { requestTeam, teamRequestRoute } from "./teamClient.js";

const id = "7d2f9a10-0000-4000-8000-00000000000A";
const hash = "a".repeat(64);
/**
 * The redeem rows use this code whole, with blanks around it, and without its first letter, which
 * breaks the prefix and must be refused.
 */
const code = `inv_${"x".repeat(20)}`;

// The second column holds either the method and path or the refusal text. Values just past a limit
// matter here: 120 letters and a blank make a name of 121 characters, and "24" is refused because
// it is a string.
it.each([
  [{ action: "memberships", workspaceTenant: "?" }, "GET /v1/arbitrator/memberships"],
  [{ action: "redeem", token: ` ${code} ` }, "POST /v1/arbitrator/invitations/redeem"],
  [{ action: "redeem", token: code.slice(1) }, "Paste the whole invitation code."],
  [{ action: "list", offset: 20 }, "GET /v1/arbitrator/workspaces?offset=20"],
  [{ action: "members", workspaceId: ".." }, "Choose a workspace."],
  [{ action: "members", workspaceId: "a/b" }, "Choose a workspace."],
  [
    { action: "create", workspaceId: "w", name: `${"n".repeat(120)} ` },
    "Use a workspace name between 1 and 120 characters.",
  ],
  [
    { action: "invite", workspaceId: "w", role: "contributor", ttlHours: "24" },
    "An invitation lasts between 1 hour and 7 days.",
  ],
  [{ action: "activity", workspaceId: "w", before: 0 }, "Invalid activity page."],
  [
    { action: "head", workspaceId: "w", workspaceTenant: id },
    "Conversation is not available yet for a workspace owned by another account.",
  ],
  [
    { action: "message", workspaceId: "w", text: "Hi", messageId: id },
    "Refresh the workspace before sending.",
  ],
  [{ action: "drop", workspaceId: "w" }, "Unknown workspace action."],
])("%j is one request or one refusal", (request, expected) => {
  // A string is a refusal and an object is a route, so both kinds of outcome fit into one
  // comparison.
  const route = teamRequestRoute(request);
  expect(typeof route === "string" ? route : `${route.method} ${route.path}`).toBe(expected);
});

it.each([
  [{ action: "nominations", status: "accepted" }, "Unknown nomination status."],
  [
    { action: "interaction", taskId: "t".repeat(256), contractKey: "k" },
    "The task id is missing or too long.",
  ],
  [
    {
      action: "artifact",
      artifactKey: "k",
      version: "1",
      contentCommitment: hash.toUpperCase(),
      interactionRef: id,
    },
    "The content commitment must be a 64-character hash.",
  ],
  [
    { action: "review", nominationId: id, decision: "accept", reason: "  " },
    { decision: "accept" },
  ],
  [
    {
      action: "crown",
      contractKey: "k",
      applicabilityHash: hash,
      candidateArtifactKey: "a",
      candidateVersion: "1",
      validUntil: "soon",
    },
    "The expiry must be a date and time.",
  ],
])("reviewing: %j", (request, expected) => {
  // The workspace id is added here so that a row holds just the fields that its own case is about.
  const route = arbitratorRequestRoute({ ...request, workspaceId: "w" });
  expect(typeof route === "string" ? route : route.body).toEqual(expected);
});

test("another session gets no data, and a failure is never reported as success", async () => {
  const { account, hosted, service } = await openHostedAccount();
  const list = "/v1/arbitrator/workspaces";
  hosted.answers.set(list, { workspaces: [] });
  const answer = await requestTeam(account, { action: "list" });
  expect(answer).toMatchObject({ ok: true, data: { workspaces: [] } });
  // A bare list isn't the object that a caller expects, so it must come back as status 0 and not
  // as data.
  hosted.answers.set(list, []);
  expect(await requestTeam(account, { action: "list" })).toMatchObject({ ok: false, status: 0 });
  const proof = { action: "proof", workspaceId: "w", crownId: id };
  expect(await requestArbitrator(account, proof)).toMatchObject({ status: 503 });
  const refused = await requestArbitrator(account, proof, true);
  expect(refused).toMatchObject({ message: "That item was not found in this workspace." });

  const { sessionGeneration } = answer.ok ? answer : { sessionGeneration: -1 };
  await handleLogout(account);
  // Counted after the sign-out, so that requests which the sign-out itself sends don't disturb the
  // comparison below. An equal count proves that the refused call sent nothing.
  const sent = service.requests.length;
  expect(
    await requestTeam(account, { action: "list", expectedSessionGeneration: sessionGeneration }),
  ).toMatchObject({ status: 401 });
  expect(service.requests).toHaveLength(sent);

  const unset = createAccount({ ...account, apiBase: "https://api.ostrand.invalid" });
  expect(await requestTeam(unset, { action: "list" })).toMatchObject({
    status: 0,
    message: "This build of Ostrand has no hosted service. Nothing was sent.",
  });
});
