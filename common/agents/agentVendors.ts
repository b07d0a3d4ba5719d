/**
 * Which companies' models an agent runs on, and so which companies its referee must not be from.
 *
 * Company names that a person typed or that a list stores are matched generously: anything that may
 * mean a company in the referee pool counts as that company, because a false match only rules out
 * one more referee. An agent's own name is matched strictly, because a referee may run only when
 * the agent's company is known. With the two mixed up, a company could end up checking its own
 * agent.
 */

import { joinWithAnd } from "../lib/joinWithAnd.js";
import { singleLine } from "../lib/signalText.js";
import { agentPrograms, KNOWN_AGENTS } from "./agentPrograms.js";
import type { AgentEntry } from "./agents.js";
import {
  exactCompany,
  foldAccents,
  GLUED_HOSTS,
  HOST_FILLERS,
  HOST_WORDS,
  MODEL_VENDOR_LABELS,
  namedCompaniesIn,
  nearCompaniesOf,
  poolCompaniesIn,
  slugOf,
  squeeze,
  wordsOf,
} from "./vendorNames.js";

export { MODEL_VENDOR_LABELS };

/**
 * How many companies one agent may declare. Applies to writing only; longer stored lists are still
 * read.
 */
const MAX_MODEL_VENDORS = 4;
/** How many companies one referee request may exclude. */
const MAX_AVOID_VENDORS = 16;
const MAX_ITEMS_READ = 256;

/** The companies that the hosted referee can be from. */
export const REFEREE_POOL = ["anthropic", "openai", "google", "perplexity"] as const;

/**
 * A referee ran but was from an excluded company. This must not be reported as a check that didn't
 * run.
 */
export const REFEREE_NOT_INDEPENDENT_MESSAGE =
  "The referee that answered is from a company it had to be independent of, so its answer wasn’t used.";
export const REFEREE_NOT_NAMED_MESSAGE =
  "The answer didn’t say which company’s referee gave it, so it wasn’t used.";

// Companies as typed or stored

/** The ids of the companies that a text names, usually one. Empty for text that can't be a name. */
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

export function isKnownModelVendor(id: string): boolean {
  return MODEL_VENDOR_LABELS.has(id);
}

/** The referee company that the text probably misspells. */
export function nearRefereeVendor(text: string): string | undefined {
  const slug = slugOf(text);
  if (slug === undefined || exactCompany(slug) !== undefined) return undefined;
  return nearCompaniesOf(slug)[0];
}

/** The hosting service that was typed in place of the company that makes the model. */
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

/**
 * Whether the text has letters or digits that an id can't keep, such as look-alikes from other
 * scripts.
 */
export function hasUnstorableLetters(text: string): boolean {
  return /[^\p{ASCII}]/u.test(foldAccents(text).replace(/[^\p{L}\p{N}]/gu, ""));
}

/**
 * The company ids of a stored or received list. A list that is too long keeps the companies of the
 * referee pool first.
 */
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

// What an operator declares. Each refusal is a sentence; the caller adds what happened to the
// change

export type Judged<Value> = { ok: true; value: Value } | { ok: false; message: string };

export const MAX_COMPANY_NAME_CHARS = 64;

/**
 * The companies that one typed name stands for. Misspellings and hosting services are refused, so
 * that the operator can correct them.
 */
export function judgeTypedCompany(typed: string): Judged<string[]> {
  const name = typed.trim();
  if (name.length > MAX_COMPANY_NAME_CHARS) {
    return refuse(
      `“${name.slice(0, 40)}…” is too long to be one company’s name. Give each company on its own.`,
    );
  }
  const companies = hasUnstorableLetters(name) ? [] : modelVendorIdsIn(name);
  if (companies.length === 0) {
    return refuse(
      `“${name}” isn’t a company name Ostrand can store. Use the letters a to z and numbers.`,
    );
  }
  const meant = nearRefereeVendor(name);
  if (meant !== undefined) {
    return refuse(
      `“${name}” looks like a misspelling of ${modelVendorLabel(meant)}. Choose it from the list, or check the spelling.`,
    );
  }
  if (hostNamedAsCompany(name) !== undefined) {
    return refuse(
      `“${name}” is where a model is hosted, not the company that makes it. Name the company that makes the model.`,
    );
  }
  return { ok: true, value: companies };
}

export function judgeCompanyCount(companies: string[]): Judged<string[]> {
  if (companies.length <= MAX_MODEL_VENDORS) return { ok: true, value: companies };
  return refuse(
    `That comes to ${companies.length} companies (${modelVendorList(companies)}). An agent can list up to ${MAX_MODEL_VENDORS}.`,
  );
}

export const MAX_AGENT_ROLE_CHARS = 80;

export function judgeAgentRole(typed: unknown): Judged<string> {
  const role = typeof typed === "string" ? cleanRoleText(typed) : "";
  if (role !== "" && role.length <= MAX_AGENT_ROLE_CHARS) return { ok: true, value: role };
  return refuse(`Give the role a few words (up to ${MAX_AGENT_ROLE_CHARS} characters).`);
}

/**
 * Removes direction marks and zero-width characters, which could make a role look like a different
 * one.
 */
export function cleanRoleText(text: string): string {
  return singleLine(text.replace(/[\p{Cc}\p{Cf}]/gu, " "));
}

function refuse(message: string): { ok: false; message: string } {
  return { ok: false, message };
}

// Labels

export function modelVendorLabel(id: string): string {
  return MODEL_VENDOR_LABELS.get(id) ?? id;
}

/** Joins the companies' names into one phrase: "A", "A and B", "A, B and C". */
export function modelVendorList(ids: readonly string[]): string {
  return joinWithAnd(ids.map(modelVendorLabel));
}

// Agents

type AgentVendorFacts = Pick<AgentEntry, "id" | "name" | "kind" | "modelVendors">;

/**
 * The companies that a referee for this agent must not be from; empty when the agent's company is
 * unknown. Companies that the agent's name reveals always count: a declaration can add to the list
 * but never remove one.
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

/** The companies that an agent's own name reveals, judged by a few unmistakable words. */
function guessModelVendors(agentName: string | null | undefined): string[] {
  const name = (agentName ?? "").toLowerCase();
  const companies = AGENT_NAME_WORDS.filter(([word]) => name.includes(word));
  return [...new Set(companies.map(([, company]) => company))];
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
  ...KNOWN_AGENTS.flatMap((id) => {
    const { company } = agentPrograms[id];
    return company ? [[id, company] as const] : [];
  }),
  ["anthropic", "anthropic"],
  ["gpt", "openai"],
  ["openai", "openai"],
  ["gemini", "google"],
  ["moonshot", "moonshot"],
];
