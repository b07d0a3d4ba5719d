/*
 * Checks how the web client prepares its hosted requests. The test passes in its own fetch, which
 * records each request body and answers with a fixed text, so the recorded bodies show what would
 * have been sent.
 */
import { expect, it, vi } from "vitest";
import { storeWebSession } from "../../account/webSession.js";
import { createWebClient } from "./webClient.js";

vi.mock("../webBuild.js", () => ({ webApiBase: "https://api.test" }));

it("drops empty providers, and refuses a malformed synthesis before it is sent", async () => {
  const bodies: { providers?: string[] }[] = [];
  const client = createWebClient(async (_url, request) => {
    bodies.push(JSON.parse(String(request?.body)));
    return Response.json({ synthesized_response: "Fine." });
  });
  storeWebSession("token", "ada@example.com");
  const review = { missionId: "m", prompt: "Look" };
  await client.fleetReview({ ...review, providers: [" ", " OpenAI ", ""] });
  await client.fleetReview({ ...review, providers: [""] });
  // The second call has only a blank name, and both providers are sent: an empty list counts as no
  // choice.
  expect(bodies.map(({ providers }) => providers)).toEqual([["openai"], ["openai", "anthropic"]]);

  const malformed = { broadcastId: "", missionId: "m", auditNature: "a", agentResponses: [] };
  expect(await client.fleetSynthesize(malformed)).toEqual({
    ok: false,
    error: "validation",
    message: "synth payload is malformed",
  });
  // Still two, so the malformed synthesis made no request.
  expect(bodies).toHaveLength(2);
});
