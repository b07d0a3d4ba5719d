/*
 * Checks which company a request names for an agent, when no referee can be chosen, and which
 * answers are refused because the referee isn't shown to be independent.
 */
import { expect, it } from "vitest";
import { enforceRefereeIndependence, pickRefereeVendor, refereeChoice } from "./refereeChoice.js";

it.each([
  [["anthropic"], "anthropic"],
  [["google"], "google"],
  [["google", "anthropic"], "google"],
  [["moonshot"], "moonshot"],
  [["moonshot", "anthropic"], "anthropic"],
  // Whichever of the two is named, the service would choose the other one.
  [["google", "openai"], undefined],
  [["openai", "anthropic"], "openai"],
  [[], undefined],
])("for an agent on %j the request names %j", (avoid, named) => {
  // The name expected is one of the agent's own companies, or undefined if no request can be made.
  expect(pickRefereeVendor(avoid)).toBe(named);
});

it.each([
  ["google-ads-bot", { ok: false, reason: "unknown_vendor" }],
  ["claude", { ok: true, primaryVendor: "anthropic", avoidVendors: ["anthropic"] }],
  [
    "kimi",
    { ok: false, reason: "vendor_not_supported", avoidVendors: ["moonshot"], vendor: "moonshot" },
  ],
  [
    "gemini-gpt",
    { ok: false, reason: "no_independent_referee", avoidVendors: ["openai", "google"] },
  ],
])("chooses for %s", (agent, choice) => {
  // `moonshot` is passed as unsupported, so `kimi` is refused here although the first table names
  // that company.
  expect(refereeChoice(agent, [], new Set(["moonshot"]))).toEqual(choice);
});

// Names are matched by company and not by spelling: "Claude" counts as `anthropic`.
it.each([
  ["google", ["anthropic"], undefined],
  ["Claude", ["anthropic"], /had to be independent of/],
  ["openai", ["Chat GTP"], /had to be independent of/],
  ["", ["anthropic"], /didn’t say which company/],
])("an answer of %j for an agent on %j", (refereeVendor, avoid, refusal) => {
  const answer = {
    ok: true,
    contradictions: [],
    refereeVendor,
    refereeModel: "m",
    seals: 1,
    passagesRemoved: 0,
  } as const;
  // An accepted answer must come back as the same object, not as a copy.
  const judged = enforceRefereeIndependence(answer, avoid);
  if (refusal) expect(judged).toMatchObject({ ok: false, message: expect.stringMatching(refusal) });
  else expect(judged).toBe(answer);
});
