import path from "node:path";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import { safeAgentSlug } from "../../../common/board/lanes.js";
import type { AgentSignalRecord } from "../../../common/board/packet/returns.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { membersOf, textOrAbsent } from "../../../common/lib/json.js";
import type { PolicyViolation } from "../../../common/verify/scopePolicy.js";
import { examOf } from "../../copies/examFiles.js";
import { type CopyChanges, normalizeName, observeChanges } from "../../merging/copyChanges.js";
import { byDeadline } from "../../platform/deadlines.js";
import { required } from "../../repository/git/answers.js";
import { headCommit } from "../../repository/git/headCommit.js";
import { enforceWorkspacePolicy, loadPolicy } from "../../verify/scopePolicy.js";
import { originOf, pinnedDispatchIn } from "../acceptance/pinnedDispatch.js";
import { dispatchesByTask, newestDispatch } from "../lanes/dispatchRecord.js";

export interface ListedReturn {
  signal: Pick<AgentSignalRecord, "taskId" | "agent" | "dispatchId">;
  /** The files that the agent says it changed, as it listed them. */
  filesChanged: string | undefined;
}

/** A return that isn't on the record yet. */
interface NewReturn extends ListedReturn {
  signal: ListedReturn["signal"] & Pick<AgentSignalRecord, "report">;
  /** The lane's other returns. Git sees all changes since the start, and each round lists its own. */
  others?: readonly ListedReturn[];
}

/** Git can take long in a large repository, and the board waits for its returns. */
const OBSERVING_MS = 15_000;

/**
 * Describes which files git saw change in the agent's copy, and whether the project's path rules
 * allow them. It is kept with the return on the record, where the page shows it as an observation.
 * It therefore contains no text from the agent. Undefined when the lane has no copy. `records` are
 * the validated ones.
 */
export async function scopeNoteOf(
  board: string,
  records: readonly BoardEventRecord[],
  { signal, filesChanged, others = [] }: NewReturn,
): Promise<string | undefined> {
  const { taskId, report } = signal;
  const copy = copyOf(records, signal);
  if (copy === undefined) return filesChanged === undefined ? undefined : "not observed";
  const ofCopy = others.filter((other) => copyOf(records, other.signal) === copy);
  // An agent that lists nothing this time isn't asked what it has left out.
  const lists = filesChanged === undefined ? [] : [filesChanged, ...listsOf(ofCopy)];
  try {
    return await byDeadline(
      () => observe({ board, records, taskId, copy, lists, report }),
      performance.now() + OBSERVING_MS,
      () => "could not observe — git took too long",
    );
  } catch (error) {
    return `could not observe — ${escaped(errorMessageOf(error))}`;
  }
}

const listsOf = (returns: readonly ListedReturn[]) =>
  returns.flatMap(({ filesChanged }) => filesChanged ?? []);

/** The record says where the agent works. What it writes itself could name any folder. */
function copyOf(
  records: readonly BoardEventRecord[],
  { taskId, agent, dispatchId }: NewReturn["signal"],
): string | undefined {
  const answered = dispatchesByTask(records)
    .get(taskId)
    ?.find(({ id }) => id === dispatchId);
  const dispatch = answered ?? newestDispatch(records, taskId, safeAgentSlug(agent));
  return textOrAbsent(membersOf(dispatch?.pin).sandboxWorkspace);
}

interface ObservedCopy {
  board: string;
  records: readonly BoardEventRecord[];
  taskId: string;
  copy: string;
  /** What the agent says it changed, as it listed it in each of its returns. */
  lists: readonly string[];
  report: string | undefined;
}

async function observe({ records, copy, ...lane }: ObservedCopy): Promise<string> {
  const { board, taskId, lists, report = "" } = lane;
  const origin = originOf(await pinnedDispatchIn(records, board, taskId, copy));
  const commit = required(await headCommit(copy));
  const changes = await observeChanges({ folder: copy, commit, origin });
  const policy = await loadPolicy(copy, examOf(copy));
  const hasPathRules = policy && policy.allowedPaths.length + policy.deniedPaths.length > 0;
  const finding = hasPathRules
    ? findingOf((await enforceWorkspacePolicy(copy, origin)).violations, changes.count)
    : `observed ${changes.count} changed file(s) — packet declares no scope`;
  return finding + unreportedNote(changes, copy, lists, report);
}

function findingOf(violations: readonly PolicyViolation[], count: number): string {
  const pathsOf = (kind: PolicyViolation["kind"]) =>
    violations.flatMap((violation) => (violation.kind === kind ? (violation.path ?? []) : []));
  const denied = pathsOf("denied_path");
  if (denied.length > 0) {
    return `VIOLATION — ${denied.length} observed file(s) hit forbidden rules: ${listed(denied)}`;
  }
  const outside = pathsOf("outside_allowed");
  return outside.length > 0
    ? `out-of-scope — ${outside.length} observed file(s) outside the declared allow set: ${listed(outside)}`
    : `observed clean — ${count} changed file(s)`;
}

function unreportedNote(
  { files, merge }: CopyChanges,
  copy: string,
  lists: readonly string[],
  report: string,
): string {
  // A shortened list doesn't tell what the agent left out.
  if (lists.length === 0 || lists.some((list) => MORE_FILES.test(list))) return "";
  const comparable = (file: string) => path.relative(copy, path.resolve(copy, file)).toLowerCase();
  const known = new Set(
    [...lists.flatMap((list) => list.split(",")), report].map((file) => comparable(file.trim())),
  );
  // Names may themselves contain a comma.
  const isNamed = (file: string) =>
    known.has(comparable(file)) ||
    (file.includes(",") && lists.some((list) => list.includes(file)));
  const unreported = files.filter((file) => !isNamed(file));
  if (unreported.length === 0) return "";
  // The old names of renamed files come last, and none is counted that isn't listed.
  const renamed = merge.changes.filter(({ code }) => code.startsWith("R"));
  const oldNames = new Set(renamed.map(({ paths: [from] }) => normalizeName(from)));
  const changed = unreported.filter((file) => !oldNames.has(file));
  const all = [...changed, ...unreported.filter((file) => oldNames.has(file))];
  return `; UNREPORTED by the agent: ${listed(all.slice(0, Math.max(LISTED_FILES, changed.length)))}`;
}

/** Ends a list that was too long to be written whole. */
const MORE_FILES = /(?:…|\.\.\.)\+?\d+ more$/;

const LISTED_FILES = 40;

function listed(files: readonly string[]): string {
  const more = files.length - LISTED_FILES;
  return (
    files.slice(0, LISTED_FILES).map(escaped).join(", ") + (more > 0 ? ` (+${more} more)` : "")
  );
}

/** Escapes characters that separate names here or would break the line. */
function escaped(text: string): string {
  return text.replace(/[\\,;()`\p{C}\p{Zl}\p{Zp}]|(?! )\p{Zs}|^ | $| (?= )/gu, (character) => {
    const code = (character.codePointAt(0) ?? 0).toString(16);
    if (code.length <= 2) return `\\x${code.padStart(2, "0")}`;
    return code.length <= 4 ? `\\u${code.padStart(4, "0")}` : `\\U${code.padStart(8, "0")}`;
  });
}
