import { createHash } from "node:crypto";
import { homedir } from "node:os";
import path from "node:path";
import { isJsonObject, type JsonValue } from "../../common/lib/json.js";
import { readRegularFileUpTo } from "../platform/regularFiles.js";
import { gitFoldersOf } from "../repository/git/folders.js";
import { runGit, tryGit } from "../repository/git/runner.js";
import type { CheckoutSettings } from "./dispatchPin.js";

/**
 * Everything that decides what a commit's files look like in a copy: line ends, filters, attributes
 * from outside the commit, and files that are left out. It is recorded at the start, because an
 * agent can change all of it later. A filter could then make an edited file pass for the committed
 * one.
 */
interface Checkout {
  core: Record<string, string>;
  /** The settings of each filter, by its name. */
  filters: Record<string, Record<string, string>>;
  /** Settings that affect the result of a merge, by their full names. */
  merging: Record<string, string>;
  /** Commands that merge certain files, also as settings. */
  mergeDrivers: Record<string, string>;
  /** The operator's own attributes, then those of the repository. Both override the commit's. */
  attributes: [own: string, repository: string];
  /** The patterns of a sparse checkout. */
  sparse: string | null;
}

const CORE_SETTINGS = [
  "autocrlf",
  "eol",
  "filemode",
  "ignorecase",
  "longpaths",
  "precomposeunicode",
  "symlinks",
  "sparsecheckoutcone",
];

/** The part that applies to each file by itself. The rest affects only merges. */
export type FileSettings = Pick<Checkout, "core" | "filters" | "attributes" | "sparse">;

/** Reads the current settings for a copy. */
export async function readCheckout(copy: string): Promise<Checkout> {
  const core: Checkout["core"] = {};
  const filters: Checkout["filters"] = {};
  const merging: Checkout["merging"] = {};
  const mergeDrivers: Checkout["mergeDrivers"] = {};
  let attributesFile: string | undefined;
  let isSparse = false;
  for (const entry of (await runGit(copy, ["config", "--list", "-z"])).split("\0")) {
    const [key = "", ...lines] = entry.split("\n");
    const value = lines.length === 0 ? "true" : lines.join("\n");
    const [, name = "", setting = ""] = /^filter\.(.*)\.([^.]+)$/s.exec(key) ?? [];
    if (setting !== "") filters[name] = { ...filters[name], [setting]: value };
    else if (/^merge\..+\./s.test(key)) mergeDrivers[key] = value;
    else if (/^(?:merge\.|diff\.rename)/.test(key)) merging[key] = value;
    else if (key === "core.attributesfile") attributesFile = value;
    else if (key === "core.sparsecheckout") isSparse = /^(true|yes|on|1)$/i.test(value);
    else if (CORE_SETTINGS.includes(key.replace(/^core\./, ""))) core[key.slice(5)] = value;
  }
  const { own, common } = await gitFoldersOf(copy);
  return {
    core,
    filters,
    merging,
    mergeDrivers,
    attributes: [
      await textOf(ownAttributesFile(attributesFile)),
      await textOf(path.join(common, "info/attributes")),
    ],
    sparse: isSparse ? await textOf(path.join(own, "info/sparse-checkout")) : null,
  };
}

function ownAttributesFile(set: string | undefined): string {
  return set?.replace(/^~(?=[\\/])/, homedir()) ?? usualPlace("attributes");
}

/** Where git looks for a file of the operator's if his settings name none. */
function usualPlace(name: string): string {
  const settings = process.env.XDG_CONFIG_HOME || path.join(homedir(), ".config");
  return path.join(settings, "git", name);
}

/**
 * The operator's ignore list for all repositories, which often names what his editor writes. A list that
 * only the repository's settings name may be an agent's.
 */
export async function ownIgnoreList(repository: string): Promise<string> {
  // With `--global`, git would read only one of his two settings files, and not the machine's.
  const ask = ["config", "--show-scope", "-z", "--type=path", "--get-all", "core.excludesFile"];
  const said = (await tryGit(repository, ask)) ?? "";
  const his = [...said.matchAll(/([^\0]*)\0([^\0]*)\0/g)].filter(([, scope = ""]) =>
    ["system", "global"].includes(scope),
  );
  const set = his.at(-1)?.[2] ?? usualPlace("ignore");
  return set === "" ? "" : await textOf(path.resolve(repository, set));
}

const LIST_MAX_BYTES = 1024 * 1024;

function textOf(file: string): Promise<string> {
  return readRegularFileUpTo(file, LIST_MAX_BYTES).then(String, () => "");
}

// What the pin records

/**
 * Commands and attributes are stored as hashes, because a filter's command can contain a password.
 */
export function noteOfCheckout(checkout: Checkout): CheckoutSettings {
  const { core, filters, mergeDrivers, attributes, sparse } = checkout;
  const noted = Object.entries(filters).map(([name, settings]) => [name, digestOf(settings)]);
  return {
    core,
    filters: Object.fromEntries(noted),
    mergeDrivers: digestOf(mergeDrivers),
    attributes: digestOf(attributes),
    sparse,
  };
}

/**
 * The settings as they were recorded, or the current ones if nothing was. Commands that have changed
 * since aren't used.
 */
export async function readCheckoutAsNoted(
  copy: string,
  noted: CheckoutSettings | null | undefined,
): Promise<Checkout> {
  const now = await readCheckout(copy);
  if (!noted) return now;
  const { merging, mergeDrivers, attributes } = now;
  const filters = Object.entries(now.filters).filter(
    ([name, settings]) => noted.filters[name] === digestOf(settings),
  );
  return {
    core: noted.core,
    filters: Object.fromEntries(filters),
    merging,
    // Older pins didn't record them.
    mergeDrivers: [undefined, digestOf(mergeDrivers)].includes(noted.mergeDrivers)
      ? mergeDrivers
      : {},
    attributes: noted.attributes === digestOf(attributes) ? attributes : ["", ""],
    sparse: noted.sparse,
  };
}

/**
 * The same without the settings for merges. Most records name no filters and no attributes, and then
 * git needn't be asked for the text behind a hash.
 */
export async function readFileSettings(
  copy: string,
  noted: CheckoutSettings | null | undefined,
): Promise<FileSettings> {
  const attributes: Checkout["attributes"] = ["", ""];
  const saysAll =
    noted && Object.keys(noted.filters).length === 0 && noted.attributes === digestOf(attributes);
  if (!saysAll) return await readCheckoutAsNoted(copy, noted);
  return { core: noted.core, filters: {}, attributes, sparse: noted.sparse };
}

function digestOf(value: Record<string, string> | readonly string[]): string {
  const parts = Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1));
  return createHash("sha256").update(JSON.stringify(parts)).digest("hex");
}

/**
 * Null for a pin of an older version, which didn't record them. Whoever wrote the board chose them,
 * and with other settings than these git would start programs.
 */
export function pinnedCheckout(value: JsonValue | undefined): CheckoutSettings | null {
  if (!isJsonObject(value)) return null;
  const { core, filters, mergeDrivers, attributes, sparse } = value;
  return isTextMap(core) &&
    Object.keys(core).every((name) => CORE_SETTINGS.includes(name)) &&
    isTextMap(filters) &&
    (mergeDrivers === undefined || typeof mergeDrivers === "string") &&
    typeof attributes === "string" &&
    (sparse === null || typeof sparse === "string")
    ? { core, filters, ...(mergeDrivers !== undefined && { mergeDrivers }), attributes, sparse }
    : null;
}

function isTextMap(value: JsonValue | undefined): value is Record<string, string> {
  return isJsonObject(value) && Object.values(value).every((text) => typeof text === "string");
}
