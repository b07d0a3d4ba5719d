import type { SignalRecord } from "../board/packetRecord.js";
import { type ScopeVerdict, scopeVerdictOfSignal } from "./scopeVerdict.js";

/** A file that an agent changed, according to its return. */
export interface ChangedFile {
  path: string;
  /** The path in lower case, used to compare files. */
  key: string;
  /** `reported`: the agent said so. `observed`: git showed it. */
  source: "reported" | "observed";
}

export function signalChangedFiles(signal: SignalRecord | null): ChangedFile[] {
  const files = new Map<string, ChangedFile>();
  for (const entry of reportedNames(signal)) {
    const file = filePathKey(entry);
    if (file && !files.has(file.key)) files.set(file.key, { ...file, source: "reported" });
  }
  for (const name of observedNames(scopeVerdictOfSignal(signal))) {
    const file = filePathKey(name);
    if (file) files.set(file.key, { ...file, source: "observed" });
  }
  return [...files.values()];
}

/** Agents that changed nothing write "none" instead of leaving the line out. */
function reportedNames(signal: SignalRecord | null): readonly string[] {
  const list = signal?.extras.files_changed ?? "";
  return /^\W*(?:none|n\/a)\W*$/i.test(list) ? [] : list.split(",");
}

function observedNames(verdict: ScopeVerdict | null): readonly string[] {
  return verdict ? [...verdict.files, ...verdict.unreported] : [];
}

/** Normalizes one entry of a file list so that it can be compared. Undefined if it isn't a file. */
export function filePathKey(entry: string): { path: string; key: string } | undefined {
  const text = withoutQuotes(entry.trim()).trim();
  if (text === "" || /^(?:…|\.\.\.)\+?\d+ more$/i.test(text)) return undefined;
  const segments: string[] = [];
  for (const segment of text.split(/[\\/]/)) {
    if (segment === "" || segment === ".") continue;
    const goesBack = segment === ".." && segments.length > 0 && segments.at(-1) !== "..";
    if (goesBack) segments.pop();
    else segments.push(segment);
  }
  if (segments.length === 0) return undefined;
  const path = (/^[\\/]/.test(text) ? "/" : "") + segments.join("/");
  return { path, key: path.toLowerCase() };
}

function withoutQuotes(text: string): string {
  const isQuote = (at: number) => "`'\"".includes(text.charAt(at));
  let start = 0;
  let end = text.length;
  while (start < end && isQuote(start)) start += 1;
  while (end > start && isQuote(end - 1)) end -= 1;
  return text.slice(start, end);
}
