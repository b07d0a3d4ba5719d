/*
 * Checks how free text becomes company ids, and how such ids are then bounded, tied to an agent
 * and joined into a phrase. Typed names are read generously, by word, run-together part,
 * look-alike letter and near miss, while an agent's own name is matched only against a short word
 * list. The expected arrays also fix the order of the ids.
 */
import { describe, expect, it } from "vitest";
import { measureProcessorTime } from "../lib/testing/processorTime.js";
import type { AgentEntry } from "./agents.js";
import {
  agentModelVendors,
  hasUnstorableLetters,
  hostNamedAsCompany,
  modelVendorIdsIn,
  modelVendorList,
  nearRefereeVendor,
  normalizeModelVendors,
} from "./agentVendors.js";

describe("a company as typed", () => {
  // "GeminiGPT" is one word, so "gpt" is found only because cutting out "gemini" leaves it over.
  // "o10" and "photo3" stay unknown because the o-series pattern wants a single digit and a break
  // on both sides. "goolge" is within Google's limit of one slip only if swapping two neighbouring
  // letters counts as one edit.
  it.each([
    // Products and model families of the companies in the referee pool
    ["Gemini Pro", ["google"]],
    ["claude.ai", ["anthropic"]],
    ["Google Gemma 3", ["google"]],
    ["gpt-5.1-codex", ["openai"]],
    ["GPT4", ["openai"]],
    ["o3", ["openai"]],
    ["4o-mini", ["openai"]],
    ["o10", ["o10"]],
    ["photo3", ["photo3"]],
    ["Sonar Large", ["perplexity"]],
    // Several companies, also run together
    ["Claude 4, GPT-5", ["anthropic", "openai"]],
    ["Gemini|GPT", ["openai", "google"]],
    ["GeminiGPT", ["openai", "google"]],
    ["sonnetgemini", ["anthropic", "google"]],
    ["Perplexity(GPT)", ["openai", "perplexity"]],
    // Words that merely contain a short name, and models that belong to nobody
    ["octopus", ["octopus"]],
    ["GPT-J", ["gpt-j"]],
    ["GPT4All", ["gpt4all"]],
    ["GPT-J and GPT-4", ["openai"]],
    // Typing mistakes
    ["goolge", ["google"]],
    ["Anthorpic", ["anthropic"]],
    ["gemnii", ["google"]],
    ["perpelxity", ["perplexity"]],
    ["Open IA", ["openai"]],
    ["Claude and Opneai", ["anthropic", "openai"]],
    // Other companies, also with a hosting service
    ["Kimi K2", ["moonshot"]],
    ["X AI", ["xai"]],
    ["Llama 3.1 on Groq", ["meta"]],
    ["Mistràl", ["mistral"]],
    // Look-alike letters
    ["g\u043e\u043egle", ["google"]],
    ["\u0441l\u0430ud\u0435", ["anthropic"]],
    ["\u03bfpenai", ["openai"]],
    ["Ｏｐｅｎ ＡＩ", ["openai"]],
    // Unknown companies, and text that isn't a name
    ["Acme's lab", ["acmes-lab"]],
    ["constructor", ["constructor"]],
    ["a".repeat(64), ["a".repeat(64)]],
    ["a".repeat(65), []],
    [" -._ ", []],
    [42, []],
  ])("reads %j as %j", (typed, companies) => {
    // Pool companies come in the order of the word table, not of the text: "Gemini|GPT" gives
    // openai first.
    expect(modelVendorIdsIn(typed)).toEqual(companies);
  });

  // An exact id or alias is no misspelling, hence undefined, even for "mistral", which the referee
  // can't be.
  it.each([
    ["opneai", "openai"],
    ["Claude and Opneai", "openai"],
    ["antropic", "anthropic"],
    ["google", undefined],
    ["chatgpt", undefined],
    ["mistral", undefined],
  ])("says that %j misspells %j", (typed, company) => {
    expect(nearRefereeVendor(typed)).toBe(company);
  });

  // Fillers and bare numbers may stand beside a host, but "Labs" may not. "openrouterai" contains
  // a host, yet as one word it is neither host nor filler, so it says more.
  it.each([
    ["GitHub Copilot", "copilot"],
    ["Vertex AI", "vertex"],
    ["self-hosted", "selfhosted"],
    ["OpenRouter API 2", "openrouter"],
    ["openrouterai", undefined],
    ["Azure OpenAI", undefined],
    ["Llama on Bedrock", undefined],
    ["Vertex Labs", undefined],
    ["local", undefined],
  ])("takes %j for the host %j", (typed, host) => {
    expect(hostNamedAsCompany(typed)).toBe(host);
  });

  it("notices letters that an id can't keep", () => {
    expect(["Mistràl", "Ｇoogle", "x.ai!"].map(hasUnstorableLetters)).toEqual([
      false,
      false,
      false,
    ]);
    // The Cyrillic letter is reported here although `slugOf` would read it as a Latin "o".
    expect(["g\u043eogle", "阿里"].map(hasUnstorableLetters)).toEqual([true, true]);
  });
});

it("reads an extremely long name quickly", () => {
  const spent = measureProcessorTime();
  // The outer letters keep the dots from being trimmed, so the slug far exceeds 64 characters and
  // counts as no name.
  expect(modelVendorIdsIn(`a${".".repeat(100_000)}a`)).toEqual([]);
  expect(spent()).toBeLessThan(1000);
});

it("keeps the companies that the referee can be when a list is too long", () => {
  const others = Array.from({ length: 17 }, (_, index) => `lab-${index}x`);
  const stored = [...others, "Google", null, "Claude"];
  // There are 19 distinct ids, as null yields none. Google and Anthropic take two of the 16
  // places, the first 14 others take the rest, and the stored order is then restored.
  expect(normalizeModelVendors(stored)).toEqual([...others.slice(0, 14), "google", "anthropic"]);
  expect(normalizeModelVendors(stored, 4)).toEqual(["lab-0x", "lab-1x", "google", "anthropic"]);
  expect(normalizeModelVendors({ 0: "Google" })).toEqual([]);
});

it("a declaration can't remove the company that the agent's name reveals", () => {
  const entries: Pick<AgentEntry, "id" | "name" | "kind" | "modelVendors">[] = [
    { id: "custom-1b9d", name: "Claude Reviewer", kind: "custom", modelVendors: ["mistral"] },
    { id: "cursor", name: "Cursor", kind: "cursor" },
    { id: "google-ads-bot", name: "Magnum Opus", kind: "custom" },
  ];
  expect(agentModelVendors("custom-1b9d", entries)).toEqual(["anthropic", "mistral"]);
  // Underscores and spaces both become hyphens in the key, so this finds the entry by its name.
  expect(agentModelVendors("claude_reviewer", entries)).toEqual(["anthropic", "mistral"]);
  expect(agentModelVendors("Claude Code", entries)).toEqual(["anthropic"]);
  expect(agentModelVendors("Cursor", entries)).toEqual([]);
  // Neither "google" nor "opus" is in the strict word list, so the company stays unknown.
  expect(agentModelVendors("google-ads-bot", entries)).toEqual([]);
});

it("joins labels as a phrase", () => {
  expect(modelVendorList(["anthropic", "openai", "my-lab"])).toBe(
    "Anthropic (Claude), OpenAI (GPT) and my-lab",
  );
});
