/*
 * Checks the way between what the operator types about an agent's model companies and what is
 * stored, in both directions. It also covers the texts that explain unknown companies and tell a
 * declared company from one inferred from the agent's name.
 */
import { expect, test } from "vitest";
import type { AgentProfile } from "../../common/agents/agents.js";
import {
  agentDeclarationSummary,
  companyChoiceOf,
  otherCompaniesChoice,
  parseModelCompanyChoice,
  unrecognisedCompaniesNote,
} from "./modelCompanies.js";

/**
 * Parses text as if the operator had chosen to type the companies.
 */
const parseTyped = (other: string) =>
  parseModelCompanyChoice({ choice: otherCompaniesChoice, other });

// "GPT via Azure + Claude" is split because a part names a known company. "Johnson & Johnson" has
// no such part and stays one name.
test.each([
  ["Claude and Gemini", ["anthropic", "google"], []],
  ["anthropic (claude)、 Mistral", ["anthropic", "mistral"], []],
  ["GPT via Azure + Claude", ["openai", "anthropic"], []],
  ["Acme Models", ["acme-models"], ["Acme Models"]],
  ["Johnson & Johnson", ["johnson-johnson"], ["Johnson & Johnson"]],
])("%j names %j", (typed, vendors, unrecognised) => {
  expect(parseTyped(typed)).toEqual({ ok: true, value: { vendors, unrecognised } });
});

// The name of 70 characters is over the limit, and the message quotes only its first 40.
test.each([
  [" , ", "Type the company’s name, or choose “I’m not sure”."],
  ["Azure", "“Azure” is where a model is hosted"],
  ["Gogle", "“Gogle” looks like a misspelling of Google (Gemini)"],
  ["x".repeat(70), `“${"x".repeat(40)}…” is too long to be one company’s name. Separate`],
  ["Claude, GPT, Gemini, Mistral, xAI", "That comes to 5 companies (Anthropic (Claude), "],
])("%j is refused", (typed, message) => {
  expect(parseTyped(typed)).toEqual({ ok: false, message: expect.stringContaining(message) });
});

// OpenAI is already declared, so the note doesn't suggest it.
test("keeps an unknown company name and explains the consequences", () => {
  expect(unrecognisedCompaniesNote({ vendors: ["openai"], unrecognised: [] })).toBeNull();
  expect(
    unrecognisedCompaniesNote({
      vendors: ["openai", "acme", "bolt"],
      unrecognised: ["Acme", "Bolt"],
    }),
  ).toBe(
    "Ostrand doesn’t know “Acme” or “Bolt”, so they are kept as written. It can only keep a referee independent of companies it knows: if this agent’s model is from Anthropic, Google or Perplexity, choose that company instead.",
  );
});

// Only a single known company selects its own option; the rest is put into the text field, with
// labels for the known ids.
test.each([
  [[], "", ""],
  [["mistral"], "mistral", ""],
  [["acme"], otherCompaniesChoice, "acme"],
  [["openai", "acme"], otherCompaniesChoice, "OpenAI (GPT), acme"],
])("reads the stored companies %j as valid choices", (stored, choice, other) => {
  expect(companyChoiceOf(stored)).toEqual({ choice, other });
});

// The name "My Claude" yields a company only as a guess, and the summary has to say so. A declared
// company carries no such remark.
test("says how an agent's company is known", () => {
  const agent = {
    id: "a",
    name: "My Claude",
    kind: "custom",
    role: " ",
    modelVendors: [],
  } as const;
  const summary = (changes: Partial<AgentProfile>) =>
    agentDeclarationSummary({ ...agent, modelVendors: [], ...changes });
  expect(summary({})).toBe("No role set · runs on Anthropic (Claude), going by its name");
  expect(summary({ name: "Mine", role: "Builder" })).toBe("Builder · model company not set");
  expect(summary({ name: "Mine", modelVendors: ["xai"] })).toBe("No role set · runs on xAI (Grok)");
});
