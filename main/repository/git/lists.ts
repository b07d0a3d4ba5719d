import { AgentBridgeError } from "../agentBridgeError.js";
import type { GitOptions } from "./runner.js";

/** Reads git's lists of changed names, as they come with `-z`: no name is quoted or cut in two. */

export interface NameStatusEntry {
  code: string;
  /** One name, or the old and the new one of a rename or copy. */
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
  /** Two letters: the index and the work tree. */
  code: string;
  name: string;
  /** The old name of a rename or copy. */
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
  /** Six octal digits; `SUBMODULE_MODE` for the commit of another repository. */
  mode: string;
  id: string;
  name: string;
}

export const SUBMODULE_MODE = "160000";

/** Asks git in one place, and gives its standard output. */
export type BoundGit = (gitArguments: readonly string[], options?: GitOptions) => Promise<string>;

/** What git's index holds. */
export async function trackedEntries(git: BoundGit): Promise<TrackedEntry[]> {
  const text = await git(["ls-files", "--stage", "-z"]);
  return text.split("\0").flatMap((field) => {
    const [, mode, id, name] = /^(\d{6}) (\w+) \d\t(.+)$/s.exec(field) ?? [];
    return mode && id && name ? [{ mode, id, name }] : [];
  });
}

/** What the second side of `git diff --raw -z --no-renames --no-abbrev` has; mode 0 when nothing. */
export function rawEntries(text: string): TrackedEntry[] {
  const fields = text.split("\0");
  const entries: TrackedEntry[] = [];
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [, mode = "", , id = ""] = (fields[at] ?? "").split(" ");
    entries.push({ mode, id, name: fields[at + 1] ?? "" });
  }
  return entries;
}

/** The input of `git update-index -z --index-info`. */
export function indexInfo(entries: readonly TrackedEntry[]): string {
  return entries.map(({ mode, id, name }) => `${mode} ${id}\t${name}\0`).join("");
}
