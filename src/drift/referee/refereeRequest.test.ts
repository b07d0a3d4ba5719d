/*
 * Tests that a referee check is blocked, with the right explanation, unless the company that would
 * answer is independent of the agent.
 */
import { expect, it } from "vitest";
import { refereeRunBlock, refereeVendorForReturn } from "./refereeRequest.js";

it.each([
  ["claude", "", /Pick the company/],
  ["claude", "google", null],
  [
    "openai gpt and gemini",
    "google",
    /This agent runs on OpenAI \(GPT\) and Google \(Gemini\), and every/,
  ],
  ["gemini", "openai", /With OpenAI \(GPT\) picked, the referee would come from Google \(Gemini\)/],
])("asks a referee for %s with %j picked only when it is independent", (agent, vendor, why) => {
  // Without profiles, the companies have to be recognized from the agent's name alone.
  const { avoidVendors } = refereeVendorForReturn(agent, []);
  const block = refereeRunBlock({
    hasReturn: true,
    hasDecisions: true,
    primaryVendor: vendor,
    avoidVendors,
  });
  if (why) expect(block).toMatch(why);
  else expect(block).toBeNull();
});
