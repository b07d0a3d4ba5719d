import { expect, it, test } from "vitest";
import { handleLogout } from "../account/signOut.js";
import { runCorvaneDriftCompare } from "./corvaneDrift.js";
import { openHostedAccount } from "./testing/hostedService.js";

const PATH = "/v1/corvane/drift-compare";
const KEY = `sk-ant-${"a1".repeat(20)}`;
const request = {
  primaryVendor: "Claude",
  decisions: [{ summary: `Use SQLite, not ${KEY}` }],
  agentReturn: `Moved to Postgres with ${KEY}`,
};
const SENT = "Moved to Postgres with [REDACTED anthropic_api_key]";
const finding = { claim: "Moved", agent_side: "Postgres", referee_side: " SQLite " };
const checked = { checked: true, referee_vendor: "Google", referee_model: "g", contradictions: [] };

test("a checked answer of another company is a result, and no key leaves with the return", async () => {
  const { account, service, hosted } = await openHostedAccount();
  const invented = { ...finding, agent_side: "I deleted Postgres." };
  hosted.answers.set(PATH, { ...checked, contradictions: [finding, invented], seals: 3 });
  service.expireAccessTokens();
  expect(await runCorvaneDriftCompare(account, { ...request, origin: "scheduled" })).toEqual({
    ok: true,
    contradictions: [
      { ...finding, quote: SENT, referee_side: "SQLite" },
      { ...finding, agent_side: "I deleted Postgres.", referee_side: "SQLite" },
    ],
    passagesRemoved: 2,
    refereeVendor: "google",
    refereeModel: "g",
    seals: 3,
  });
  expect(service.requests.at(-1)?.body).toEqual({
    primary_vendor: "Claude",
    decisions: [{ summary: "Use SQLite, not [REDACTED anthropic_api_key]" }],
    agent_return: SENT,
    origin: "manual",
  });
  expect(hosted.paid).toHaveLength(1);
});

it.each([
  [
    "the agent's own company",
    { ...checked, referee_vendor: "anthropic" },
    "referee_not_independent",
  ],
  ["an avoided company", { ...checked, referee_vendor: "openai" }, "referee_not_independent"],
  ["no company that referees", { ...checked, referee_vendor: "mistral" }, undefined],
  ["no word that it checked", { ...checked, checked: undefined }, undefined],
  ["half a finding", { ...checked, contradictions: [finding, { claim: "x" }] }, undefined],
])("an answer with %s isn't accepted", async (_what, answer, code) => {
  const { account, hosted } = await openHostedAccount();
  hosted.answers.set(PATH, answer);
  const result = await runCorvaneDriftCompare(account, { ...request, avoidVendors: ["openai"] });
  expect(result).toMatchObject({ ok: false, error: "could_not_check", ...(code && { code }) });
});

test("says what a refusal means, without the token", async () => {
  const { account, service } = await openHostedAccount();
  const answer = (status: number, message: string) =>
    service.before.set(PATH, async ({ headers }) => ({
      status,
      body: { message: `${message} ${headers["x-jwt-token"]}` },
    }));
  answer(400, "PRIMARY_VENDOR is not supported");
  expect(await runCorvaneDriftCompare(account, { ...request, primaryVendor: "Kimi" })).toEqual({
    ok: false,
    error: "invalid_request",
    code: "vendor_not_supported",
    message: "The referee service can’t check an agent that runs on kimi yet. Nothing was checked.",
  });
  answer(503, "Busy");
  const busy = {
    error: "could_not_check",
    message: expect.stringMatching(/^Busy \[redacted\]\. It may/),
  };
  expect(await runCorvaneDriftCompare(account, request)).toMatchObject(busy);
  expect(await runCorvaneDriftCompare(account, null)).toMatchObject({ error: "invalid_request" });
});

test("an answer that is lost on its way may have been charged, and a refusal sells nothing", async () => {
  const { account, service } = await openHostedAccount();
  service.before.set(PATH, async () => ({ status: 200, body: checked, breaksOff: true }));
  expect(await runCorvaneDriftCompare(account, request)).toEqual({
    ok: false,
    error: "network",
    code: "answer_lost",
    message:
      "Could not reach drift compare: The connection closed before the whole answer had come. It may have been charged; check your balance before you ask again.",
  });
  service.before.set(PATH, async () => ({ status: 504, text: "<html>" }));
  expect(await runCorvaneDriftCompare(account, request)).toMatchObject({
    code: "answer_lost",
    message: expect.stringContaining("(HTTP 504). It may have been charged"),
  });
  const detail = "Buy more credits. This plan can't buy compute time.";
  service.before.set(PATH, async () => ({ status: 402, body: { detail } }));
  expect(await runCorvaneDriftCompare(account, request)).toEqual({
    ok: false,
    error: "could_not_check",
    message: "This plan can't buy compute time.",
  });
});

test("an answer that comes after signing out is dropped, and then nothing is sent", async () => {
  const { account, service } = await openHostedAccount();
  const held = service.hold(PATH);
  const running = runCorvaneDriftCompare(account, request);
  await held.arrived;
  await handleLogout(account);
  held.release();
  expect(await running).toMatchObject({ error: "expired" });
  const sent = service.requests.length;
  expect(await runCorvaneDriftCompare(account, request)).toMatchObject({ error: "no_licence" });
  expect(service.requests).toHaveLength(sent);
});
