import { AgentBridgeError } from "../agentBridgeError.js";
import type { GitOptions } from "./runner.js";

/** Parsers for git's lists of files in the `-z` format, in which names are never quoted. */

/** The names in a list that contains nothing else. */
export function namesIn(text: string): string[] {
  return text.split("\0").filter((name) => name !== "");
}

/** The same list, for git's input. */
export function listOf(names: readonly string[]): string {
  return names.map((name) => `${name}\0`).join("");
}

export interface NameStatusEntry {
  code: string;
  /** One name, or the old and the new name of a renamed or copied file. */
  paths: [string] | [string, string];
}

export function nameStatusEntries(text: string): NameStatusEntry[] {
  const fields = text.split("\0");
  const entries: NameStatusEntry[] = [];
  for (let at = 0; at < fields.length; ) {
    const code = fields[at++];
    if (!code) continue;
    const first = fields[at++];
    const second = /^[RC]/.test(code) ? fields[at++] : undefined;
    if (!first || (/^[RC]/.test(code) && !second)) {
      throw new AgentBridgeError(`git diff --name-status: entry '${code}' is missing its paths`);
    }
    entries.push({ code, paths: second ? [first, second] : [first] });
  }
  return entries;
}

export interface StatusEntry {
  /** Two letters: the status in the index and in the work tree. */
  code: string;
  name: string;
  /** The old name of a renamed or copied file. */
  source: string | null;
}

export function statusEntries(text: string): StatusEntry[] {
  const fields = text.split("\0");
  const entries: StatusEntry[] = [];
  for (let at = 0; at < fields.length; ) {
    const field = fields[at++] ?? "";
    if (field.length < 4) continue;
    const code = field.slice(0, 2);
    const source = /[RC]/.test(code) ? fields[at++] : null;
    if (source === undefined || source === "") {
      throw new AgentBridgeError(`git status: entry '${field}' is missing its source path`);
    }
    entries.push({ code, name: field.slice(3), source });
  }
  return entries;
}

export interface TrackedEntry {
  /** Six octal digits. `SUBMODULE_MODE` stands for a commit of another repository. */
  mode: string;
  id: string;
  name: string;
  /** The name's bytes, if it isn't UTF-8 and `name` can't find the file. */
  bytes?: Buffer;
}

export const SUBMODULE_MODE = "160000";
/** The mode of an entry that doesn't exist. */
export const ABSENT = "000000";

/** Runs git in a fixed folder and returns its output. */
export type BoundGit = (gitArguments: readonly string[], options?: GitOptions) => Promise<string>;

/** The content of git's index, without files that have an unsettled conflict. */
export async function trackedEntries(git: BoundGit, options?: GitOptions): Promise<TrackedEntry[]> {
  const text = await git(["ls-files", "--stage", "-z"], options);
  return text.split("\0").flatMap((field) => {
    const [, mode, id, name] = /^(\d{6}) (\w+) 0\t(.+)$/s.exec(field) ?? [];
    return mode && id && name ? [{ mode, id, name }] : [];
  });
}

/** The folders of a commit's submodules. Throws if it has none. */
export async function listedSubmodules(git: BoundGit): Promise<string[]> {
  const paths = ["config", "-z", "--blob", "HEAD:.gitmodules", "--get-regexp", "\\.path$"];
  return namesIn(await git(paths)).map((entry) => entry.slice(entry.indexOf("\n") + 1));
}

/** What differs between two sides, as the second one has it. The mode can be `ABSENT`. */
export interface ChangedEntry extends TrackedEntry {
  /** The first side doesn't contain it. */
  isNew: boolean;
  /** The first side has a submodule there. */
  wasSubmodule: boolean;
}

/** Reads the output of `git diff --raw -z --no-renames --no-abbrev`. */
export function rawEntries(text: string): ChangedEntry[] {
  const fields = text.split("\0");
  const entries: ChangedEntry[] = [];
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [oldMode, mode = "", , id = ""] = (fields[at] ?? "").split(" ");
    const before = {
      isNew: oldMode === `:${ABSENT}`,
      wasSubmodule: oldMode === `:${SUBMODULE_MODE}`,
    };
    entries.push({ mode, id, name: fields[at + 1] ?? "", ...before });
  }
  return entries;
}

/** A name as it is shown, from one that git gave with the encoding `latin1`. */
export function utf8Name(name: string): string {
  return Buffer.from(name, "latin1").toString();
}

/** The same entries with names that can be shown. */
export function shownEntries(entries: readonly TrackedEntry[]): TrackedEntry[] {
  return entries.map((entry) => {
    const name = utf8Name(entry.name);
    const isLossy = name.includes("\ufffd");
    return { ...entry, name, ...(isLossy && { bytes: Buffer.from(entry.name, "latin1") }) };
  });
}

/** The input for `git update-index -z --index-info`. */
export function indexInfo(entries: readonly TrackedEntry[]): string {
  return entries.map(({ mode, id, name }) => `${mode} ${id}\t${name}\0`).join("");
}

/** The attributes that files have, from the output of `git check-attr -z`. */
export function attributesIn(text: string): [name: string, attribute: string, value: string][] {
  const fields = text.split("\0");
  const found: [string, string, string][] = [];
  for (let at = 0; at + 2 < fields.length; at += 3) {
    const [name = "", attribute = "", value = ""] = fields.slice(at, at + 3);
    if (value !== "unspecified" && value !== "unset") found.push([name, attribute, value]);
  }
  return found;
}
