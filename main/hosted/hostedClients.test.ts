import { expect, it, test } from "vitest";
import { publicVerifyAddress } from "../../common/hosted/contextProof.js";
import { handleFleetReview } from "../../common/hosted/fleetReview.js";
import { handleFleetSynthesize } from "../../common/hosted/fleetSynth.js";
import { handleVerifyContextProof } from "../../common/hosted/verifyContextProof.js";
import { handleFleetCompare } from "./fleetCompare.js";
import { hostedDependencies } from "./hostedDependencies.js";
import { openHostedAccount } from "./testing/hostedService.js";

const KEY = `ghp_${"a1".repeat(20)}`;

test("a review names its providers once, and a score that wasn't given stays absent", async () => {
  const { account, service, hosted } = await openHostedAccount();
  const dependencies = hostedDependencies(account);
  const review = {
    missionId: "m",
    prompt: " Look. ",
    sourceContext: "x".repeat(180_001),
    providers: [" OpenAI", "openai", "Anthropic"],
  };
  expect(await handleFleetReview(review, dependencies)).toEqual({
    ok: true,
    response: { synthesizedResponse: "Sound.", providersQueried: [], requestId: "r-1" },
  });
  const { body, text } = service.requests.at(-1) ?? {};
  expect(body).toMatchObject({ prompt: "Look.", providers: ["openai", "anthropic"] });
  expect(text).toContain("\\n\\n[source context truncated for hosted review]");

  // The text is cut in the middle of the key.
  const compare = {
    projectId: "p",
    returnBody: `${"x".repeat(59_980)} ${KEY}`,
    canonText: `Use SQLite with ${KEY}.`,
  };
  hosted.answers.set("/v1/veldrum/synthesize", { synthesized_response: "{}", veldrum_score: 1 });
  const compared = await handleFleetCompare(compare, dependencies);
  expect(compared).toMatchObject({ response: { synthesizedResponse: "{}" } });
  expect(JSON.stringify(compared)).not.toContain("core");
  expect(service.requests.at(-1)?.text).not.toContain("ghp_");

  hosted.answers.set("/v1/veldrum/synthesize", { synthesized_response: " " });
  expect(await handleFleetReview(review, dependencies)).toMatchObject({
    error: "validation",
    message: expect.stringMatching(/^The service's answer held no review\. It may have/),
  });
  expect(await handleFleetReview({ ...review, providers: ["a", ""] }, dependencies)).toMatchObject({
    message: "providers[1] must be a non-empty string",
  });
  expect(hosted.paid).toHaveLength(3);
});

test("a synthesis sends the responses as they are, but for keys", async () => {
  const { account, service } = await openHostedAccount();
  const dependencies = hostedDependencies(account);
  const response = { agentId: "a", body: KEY, findings: [{ quote: KEY, line: 1 }] };
  const input = { broadcastId: "b", missionId: "m", auditNature: "n", agentResponses: [response] };
  expect(await handleFleetSynthesize({ ...input, other: 1 }, dependencies)).toEqual({
    ok: true,
    response: { summary: "Agreed." },
  });
  expect(service.requests.at(-1)?.body).toEqual({
    ...input,
    agentResponses: [
      {
        agentId: "a",
        body: "[REDACTED github_token]",
        findings: [{ quote: "[REDACTED github_token]", line: 1 }],
      },
    ],
  });
  const wrong = { ...input, agentResponses: [response, { ...response, findings: null }] };
  expect(await handleFleetSynthesize(wrong, dependencies)).toMatchObject({
    message: "agentResponses[1].findings must be an array if present",
  });
  expect(
    await handleFleetSynthesize(input, { ...dependencies, apiBase: "https://x.invalid" }),
  ).toMatchObject({ error: "not_configured" });
});

it.each([
  ["/v1/public/wendrel/injections/i-1/verify", true],
  ["/v1/wendrel/bundle", false],
  ["/v1/public/wendrel/../../x", false],
  ["/v1/public/wendrel/%2e%2e/x", false],
  ["/v1/public/wendrel/\\..\\..\\x", false],
  ["/v1/public/wendrel/a%2Fb", false],
  ["https://service.test/v1/public/wendrel/injections/i-1/verify", false],
])("%s is asked for: %s", (path, isAsked) => {
  const address = publicVerifyAddress("https://service.test", path);
  expect(address).toBe(isAsked ? `https://service.test${path}` : undefined);
});

test("a proof is checked without a token, and holds only when the service says exactly so", async () => {
  const { account, hosted } = await openHostedAccount();
  const path = "/v1/public/wendrel/injections/i-1/verify";
  hosted.answers.set(path, { valid: "true" });
  expect(await handleVerifyContextProof(path, account)).toEqual({
    ok: true,
    valid: false,
    reason: "",
    signingKeyResolved: false,
  });
  expect(await handleVerifyContextProof(`${path}x`, account)).toMatchObject({
    error: "backend_error",
    message: "Verify endpoint returned 404 Not Found",
  });
});
