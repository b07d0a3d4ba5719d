/**
 * Compares the files that git saw an agent change with what its task allows. The result is read
 * from a note that the console put on the record with the return. The file names in it were chosen
 * by the agent.
 */
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import type { SignalRecord } from "../board/packetRecord.js";
import { escapedName, unescapedName } from "../lib/fileNames.js";

/**
 * A verdict is put together in layers: the defaults of `EMPTY`, then what the matching form found,
 * then the unreported files, unchecked rules and raw text, which apply to each form.
 */
export interface ScopeVerdict {
  kind:
    | "could_not_observe"
    | "violation"
    | "out_of_scope"
    | "clean"
    | "undeclared"
    | "not_checkable"
    | "not_observed"
    | "unrecognized";
  /**
   * Critical is kept for violations. Files outside the allowed set and files missing from the
   * report give a warning, and the remaining results are info.
   */
  severity: "critical" | "warning" | "info";
  /**
   * Null only for a clean result with nothing unreported, where there is no finding to label.
   */
  label: "conflicts" | "not_established" | null;
  /** The files that are outside of the task's scope. */
  files: readonly string[];
  /**
   * Files the note counted as "(+N more)" without naming them, so `files` may be incomplete.
   */
  moreFiles: number;
  /**
   * The count stated in the note, not the length of `files`. It is lower when renamed files are
   * listed under two paths, and null for kinds that list no files against the scope.
   */
  fileCount: number | null;
  /** The changed files that the agent's report doesn't mention. */
  unreported: readonly string[];
  /**
   * Unreported files that were counted but not named. They can't be compared with later changes.
   */
  moreUnreported: number;
  /** How many of the task's rules exceeded the limits of the check. */
  uncheckedRules: number;
  /**
   * Set for the clean, undeclared and not_checkable kinds, whose notes state how many files
   * changed. Null otherwise.
   */
  changedCount: number | null;
  /** Why git's changes couldn't be read. */
  reason: string | null;
  headline: string;
  evidence: string;
  /**
   * Present exactly when the label is "conflicts", because then the operator has something to
   * decide.
   */
  nextStep: string | null;
  /** The whole note. */
  raw: string;
}

/** The kinds of result for which the changed files really were compared with the task's scope. */
export const scopeObservationKinds: ReadonlySet<ScopeVerdict["kind"]> = new Set<
  ScopeVerdict["kind"]
>(["violation", "out_of_scope", "clean"]);

/**
 * Reads only what was observed, never the agent's own fields. Without a signal or a note the
 * result is null.
 */
export function scopeVerdictOfSignal(signal: SignalRecord | null): ScopeVerdict | null {
  return parseScopeVerdict(signal?.observed?.scopeNote);
}

/**
 * Takes the note apart from its end: first the unchecked rules, then the unreported files, and
 * what remains is the head that decides the kind. A blank note gives null. Any other text gives a
 * verdict, if need be "unrecognized".
 */
export function parseScopeVerdict(text: string | undefined): ScopeVerdict | null {
  const raw = text?.trim() ?? "";
  if (raw === "") return null;
  // The reason is optional and may span lines. Because the pattern covers the whole note, "could
  // not observe" followed by other words without a dash isn't taken for this form.
  const unobserved = /^could not observe(?:\s*[—–-]\s*(.*))?$/is.exec(raw);
  if (unobserved) return couldNotObserve(raw, unescapedName(unobserved[1]?.trim() ?? ""));

  // This clause has to go before the file list is read. In "c.ts; 2 of the packet's rules were…"
  // it would otherwise become part of the last file name, and a "(+N more)" in front of it would
  // no longer be at the end.
  const unchecked = UNCHECKED_RULES_RE.exec(raw);
  const checked = unchecked ? raw.replace(UNCHECKED_RULES_RE, "").trim() : raw;
  const split = UNREPORTED_RE.exec(checked);
  const unreported = fileListOf(split ? checked.slice(split.index + split[0].length) : "");
  const note: Note = {
    head: (split ? checked.slice(0, split.index) : checked).trim(),
    uncheckedRules: Number(unchecked?.[1] ?? 0),
    unreportedCount: unreported.names.length + unreported.more,
    unreportedSentence:
      unreported.names.length === 0
        ? ""
        : ` The agent's report didn't mention ${listText(unreported)}.`,
  };
  // `findingOf` must be spread after `EMPTY`, or the defaults would erase the counts and files it
  // found.
  return {
    ...EMPTY,
    ...findingOf(note),
    unreported: unreported.names,
    moreUnreported: unreported.more,
    uncheckedRules: note.uncheckedRules,
    raw,
  };
}

/**
 * Whether the verdict only misses files in the agent's report that its work doesn't change any more.
 * Its own build may have written them before it returned, and since the checks ran they are theirs.
 * Or they are the old names of renamed files.
 */
export function isAboutFormerChanges(
  { files, unreported, moreUnreported }: ScopeVerdict,
  work: Pick<LaneDiff, "files">,
): boolean {
  // A file that breaks the scope is a finding of its own. Without unreported files there is
  // nothing to excuse, and unnamed ones might still be among the changes.
  if (files.length > 0 || unreported.length === 0 || moreUnreported > 0) return false;
  // Only current paths are collected. For a file renamed from "a" to "b", the set holds "b", so an
  // unreported "a" counts as a former name.
  const changed = new Set(work.files.map(({ path }) => path));
  return !unreported.some((name) => changed.has(name));
}

/**
 * Neither this pattern nor the next has the g flag, so `exec` keeps no position between notes and
 * can be called repeatedly on the shared objects.
 */
const UNCHECKED_RULES_RE =
  /;\s*(\d+) of the packet's rules were past the check's (?:work limit|limits) and were not checked\s*/i;
const UNREPORTED_RE = /;\s*UNREPORTED by the agent:\s*/i;

/**
 * Lets each form set just the fields it knows. The fields without a default here are the ones
 * `Finding` requires, apart from `raw`, which the callers add.
 */
const EMPTY = {
  files: [],
  moreFiles: 0,
  fileCount: null,
  unreported: [],
  moreUnreported: 0,
  uncheckedRules: 0,
  changedCount: null,
  reason: null,
  nextStep: null,
} as const;

/**
 * Keeps the unescaped reason in the field but escapes it for the headline, so a line break in
 * "git\nfailed" shows as `\x0a` there.
 */
function couldNotObserve(raw: string, reason: string): ScopeVerdict {
  const why = reason === "" ? "" : ` (${cut(escapedName(reason))})`;
  return {
    ...EMPTY,
    kind: "could_not_observe",
    severity: "info",
    label: "not_established",
    reason: reason || null,
    headline: `The changed files couldn't be observed${why}.`,
    evidence: "Nothing was checked.",
    raw,
  };
}

interface Note {
  head: string;
  uncheckedRules: number;
  /**
   * Includes files that weren't named. For "(+2 more)" alone it is 2 while the sentence is empty,
   * so test this count and not the sentence.
   */
  unreportedCount: number;
  unreportedSentence: string;
}

type Finding = Pick<ScopeVerdict, "kind" | "severity" | "label" | "headline" | "evidence"> &
  Partial<ScopeVerdict>;

/**
 * Has no final punctuation, because some texts go on with a colon and a list and others end with a
 * full stop.
 */
const SEEN = "Observed by git when the agent returned";
const LOOK_AT_IT = "Look at the change, then Accept it as intended or Request changes.";

/** The first pattern that matches is used. */
function findingOf(note: Note): Finding {
  // Patterns without groups, such as "not observed", pass 0 and an empty list, which their forms
  // ignore.
  for (const [pattern, find] of FORMS) {
    const match = pattern.exec(note.head);
    if (match) return find(note, Number(match[1] ?? 0), match[2] ?? "");
  }
  // Goes through `unestablished` too, so files missing from the report raise a warning even if the
  // head can't be read.
  return unestablished(note, {
    kind: "unrecognized",
    headline: `The return carries a file-scope note Ostrand couldn't read: “${cut(note.head)}”.`,
    evidence: "Nothing was checked from it.",
  });
}

type Form = (note: Note, count: number, files: string) => Finding;

/**
 * Each pattern is anchored at the start of the head and captures the count first and the file list
 * second. The two with a list run to the end and let the dot match line breaks, so the whole list
 * is captured. The others accept further words after the part they match.
 */
const FORMS: readonly (readonly [RegExp, Form])[] = [
  [/^VIOLATION\s*[—–-]\s*(\d+) observed file\(s\) hit forbidden rules:(.*)$/is, violation],
  [
    /^out-of-scope\s*[—–-]\s*(\d+) observed file\(s\) outside the declared allow set:(.*)$/is,
    outOfScope,
  ],
  [/^observed clean\s*[—–-]\s*(\d+) changed file\(s\)/i, clean],
  [
    /^observed (\d+) changed file\(s\)\s*[—–-]\s*packet declares no scope/i,
    (note, changedCount) =>
      unestablished(note, {
        kind: "undeclared",
        changedCount,
        headline: `The task declares no file scope, so the ${changedCount === 1 ? "1 changed file" : `${changedCount} files changed`} couldn't be checked — which isn't the same as fine.`,
        evidence: `${SEEN}.`,
      }),
  ],
  [
    /^observed (\d+) changed file\(s\)\s*[—–-]\s*scope section declares nothing file-checkable/i,
    (note, changedCount) =>
      unestablished(note, {
        kind: "not_checkable",
        changedCount,
        headline: `The task's scope names nothing a file check can test, so the ${changedCount === 1 ? "1 changed file" : `${changedCount} files changed`} weren't checked.`,
        evidence: `${SEEN}.`,
      }),
  ],
  [
    /^not observed\b/i,
    (note) =>
      unestablished(note, {
        kind: "not_observed",
        headline:
          "The agent listed changed files but named no workspace, so Ostrand couldn’t look.",
        evidence: "The file list is the agent’s own report, not an observation.",
      }),
  ],
];

function violation(note: Note, fileCount: number, files: string): Finding {
  const list = fileListOf(files);
  // Follows the stated count, not the listed names: one renamed file may appear as two paths and
  // is still "it".
  const them = fileCount === 1 ? "it" : "them";
  return {
    kind: "violation",
    severity: "critical",
    label: "conflicts",
    files: list.names,
    moreFiles: list.more,
    fileCount,
    headline: `Changed ${fileCount === 1 ? "a file" : `${fileCount} files`} the task rules out`,
    evidence: `${SEEN}: ${listText(list)}${renamedNote(list, fileCount)}. The task’s scope rules ${them} out.${uncheckedSentence(note)}${note.unreportedSentence}`,
    nextStep: LOOK_AT_IT,
  };
}

function outOfScope(note: Note, fileCount: number, files: string): Finding {
  const list = fileListOf(files);
  return {
    kind: "out_of_scope",
    severity: "warning",
    label: "conflicts",
    files: list.names,
    moreFiles: list.more,
    fileCount,
    headline: `Changed ${fileCount === 1 ? "a file" : `${fileCount} files`} outside the task's declared scope`,
    evidence: `${SEEN}: ${listText(list)}${renamedNote(list, fileCount)}, outside the files the task allows.${note.unreportedSentence}`,
    nextStep: LOOK_AT_IT,
  };
}

/**
 * The kind stays "clean" in both cases, since the scope was kept. With unreported files, the
 * severity and label change and the headline is about the report instead.
 */
function clean({ unreportedCount, unreportedSentence }: Note, changedCount: number): Finding {
  const changed = `${changedCount} changed ${changedCount === 1 ? "file" : "files"}`;
  if (unreportedCount === 0) {
    return {
      kind: "clean",
      severity: "info",
      label: null,
      changedCount,
      headline: `Git saw ${changed}, all inside the task’s declared scope.`,
      evidence: `${SEEN}. An observation of which files changed — not a claim that the work is correct.`,
    };
  }
  return {
    kind: "clean",
    severity: "warning",
    label: "conflicts",
    changedCount,
    headline: unreportedHeadline(unreportedCount),
    evidence: `${SEEN}: ${changed}, all inside the task’s declared scope.${unreportedSentence}`,
    nextStep: LOOK_AT_IT,
  };
}

/**
 * Expects a count of at least 1: 1 gives "a file" and 3 gives "3 files".
 */
export function unreportedHeadline(count: number): string {
  return `Changed ${count === 1 ? "a file" : `${count} files`} its report didn't mention`;
}

/**
 * Although the scope wasn't checked, files missing from the agent's report are still worth a
 * warning.
 */
function unestablished(
  { unreportedCount, unreportedSentence }: Note,
  finding: Omit<Finding, "severity" | "label">,
): Finding {
  // With nothing unreported, the finding stays an info that establishes nothing. With one file
  // missing from the report, the same finding becomes a "conflicts" warning and its evidence gains
  // the sentence naming that file.
  if (unreportedCount === 0) return { ...finding, severity: "info", label: "not_established" };
  return {
    ...finding,
    severity: "warning",
    label: "conflicts",
    evidence: finding.evidence + unreportedSentence,
    nextStep: LOOK_AT_IT,
  };
}

function uncheckedSentence({ uncheckedRules }: Note): string {
  // The other texts start with a space because they are appended directly to a finished sentence.
  if (uncheckedRules === 0) return "";
  return uncheckedRules === 1
    ? " One of the task’s scope rules couldn’t be checked, so other files may break it too."
    : ` ${uncheckedRules} of the task’s scope rules couldn’t be checked, so other files may break them too.`;
}

// Lists of files

interface FileList {
  names: readonly string[];
  more: number;
}

/**
 * Turns "a.ts, b.ts (+1 more)" into two names and `more` 1. Splitting comes before unescaping, so
 * a character that an escape produces can't act as a separator. Empty text gives no names and 0.
 */
function fileListOf(text: string): FileList {
  const list = text.trim();
  // Matches only at the very end, which is why the text is trimmed first.
  const more = /\(\+(\d+) more\)$/i.exec(list);
  const names = (more ? list.slice(0, more.index) : list)
    .split(",")
    .map((name) => unescapedName(name.trim()))
    .filter((name) => name !== "");
  return { names, more: Number(more?.[1] ?? 0) };
}

/**
 * The names were unescaped on reading, so they are escaped again before they are shown.
 */
function listText({ names, more }: FileList): string {
  return names.map(escapedName).join(", ") + (more > 0 ? ` and ${more} more` : "");
}

/**
 * With 2 names, 1 more and a stated count of 2, 3 exceeds 2 and the note is added. With equal
 * numbers there is nothing to explain.
 */
function renamedNote({ names, more }: FileList, fileCount: number): string {
  return names.length + more > fileCount
    ? " (a renamed file is named by its old and its new path)"
    : "";
}

const CUT_CHARS = 160;

/**
 * The limit includes the ellipsis: 160 characters stay as they are, and 161 become at most 159
 * plus "…".
 */
function cut(text: string): string {
  return text.length <= CUT_CHARS ? text : `${text.slice(0, CUT_CHARS - 1).trimEnd()}…`;
}
