/**
 * Which companies' models an agent runs on, and which of them a referee for it must avoid.
 *
 * A company that a person typed or a list stores is read generously: whatever may mean a company
 * that the referee can be, means it. Reading one too many only makes the referee avoid one more.
 * An agent's own name is read strictly, because a known company is what lets a referee run at all.
 * Mixing the two up lets a company check itself.
 */
import type { AgentEntry } from "./agents.js";
import { editDistance } from "./editDistance.js";

/** Companies one agent may be declared to use. A limit of writing, never of reading. */
export const MAX_MODEL_VENDORS = 4;
/** Companies one referee request may be told to avoid. */
export const MAX_AVOID_VENDORS = 16;
const MAX_ITEMS_READ = 256;

/** The companies that the hosted referee can be. */
export const REFEREE_POOL = ["anthropic", "openai", "google", "perplexity"] as const;

/** Proper names. Any other well-formed id is a company too, and shown as written. */
export const MODEL_VENDOR_LABELS: ReadonlyMap<string, string> = new Map([
  ["anthropic", "Anthropic (Claude)"],
  ["openai", "OpenAI (GPT)"],
  ["google", "Google (Gemini)"],
  ["perplexity", "Perplexity"],
  ["moonshot", "Moonshot AI (Kimi)"],
  ["mistral", "Mistral"],
  ["xai", "xAI (Grok)"],
  ["deepseek", "DeepSeek"],
  ["meta", "Meta (Llama)"],
  ["alibaba", "Alibaba (Qwen)"],
]);

/** A referee ran, but was from the wrong company: never to be read as a check that didn't run. */
export const REFEREE_NOT_INDEPENDENT_MESSAGE =
  "The referee that answered is from a company it had to be independent of, so its answer wasn’t used.";
export const REFEREE_NOT_NAMED_MESSAGE =
  "The answer didn’t say which company’s referee gave it, so it wasn’t used.";

// Companies as typed or stored

/** The company ids that a text stands for, usually one. Empty for what can't be a name. */
export function modelVendorIdsIn(value: unknown): string[] {
  const slug = slugOf(value);
  if (slug === undefined) return [];
  const exact = exactCompany(slug);
  if (exact !== undefined) return [exact];
  const companies = new Set([
    ...poolCompaniesIn(slug),
    ...namedCompaniesIn(slug),
    ...nearCompaniesOf(slug),
  ]);
  return companies.size > 0 ? [...companies] : [slug];
}

export function normalizeModelVendorId(value: unknown): string | undefined {
  return modelVendorIdsIn(value)[0];
}

export function isKnownModelVendor(id: string): boolean {
  return MODEL_VENDOR_LABELS.has(id);
}

/** The referee company that the text is a near-misspelling of. */
export function nearRefereeVendor(text: string): string | undefined {
  const slug = slugOf(text);
  if (slug === undefined || exactCompany(slug) !== undefined) return undefined;
  return nearCompaniesOf(slug)[0];
}

/** The host that the text names, when it says nothing about who makes the model. */
export function hostNamedAsCompany(text: string): string | undefined {
  const slug = slugOf(text);
  if (slug === undefined) return undefined;
  const words = wordsOf(slug);
  const host =
    HOST_WORDS.find((word) => words.includes(word)) ??
    GLUED_HOSTS.find((word) => squeeze(slug).includes(word));
  const saysMore = words.some(
    (word) => !HOST_WORDS.includes(word) && !HOST_FILLERS.has(word) && !/^[0-9]+$/.test(word),
  );
  return saysMore ? undefined : host;
}

/** Letters or digits that an id would lose, look-alikes of other scripts among them. */
export function hasUnstorableLetters(text: string): boolean {
  return /[^\p{ASCII}]/u.test(foldAccents(text).replace(/[^\p{L}\p{N}]/gu, ""));
}

/** A stored or received list. Past the bound, companies that the referee can be are kept first. */
export function normalizeModelVendors(value: unknown, bound = MAX_AVOID_VENDORS): string[] {
  if (!Array.isArray(value)) return [];
  const ids = [...new Set(value.slice(0, MAX_ITEMS_READ).flatMap(modelVendorIdsIn))];
  if (ids.length <= bound) return ids;
  const kept = [...ids.filter(isRefereeCompany), ...ids.filter((id) => !isRefereeCompany(id))];
  const keep = new Set(kept.slice(0, bound));
  return ids.filter((id) => keep.has(id));
}

function isRefereeCompany(id: string): boolean {
  return REFEREE_POOL.some((company) => company === id);
}

// Labels

export function modelVendorLabel(id: string): string {
  return MODEL_VENDOR_LABELS.get(id) ?? id;
}

/** The companies as one phrase: "A", "A and B", "A, B and C". */
export function modelVendorList(ids: readonly string[]): string {
  const labels = ids.map(modelVendorLabel);
  const last = labels.pop();
  if (last === undefined) return "";
  return labels.length > 0 ? `${labels.join(", ")} and ${last}` : last;
}

// Agents

type AgentVendorFacts = Pick<AgentEntry, "id" | "name" | "kind" | "modelVendors">;

/**
 * The companies that a referee for this agent must avoid; empty: its company is unknown. What the
 * names say always counts, so that a declaration can widen the list but never talk a company out.
 */
export function agentModelVendors(
  agentName: string | null | undefined,
  entries: readonly AgentVendorFacts[] | null | undefined,
): string[] {
  const entry = profileForAgent(agentName, entries);
  return [
    ...new Set([
      ...guessModelVendors(agentName),
      ...guessModelVendors(entry?.name),
      ...guessModelVendors(entry?.id),
      ...guessModelVendors(entry?.kind),
      ...normalizeModelVendors(entry?.modelVendors),
    ]),
  ];
}

/** The companies that an agent's own name says, by a few unmistakable words. */
export function guessModelVendors(agentName: string | null | undefined): string[] {
  const name = (agentName ?? "").toLowerCase();
  const companies = AGENT_NAME_WORDS.filter(([word]) => name.includes(word));
  return [...new Set(companies.map(([, company]) => company))];
}

export function guessModelVendor(agentName: string | null | undefined): string | undefined {
  return guessModelVendors(agentName)[0];
}

export function profileForAgent<Entry extends Pick<AgentEntry, "id" | "name">>(
  agentName: string | null | undefined,
  entries: readonly Entry[] | null | undefined,
): Entry | undefined {
  const key = agentKey(agentName ?? "");
  if (key === "") return undefined;
  return (
    entries?.find((entry) => agentKey(entry.id) === key) ??
    entries?.find((entry) => agentKey(entry.name) === key)
  );
}

function agentKey(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replace(/[\s_]+/g, "-");
}

const AGENT_NAME_WORDS: readonly (readonly [word: string, company: string])[] = [
  ["claude", "anthropic"],
  ["anthropic", "anthropic"],
  ["codex", "openai"],
  ["gpt", "openai"],
  ["openai", "openai"],
  ["gemini", "google"],
  ["kimi", "moonshot"],
  ["moonshot", "moonshot"],
];

// Reading a name

const VENDOR_ID = /^[a-z0-9][a-z0-9._-]{0,63}$/;

/**
 * The text in the shape of a company id. What an id can't keep becomes a break and is never
 * deleted, so that two names never run together.
 */
export function slugOf(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const slug = Array.from(foldAccents(value).trim().toLowerCase())
    .map((letter) => LOOKALIKES.get(letter) ?? letter)
    .join("")
    .replace(/['’`]/g, "")
    .replace(/[^a-z0-9.]+/g, "-")
    .replace(/^[._-]+|[._-]+$/g, "");
  return VENDOR_ID.test(slug) ? slug : undefined;
}

function foldAccents(text: string): string {
  return text.normalize("NFKD").replace(/\p{M}/gu, "");
}

function wordsOf(slug: string): string[] {
  return slug.match(/[a-z]+|[0-9]+/g) ?? [];
}

function squeeze(slug: string): string {
  return slug.replace(/[._-]/g, "");
}

/** The company of a slug that is exactly a company's id, or a usual name for one. */
function exactCompany(slug: string): string | undefined {
  return ALIASES.get(slug) ?? (MODEL_VENDOR_LABELS.has(slug) ? slug : undefined);
}

/** Companies that the referee can be, by their names, products and model families. */
function poolCompaniesIn(slug: string): string[] {
  const squeezed = squeeze(slug);
  const words = wordsOf(slug);
  // What is left of a run-together name without its long words: "geminigpt" leaves "gpt".
  const rest = LONG_POOL_WORDS.reduce((text, word) => text.replaceAll(word, "-"), squeezed);
  const leftovers = rest === squeezed ? [] : rest.split("-");

  const companies = POOL_WORDS.filter(({ word, anywhere }) => {
    if (anywhere) return squeezed.includes(word);
    return leftovers.includes(word) || (word === "gpt" ? saysGpt(words) : words.includes(word));
  }).map(({ company }) => company);
  if (O_SERIES.test(slug)) companies.push("openai");
  return [...new Set(companies)];
}

/** Any makers that a single word names: "Llama 3.1 on Groq" is Meta's. */
function namedCompaniesIn(slug: string): string[] {
  return wordsOf(slug).flatMap((word, index, words) =>
    isOpenGptAt(words, index) ? [] : (exactCompany(word) ?? []),
  );
}

function saysGpt(words: readonly string[]): boolean {
  return words.some((word, index) => word === "gpt" && !isOpenGptAt(words, index));
}

/** GPT-J, GPT-Neo, GPT-NeoX and GPT4All are nobody's GPT. */
function isOpenGptAt(words: readonly string[], index: number): boolean {
  if (words[index] !== "gpt") return false;
  const [next, afterNext] = words.slice(index + 1);
  return next === "j" || next === "neo" || next === "neox" || (next === "4" && afterNext === "all");
}

/** Referee companies that some part of the name misses by a slip of the keyboard. */
function nearCompaniesOf(slug: string): string[] {
  const words = wordsOf(slug);
  const joined = words.slice(1).map((word, index) => `${words[index]}${word}`);
  const candidates = [
    squeeze(slug),
    ...words.filter((word) => word.length >= 4),
    ...joined.filter((pair) => pair.length >= 6),
  ].filter((text) => exactCompany(text) === undefined && poolCompaniesIn(text).length === 0);
  return [
    ...new Set(
      candidates.flatMap((candidate) =>
        NEAR_NAMES.filter(({ name, slips }) => editDistance(candidate, name) <= slips).map(
          ({ company }) => company,
        ),
      ),
    ),
  ];
}

// Tables

const ALIASES: ReadonlyMap<string, string> = new Map([
  ["claude", "anthropic"],
  ["gpt", "openai"],
  ["chatgpt", "openai"],
  ["open-ai", "openai"],
  ["gemini", "google"],
  ["deepmind", "google"],
  ["kimi", "moonshot"],
  ["moonshot-ai", "moonshot"],
  ["grok", "xai"],
  ["x-ai", "xai"],
  ["x.ai", "xai"],
  ["llama", "meta"],
  ["qwen", "alibaba"],
  ["mistral-ai", "mistral"],
]);

interface PoolWord {
  word: string;
  company: string;
  /** Long enough to be found inside a run-together name; the others stand alone. */
  anywhere: boolean;
}

const POOL_WORDS: readonly PoolWord[] = [
  ...poolWords("anthropic", "anthropic claude sonnet", "opus haiku fable mythos"),
  ...poolWords("openai", "openai chatgpt codex davinci", "gpt gpts oai"),
  ...poolWords(
    "google",
    "google gemini deepmind vertex codegemma alphabet",
    "gemma bard palm jules gcp",
  ),
  ...poolWords("perplexity", "perplexity", "perplex pplx sonar"),
];

function poolWords(company: string, anywhere: string, alone: string): PoolWord[] {
  return [
    ...anywhere.split(" ").map((word) => ({ word, company, anywhere: true })),
    ...alone.split(" ").map((word) => ({ word, company, anywhere: false })),
  ];
}

const LONG_POOL_WORDS = POOL_WORDS.filter(({ anywhere }) => anywhere).map(({ word }) => word);

/** o3, o4-mini, 4o and their like are no words. */
const O_SERIES = /(?:^|[._-])(?:o[1-9](?:mini|pro|preview)?|4o(?:mini)?)(?:[._-]|$)/;

const NEAR_NAMES = [
  { name: "anthropic", company: "anthropic", slips: 2 },
  { name: "claude", company: "anthropic", slips: 1 },
  { name: "openai", company: "openai", slips: 1 },
  { name: "chatgpt", company: "openai", slips: 1 },
  { name: "google", company: "google", slips: 1 },
  { name: "gemini", company: "google", slips: 1 },
  { name: "perplexity", company: "perplexity", slips: 2 },
] as const;

/** Where a model is hosted or routed, not who makes it. */
const HOST_WORDS: readonly string[] = [
  ...["copilot", "bedrock", "azure", "aws", "vertex", "gcp", "openrouter", "ollama", "lmstudio"],
  ...["replicate", "groq", "fireworks", "localhost", "selfhosted"],
];
const GLUED_HOSTS = ["openrouter", "lmstudio", "localhost", "selfhosted"] as const;
const HOST_FILLERS: ReadonlySet<string> = new Set([
  ...["ai", "api", "cloud", "platform", "studio", "service", "services", "web", "hosted", "self"],
  ...["model", "models", "on", "in", "via", "the", "by", "from", "with"],
  ...["github", "microsoft", "amazon"],
]);

/** Cyrillic and Greek letters that look like a Latin one: a stored name is read by its look. */
const LOOKALIKES: ReadonlyMap<string, string> = new Map([
  ...pairs("\u0430\u0435\u043e\u0440\u0441\u0445\u0443\u0456\u0455\u0458", "aeopcxyisj"),
  ...pairs("\u03bf\u03b1\u03b5\u03b9\u03ba\u03bd\u03c1\u03c4\u03c5\u03c7", "oaeikvptux"),
]);

function pairs(letters: string, latin: string): [string, string][] {
  return [...letters].map((letter, index) => [letter, latin.charAt(index)]);
}
