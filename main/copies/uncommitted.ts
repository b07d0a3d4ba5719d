import path from "node:path";
import { addTo } from "../../common/lib/groups.js";
import { mapWithConcurrency } from "../platform/mapWithConcurrency.js";
import { type BeyondEntry, type CopyContent, compareWithHead, isUnpushed } from "./copyContent.js";
import type { CopyView } from "./copyView.js";
import { inWholeFolders } from "./folderNames.js";
import { newlyIgnored } from "./ignoreLists.js";
import {
  type ChangeTimes,
  type ChecksOutput,
  changeTimes,
  isAsLeftBy,
  isIn,
} from "./leftByChecks.js";

/**
 * Tells what an agent left uncommitted from what the checks wrote. The copy is looked at before and
 * after them: what was written meanwhile is theirs, also if the agent had run the same build before.
 */

/** A part of a copy that isn't as in its commit. */
interface Uncommitted extends BeyondEntry {
  times: ChangeTimes;
}

/** The code of a file that git ignores only since the lane began. */
const NEWLY_IGNORED = "!!";

export async function uncommittedIn(view: CopyView, content?: CopyContent): Promise<Uncommitted[]> {
  const { beyond, ignored } = content ?? (await compareWithHead(view));
  const leftOut = await newlyIgnored(view, ignored);
  const entries: BeyondEntry[] = [
    ...beyond,
    ...leftOut.map((name) => ({ code: NEWLY_IGNORED, name, source: null })),
  ];
  return await mapWithConcurrency(entries, LOOKS_AT_ONCE, async (entry) => {
    // Of an unpushed submodule, only the commit counts.
    const files = isUnpushed(entry) ? [] : (entry.inside ?? [entry.name]);
    return { ...entry, times: await changeTimes(view.top, files) };
  });
}

const LOOKS_AT_ONCE = 100;

/**
 * The files in a copy that its checks, which are about to run, can't have written. What earlier ones
 * left isn't the agent's until somebody changes it.
 */
export function timesBeforeChecks(
  found: readonly Uncommitted[],
  earlier: ChecksOutput | null | undefined,
): ChangeTimes {
  const isEarlier = isAsLeftBy(earlier);
  const files = found.flatMap(({ times }) => [...times]);
  return new Map(files.filter((file) => !isEarlier(...file)));
}

/** What a copy holds after its checks, beside its commit. Names of files and folders. */
export interface LeftInCopy {
  /** Work that the agent didn't commit. */
  agents: string[];
  /** Of its files, those that git ignores only since the lane began. */
  newlyIgnored: string[];
  /** Submodules at a commit that exists only here. */
  unpushed: string[];
  /** New files of the checks, where possible as whole folders. */
  written: string[];
  /** Committed files that the checks changed. */
  rewritten: string[];
  /** Uncommitted work that isn't there any more. */
  undone: string[];
  byChecks: ChecksOutput | undefined;
}

export function sortByWriter(
  left: readonly Uncommitted[],
  before: ChangeTimes,
  { tracked }: Pick<CopyView, "tracked">,
): LeftInCopy {
  const groups = new Map<Group, Uncommitted[]>();
  for (const entry of left) addTo(groups, groupOf(entry, before), entry);
  const entriesIn = (group: Group) => groups.get(group) ?? [];
  const namesIn = (group: Group) => entriesIn(group).map(({ name }) => name);

  const agents = namesIn("agents");
  const rewritten = namesIn("rewritten");
  const others = [...tracked.map(({ name }) => name), ...agents];
  const written = inWholeFolders(namesIn("written"), others);
  const changed = new Set(rewritten);
  const unchanged = others.filter((name) => !changed.has(name));
  const names = [...new Set([...written, ...inWholeFolders(rewritten, unchanged)])];
  const output = [...entriesIn("written"), ...entriesIn("rewritten")];
  const changes = output.flatMap(({ times }) => [...times]);
  const deleted = changes.flatMap(([name, { at }]) => (at === null ? name : []));
  let until = 0;
  for (const [, { at }] of changes) until = Math.max(until, at ?? 0);
  const isMadeAnew = isIn([...names, ...namesIn("ignored")]);
  const now = new Set(left.flatMap(({ times }) => [...times.keys()]));
  const gone = [...before.keys()].filter((name) => !now.has(name) && !isMadeAnew(name));
  return {
    ...{ agents, written, rewritten },
    newlyIgnored: namesIn("newlyIgnored"),
    unpushed: namesIn("unpushed"),
    undone: inWholeFolders(gone, others),
    byChecks:
      names.length > 0
        ? { names: noted(names, agents), until, deleted: noted(deleted, agents) }
        : undefined,
  };
}

/** The limit keeps records small, because every read of a board reads its whole record. */
const NOTED_NAMES = 500;

/** For too many names, the folders stand in which the agent left nothing. */
function noted(names: readonly string[], agents: readonly string[]): readonly string[] {
  return names.length > NOTED_NAMES ? inWholeFolders(names, agents).slice(0, NOTED_NAMES) : names;
}

type Group = "agents" | "newlyIgnored" | "unpushed" | "written" | "rewritten" | "ignored";

function groupOf(entry: Uncommitted, before: ChangeTimes): Group {
  if (isUnpushed(entry)) return "unpushed";
  const isAgents = [...entry.times].some(
    ([name, { writing }]) => before.get(name)?.writing === writing,
  );
  if (entry.code === NEWLY_IGNORED) return isAgents ? "newlyIgnored" : "ignored";
  if (isAgents) return "agents";
  if (entry.code === "??") return "written";
  // Pnpm installs before each script, and so completes the work of an agent that only lists a package.
  return path.basename(entry.name) === "pnpm-lock.yaml" ? "agents" : "rewritten";
}
