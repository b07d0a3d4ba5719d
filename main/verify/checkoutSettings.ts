import { createHash } from "node:crypto";
import { homedir } from "node:os";
import path from "node:path";
import { isJsonObject, type JsonValue } from "../../common/lib/json.js";
import { readRegularFileUpTo } from "../platform/regularFiles.js";
import { runGit } from "../repository/git/runner.js";
import type { CheckoutSettings } from "./dispatchPin.js";
import { gitFoldersOf } from "./worktreeLifecycle.js";

/**
 * What decides how a commit's files look in a copy: line ends, filters, attributes kept outside the
 * commit, and which files are left out. The pin of a start notes it, since an agent can change all of
 * it afterwards, and an edit that a filter hides would pass for the committed text.
 */
export interface Checkout {
  core: Record<string, string>;
  /** Each filter's own settings, by its name. */
  filters: Record<string, Record<string, string>>;
  /** The settings that decide how a merge comes out, by their full names. */
  merging: Record<string, string>;
  /** Commands that merge certain files, as settings too. */
  mergeDrivers: Record<string, string>;
  /** Those of the person, then those of the repository, which outrank the commit's own. */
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

/** The copy's checkout as git's settings have it now. */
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
  if (set !== undefined) return set.replace(/^~(?=[\\/])/, homedir());
  const settings = process.env.XDG_CONFIG_HOME || path.join(homedir(), ".config");
  return path.join(settings, "git", "attributes");
}

const LIST_MAX_BYTES = 1024 * 1024;

function textOf(file: string): Promise<string> {
  return readRegularFileUpTo(file, LIST_MAX_BYTES).then(String, () => "");
}

// The note in the pin

/** Commands and attributes as digests: a filter's command can hold a password. */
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

/** The checkout as it was noted. Commands that aren't the same any more count as none. */
export function checkoutAsNoted(now: Checkout, noted: CheckoutSettings): Checkout {
  const { merging, mergeDrivers, attributes } = now;
  const filters = Object.entries(now.filters).filter(
    ([name, settings]) => noted.filters[name] === digestOf(settings),
  );
  return {
    core: noted.core,
    filters: Object.fromEntries(filters),
    merging,
    // Older pins noted none.
    mergeDrivers: [undefined, digestOf(mergeDrivers)].includes(noted.mergeDrivers)
      ? mergeDrivers
      : {},
    attributes: noted.attributes === digestOf(attributes) ? attributes : ["", ""],
    sparse: noted.sparse,
  };
}

function digestOf(value: Record<string, string> | readonly string[]): string {
  const parts = Object.entries(value).sort(([one], [other]) => (one < other ? -1 : 1));
  return createHash("sha256").update(JSON.stringify(parts)).digest("hex");
}

/** null: the pin is of an older start, which noted none. */
export function pinnedCheckout(value: JsonValue | undefined): CheckoutSettings | null {
  if (!isJsonObject(value)) return null;
  const { core, filters, mergeDrivers, attributes, sparse } = value;
  return isTextMap(core) &&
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
