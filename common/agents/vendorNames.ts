/**
 * Recognises company names in text: their words, forms that are run together or misspelt, and
 * letters that only look Latin. `agentVendors.ts` decides what a name means for an agent or a
 * referee.
 */
import { editDistance } from "../lib/editDistance.js";

const COMPANIES = {
  anthropic: "Anthropic (Claude)",
  openai: "OpenAI (GPT)",
  google: "Google (Gemini)",
  perplexity: "Perplexity",
  moonshot: "Moonshot AI (Kimi)",
  mistral: "Mistral",
  xai: "xAI (Grok)",
  deepseek: "DeepSeek",
  meta: "Meta (Llama)",
  alibaba: "Alibaba (Qwen)",
} as const;
export type ModelCompany = keyof typeof COMPANIES;

/** The names to show. Any other well-formed id counts as a company too, and is shown as it is. */
export const MODEL_VENDOR_LABELS: ReadonlyMap<string, string> = new Map(Object.entries(COMPANIES));

const VENDOR_ID = /^[a-z0-9][a-z0-9._-]{0,63}$/;

/**
 * The text as a company id. Characters that an id can't hold become a separator instead of being
 * removed, so that two names never merge into one.
 */
export function slugOf(value: unknown): string | undefined {
  if (typeof value !== "string") return undefined;
  const slug = Array.from(foldAccents(value).trim().toLowerCase())
    .map((letter) => LOOKALIKES.get(letter) ?? letter)
    .join("")
    .replace(/['’`]/g, "")
    .replace(/[^a-z0-9.]+/g, "-")
    // Agents can write these names. Without the lookbehind, a long run of dots would take quadratic
    // time.
    .replace(/^[._-]+|(?<![._-])[._-]+$/g, "");
  return VENDOR_ID.test(slug) ? slug : undefined;
}

export function foldAccents(text: string): string {
  return text.normalize("NFKD").replace(/\p{M}/gu, "");
}

export function wordsOf(slug: string): string[] {
  return slug.match(/[a-z]+|[0-9]+/g) ?? [];
}

export function squeeze(slug: string): string {
  return slug.replace(/[._-]/g, "");
}

/** The company whose id or usual name the slug is. */
export function exactCompany(slug: string): string | undefined {
  return ALIASES.get(slug) ?? (MODEL_VENDOR_LABELS.has(slug) ? slug : undefined);
}

/** The companies of the referee pool that the slug names, by company, product or model family. */
export function poolCompaniesIn(slug: string): string[] {
  const squeezed = squeeze(slug);
  const words = wordsOf(slug);
  // What remains of a run-together name once the long words are cut out: "geminigpt" leaves "gpt".
  const rest = LONG_POOL_WORDS.reduce((text, word) => text.replaceAll(word, "-"), squeezed);
  const leftovers = rest === squeezed ? [] : rest.split("-");

  const companies = POOL_WORDS.filter(({ word, anywhere }) => {
    if (anywhere) return squeezed.includes(word);
    return leftovers.includes(word) || (word === "gpt" ? saysGpt(words) : words.includes(word));
  }).map(({ company }) => company);
  if (O_SERIES.test(slug)) companies.push("openai");
  return [...new Set(companies)];
}

/** The companies that single words name: "Llama 3.1 on Groq" gives Meta. */
export function namedCompaniesIn(slug: string): string[] {
  return wordsOf(slug).flatMap((word, index, words) =>
    isOpenGptAt(words, index) ? [] : (exactCompany(word) ?? []),
  );
}

function saysGpt(words: readonly string[]): boolean {
  return words.some((word, index) => word === "gpt" && !isOpenGptAt(words, index));
}

/** GPT-J, GPT-Neo, GPT-NeoX and GPT4All aren't OpenAI's. */
function isOpenGptAt(words: readonly string[], index: number): boolean {
  if (words[index] !== "gpt") return false;
  const [next, afterNext] = words.slice(index + 1);
  return next === "j" || next === "neo" || next === "neox" || (next === "4" && afterNext === "all");
}

/** The companies of the referee pool that some part of the name is a probable misspelling of. */
export function nearCompaniesOf(slug: string): string[] {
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
  /** Long enough to be searched for inside a run-together name. Shorter words must stand alone. */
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

/** Model names such as o3, o4-mini and 4o, which can't be matched as words. */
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

/** Services that host or route models and don't make them. */
export const HOST_WORDS: readonly string[] = [
  ...["copilot", "bedrock", "azure", "aws", "vertex", "gcp", "openrouter", "ollama", "lmstudio"],
  ...["replicate", "groq", "fireworks", "localhost", "selfhosted"],
];
export const GLUED_HOSTS = ["openrouter", "lmstudio", "localhost", "selfhosted"] as const;
export const HOST_FILLERS: ReadonlySet<string> = new Set([
  ...["ai", "api", "cloud", "platform", "studio", "service", "services", "web", "hosted", "self"],
  ...["model", "models", "on", "in", "via", "the", "by", "from", "with"],
  ...["github", "microsoft", "amazon"],
]);

/**
 * Cyrillic and Greek letters that look like a Latin one. A stored name is read the way it looks.
 */
const LOOKALIKES: ReadonlyMap<string, string> = new Map([
  ...pairs("\u0430\u0435\u043e\u0440\u0441\u0445\u0443\u0456\u0455\u0458", "aeopcxyisj"),
  ...pairs("\u03bf\u03b1\u03b5\u03b9\u03ba\u03bd\u03c1\u03c4\u03c5\u03c7", "oaeikvptux"),
]);

function pairs(letters: string, latin: string): [string, string][] {
  return [...letters].map((letter, index) => [letter, latin.charAt(index)]);
}
