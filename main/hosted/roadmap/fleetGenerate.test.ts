import { expect, it, test } from "vitest";
import {
  handleFleetGenerate,
  handleFleetGenerateApproval,
} from "../../../common/hosted/fleetGenerate.js";
import { handleLogout } from "../../account/signOut.js";
import { withAuthRefreshRetry } from "../../account/tokenRefresh.js";
import { openHostedAccount } from "../testing/hostedService.js";
import { playRoadmaps } from "../testing/roadmapService.js";
import { generateDependencies } from "./generateDependencies.js";

const KEY = "the-operators-own-key";
const IDEA = "A shop for tea";
const PATH = "/v1/tavrin/generate";

async function openPlanning() {
  const test = await openHostedAccount();
  const { account, service } = test;
  const dependencies = () =>
    generateDependencies(account, {
      outsideBase: service.origin,
      getProviderKeys: async () => ({ anthropic: KEY }),
    });
  return {
    ...test,
    gate: playRoadmaps(test.hosted),
    generate(input: unknown) {
      const own = dependencies();
      return withAuthRefreshRetry(account, () => handleFleetGenerate(input, own));
    },
    approve(input: unknown) {
      const own = dependencies();
      return withAuthRefreshRetry(account, () => handleFleetGenerateApproval(input, own));
    },
  };
}

test("a route that waits for the operator runs once he approved it, and costs one call", async () => {
  const { service, hosted, gate, generate, approve } = await openPlanning();
  gate.needsApproval = true;
  const asked = await generate({ idea: IDEA });
  expect(asked).toMatchObject({
    error: "approval_required",
    approvalRequestId: "ask-1",
    message: "Ombrin recommends anthropic/model-1. Review the route and record why you approve it.",
  });
  expect(JSON.stringify(asked)).not.toMatch(/grant-|not for the page|qualityBand/);

  const approval = { idea: IDEA, approvalRequestId: "ask-1", reason: "Fits well." };
  // The sign-in expires between the approval and the run.
  service.before.set(PATH, async () => {
    service.before.delete(PATH);
    service.expireAccessTokens();
    return { status: 401 };
  });
  expect(await approve(approval)).toMatchObject({ ok: true, response: { ideaSummary: "A shop" } });
  expect(hosted.paid).toEqual(["platform"]);
  expect(await approve({ ...approval, reason: " seven77 " })).toMatchObject({
    message: "reason must contain at least 8 characters",
  });
});

test("with an own key the service never sees idea, key or roadmap, and gives a receipt", async () => {
  const { service, hosted, gate, generate } = await openPlanning();
  service.before.set("/anthropic/v1/messages", async () => {
    service.expireAccessTokens();
    return undefined;
  });
  const context = "The shop opens with password=hunter2.";
  const answer = await generate({ idea: IDEA, context, apiMode: "byo" });
  expect(answer).toMatchObject({
    ok: true,
    response: {
      id: expect.stringMatching(/^rm_[0-9a-f]{32}$/),
      risks: [{ severity: "P1" }],
      milestones: [{ owner: "corvane", state: "active" }],
      mvp: { firstSlice: { owner: "codex" } },
      suggestedAgents: ["claude"],
      routingReceipt: { id: "receipt" },
    },
  });
  expect(hosted.paid).toEqual(["provider"]);
  expect(gate.outcomes).toMatchObject([
    { status: "completed", inputTokens: 100, outputHash: expect.stringMatching(/^[0-9a-f]{64}$/) },
  ]);
  const sent = service.requests.filter(({ path }) => path.startsWith(PATH));
  expect(JSON.stringify(sent)).not.toMatch(new RegExp(`${KEY}|${IDEA}|Sell`));
  const all = JSON.stringify(service.requests);
  expect(all).toContain("password=[REDACTED].");
  expect(all).not.toContain("hunter2");
});

it.each([
  [{ outputTokens: 100_000 }, "cost_limit_exceeded", /above the authorized cost limit/],
  [{ payload: { contextProof: null } }, "invalid_server_evidence_claim", /server-issued evidence/],
  [{ payload: { ideaSummary: " " } }, "invalid_output", /\(roadmap.ideaSummary missing\)/],
])("a run that ends in %j is reported and shows no roadmap", async (change, status, message) => {
  const { gate, generate } = await openPlanning();
  Object.assign(gate, change);
  const answer = await generate({ idea: IDEA, apiMode: "byo" });
  expect(answer).toMatchObject({ ok: false, message: expect.stringMatching(message) });
  expect(gate.outcomes).toMatchObject([{ status }]);
});

test("texts with a key or undeclared personal data reach nobody", async () => {
  const { service, hosted, generate } = await openPlanning();
  const request = { idea: "Write to ada@example.com", apiMode: "byo" };
  expect(await generate(request)).toMatchObject({
    error: "validation",
    message:
      "The request appears to contain pii data that this task does not declare. Nothing was sent to a provider.",
  });
  const context = "-----BEGIN EC PRIVATE KEY-----";
  expect(await generate({ idea: IDEA, context, apiMode: "byo" })).toMatchObject({
    message: expect.stringContaining("(private_key)"),
  });
  expect(hosted.paid).toEqual([]);
  expect(service.requests.at(-1)?.path).toBe(`${PATH}/preflight`);
  expect(await generate({ ...request, dataClasses: ["pii", "pii"] })).toMatchObject({ ok: true });
});

test("a roadmap that arrives after signing out is dropped", async () => {
  const { account, service, generate } = await openPlanning();
  const held = service.hold(PATH);
  const running = generate({ idea: IDEA });
  await held.arrived;
  await handleLogout(account);
  held.release();
  expect(await running).toMatchObject({
    error: "network",
    message: "Network error calling governed generate: Account changed. Reload before continuing.",
  });
});
