import { describe, expect, it } from "vitest";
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
  it.each([
    // Products and model families of the companies that the referee can be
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
    // Several at once, also run together
    ["Claude 4, GPT-5", ["anthropic", "openai"]],
    ["Gemini|GPT", ["openai", "google"]],
    ["GeminiGPT", ["openai", "google"]],
    ["sonnetgemini", ["anthropic", "google"]],
    ["Perplexity(GPT)", ["openai", "perplexity"]],
    // Words that only hold a short name, and models that nobody owns
    ["octopus", ["octopus"]],
    ["GPT-J", ["gpt-j"]],
    ["GPT4All", ["gpt4all"]],
    ["GPT-J and GPT-4", ["openai"]],
    // Slips of the keyboard
    ["goolge", ["google"]],
    ["Anthorpic", ["anthropic"]],
    ["gemnii", ["google"]],
    ["perpelxity", ["perplexity"]],
    ["Open IA", ["openai"]],
    ["Claude and Opneai", ["anthropic", "openai"]],
    // Other makers, also on somebody's host
    ["Kimi K2", ["moonshot"]],
    ["X AI", ["xai"]],
    ["Llama 3.1 on Groq", ["meta"]],
    ["Mistràl", ["mistral"]],
    // Look-alike letters
    ["g\u043e\u043egle", ["google"]],
    ["\u0441l\u0430ud\u0435", ["anthropic"]],
    ["\u03bfpenai", ["openai"]],
    ["Ｏｐｅｎ ＡＩ", ["openai"]],
    // Anybody else, and what is no name
    ["Acme's lab", ["acmes-lab"]],
    ["constructor", ["constructor"]],
    ["a".repeat(64), ["a".repeat(64)]],
    ["a".repeat(65), []],
    [" -._ ", []],
    [42, []],
  ])("reads %j as %j", (typed, companies) => {
    expect(modelVendorIdsIn(typed)).toEqual(companies);
  });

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

  it("knows the letters that an id would lose", () => {
    expect(["Mistràl", "Ｇoogle", "x.ai!"].map(hasUnstorableLetters)).toEqual([
      false,
      false,
      false,
    ]);
    expect(["g\u043eogle", "阿里"].map(hasUnstorableLetters)).toEqual([true, true]);
  });
});

it("reads a name that an agent made endless without holding everybody up", () => {
  const start = performance.now();
  expect(modelVendorIdsIn(`a${".".repeat(100_000)}a`)).toEqual([]);
  expect(performance.now() - start).toBeLessThan(1000);
});

it("keeps the companies that the referee can be when a list is too long", () => {
  const others = Array.from({ length: 17 }, (_, index) => `lab-${index}x`);
  const stored = [...others, "Google", null, "Claude"];
  expect(normalizeModelVendors(stored)).toEqual([...others.slice(0, 14), "google", "anthropic"]);
  expect(normalizeModelVendors(stored, 4)).toEqual(["lab-0x", "lab-1x", "google", "anthropic"]);
  expect(normalizeModelVendors({ 0: "Google" })).toEqual([]);
});

it("never lets an agent declare its own company away", () => {
  const entries: Pick<AgentEntry, "id" | "name" | "kind" | "modelVendors">[] = [
    { id: "custom-1b9d", name: "Claude Reviewer", kind: "custom", modelVendors: ["mistral"] },
    { id: "cursor", name: "Cursor", kind: "cursor" },
    { id: "google-ads-bot", name: "Magnum Opus", kind: "custom" },
  ];
  expect(agentModelVendors("custom-1b9d", entries)).toEqual(["anthropic", "mistral"]);
  expect(agentModelVendors("claude_reviewer", entries)).toEqual(["anthropic", "mistral"]);
  expect(agentModelVendors("Claude Code", entries)).toEqual(["anthropic"]);
  expect(agentModelVendors("Cursor", entries)).toEqual([]);
  expect(agentModelVendors("google-ads-bot", entries)).toEqual([]);
});

it("joins labels as a phrase", () => {
  expect(modelVendorList(["anthropic", "openai", "my-lab"])).toBe(
    "Anthropic (Claude), OpenAI (GPT) and my-lab",
  );
});
