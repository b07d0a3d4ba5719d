/** The company whose models an agent runs on, as the operator selects or types it. */
import type { AgentProfile } from "../../common/agents/agents.js";
import {
  agentModelVendors,
  hostNamedAsCompany,
  isKnownModelVendor,
  type Judged,
  judgeCompanyCount,
  judgeTypedCompany,
  MAX_COMPANY_NAME_CHARS,
  MODEL_VENDOR_LABELS,
  modelVendorIdsIn,
  modelVendorLabel,
  modelVendorList,
  normalizeModelVendors,
  REFEREE_POOL,
} from "../../common/agents/agentVendors.js";
import { joinWithOr } from "../../common/lib/joinWithAnd.js";
import type { SelectOption } from "../components/ui/SelectControl.js";

/** The text of a link to an agent's declaration. */
export function declareModelPrompt(agent: string): string {
  return `Say whose model ${agent} runs on`;
}

/**
 * Marks that the answer is in the text field: `other` is read only when `choice` has this value.
 */
export const otherCompaniesChoice = "__other__";

export const modelCompanyOptions: readonly SelectOption[] = [
  { value: "", name: "I’m not sure" },
  ...[...MODEL_VENDOR_LABELS].map(([value, name]) => ({ value, name })),
  { value: otherCompaniesChoice, name: "Another company, or several…" },
];

export interface CompanyChoice {
  /** Empty, the id of a company, or `otherCompaniesChoice`. */
  choice: string;
  /** As typed. */
  other: string;
}

export const noCompanyChoice: CompanyChoice = { choice: "", other: "" };

/**
 * Turns stored companies back into form values. A single known company selects its option.
 * Anything else is written out as text: ["openai", "acme"] becomes "OpenAI (GPT), acme", which
 * `parseModelCompanyChoice` can split at the comma again.
 */
export function companyChoiceOf(modelVendors: readonly string[]): CompanyChoice {
  const [company, another] = modelVendors;
  if (company === undefined) return noCompanyChoice;
  if (another === undefined && isKnownModelVendor(company)) return { choice: company, other: "" };
  return { choice: otherCompaniesChoice, other: modelVendors.map(modelVendorLabel).join(", ") };
}

interface DeclaredCompanies {
  vendors: string[];
  /** Names of unknown companies, as typed. */
  unrecognised: string[];
}

export function parseModelCompanyChoice({
  choice,
  other,
}: CompanyChoice): Judged<DeclaredCompanies> {
  // Not being sure is a valid answer. It declares nothing, so `agentDeclarationSummary` can still
  // go by the agent's name.
  if (choice === "") return { ok: true, value: { vendors: [], unrecognised: [] } };
  const names = choice === otherCompaniesChoice ? splitCompanyNames(other) : [choice];
  if (names.length === 0) {
    return { ok: false, message: "Type the company’s name, or choose “I’m not sure”." };
  }
  // Sets keep a company that was named twice from counting twice: "Claude, Anthropic (Claude)"
  // adds "anthropic" once.
  const vendors = new Set<string>();
  const unrecognised = new Set<string>();
  for (const name of names) {
    const judged = judgeCompanyName(name);
    // The first refused name refuses the whole input, so a partial list is never returned.
    if (!judged.ok) return judged;
    for (const company of judged.value) {
      vendors.add(company);
      // `vendors` gets the id and `unrecognised` the typed name, which the note quotes: "Acme
      // Models" is stored as "acme-models".
      if (!isKnownModelVendor(company)) unrecognised.add(name);
    }
  }
  // The count is judged last, after duplicates have been merged.
  const counted = judgeCompanyCount([...vendors]);
  if (!counted.ok) return counted;
  return { ok: true, value: { vendors: counted.value, unrecognised: [...unrecognised] } };
}

/**
 * Full labels are matched first, ignoring case, because `companyChoiceOf` writes them into the
 * text field and they must lead back to the same id.
 */
function judgeCompanyName(name: string): Judged<string[]> {
  const labelled = [...MODEL_VENDOR_LABELS].find(
    ([, label]) => label.toLowerCase() === name.toLowerCase(),
  );
  if (labelled) return { ok: true, value: [labelled[0]] };
  if (name.length > MAX_COMPANY_NAME_CHARS) {
    const message = `“${name.slice(0, 40)}…” is too long to be one company’s name. Separate companies with commas.`;
    return { ok: false, message };
  }
  return judgeTypedCompany(name);
}

/** The operator may type several names in one field. */
function splitCompanyNames(text: string): string[] {
  // Normalizing has to come before the split: it turns full-width commas and semicolons into the
  // plain ones that the pattern knows.
  return text
    .normalize("NFKC")
    .split(/[,;|\n、·•]/)
    .map((name) => name.trim())
    .filter((name) => name !== "")
    .flatMap(splitJoinedCompanies);
}

/** "Claude and GPT" are two names, but a single company's name may also contain "and". */
function splitJoinedCompanies(name: string): string[] {
  // "and" and "or" separate only with spaces around them, so a name that merely contains these
  // letters stays whole.
  const parts = name
    .split(/\s+(?:and|or)\s+|[&/+]/i)
    .map((part) => part.trim())
    .filter((part) => part !== "");
  // One known part is enough to split: "Claude and Acme" gives two names, while "Johnson &
  // Johnson" stays one.
  const isSeveral =
    parts.length > 1 && parts.some((part) => modelVendorIdsIn(part).some(isKnownModelVendor));
  if (!isSeveral) return [name];
  // Drops parts without a letter and parts that name a host. "Azure" typed alone has only one part
  // and returned above, so it still reaches the check that explains the refusal.
  return parts.filter((part) => /\p{L}/u.test(part) && hostNamedAsCompany(part) === undefined);
}

/** A note about names that aren't known companies. Null when all are known. */
export function unrecognisedCompaniesNote({
  unrecognised,
  vendors,
}: DeclaredCompanies): string | null {
  if (unrecognised.length === 0) return null;
  const names = joinWithOr(unrecognised.map((name) => `“${name}”`));
  const kept = unrecognised.length === 1 ? "it is" : "they are";
  const note = `Ostrand doesn’t know ${names}, so ${kept} kept as written.`;
  // Suggests only companies that aren't declared yet. If none remain, the first sentence is the
  // whole note.
  const missing = REFEREE_POOL.filter((company) => !vendors.includes(company));
  if (missing.length === 0) return note;
  // Removes the model name in brackets, so "Google (Gemini)" reads "Google".
  const known = joinWithOr(missing.map((id) => modelVendorLabel(id).replace(/ \(.*\)$/, "")));
  return `${note} It can only keep a referee independent of companies it knows: if this agent’s model is from ${known}, choose that company instead.`;
}

/** One line with the agent's role and the companies of its models, as far as they are known. */
export function agentDeclarationSummary(
  agent: Pick<AgentProfile, "id" | "name" | "kind" | "role" | "modelVendors">,
): string {
  const role = agent.role.trim() || "No role set";
  const declared = normalizeModelVendors(agent.modelVendors);
  const name = agent.name || agent.id;
  // With neither a name nor an id there is nothing to infer from, so only the declared companies
  // count.
  const companies = name ? agentModelVendors(name, [agent]) : declared;
  if (companies.length === 0) return `${role} · model company not set`;
  const runsOn = `${role} · runs on ${modelVendorList(companies)}`;
  // Without a declaration the companies can only come from the name, and the operator should see
  // that this is a guess.
  return declared.length > 0 ? runsOn : `${runsOn}, going by its name`;
}

/**
 * The order doesn't matter. Neither list may repeat a company, because only the lengths and one
 * direction of membership are compared.
 */
export function sameCompanyList(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every((company) => b.includes(company));
}
