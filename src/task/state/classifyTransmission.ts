/**
 * Determines what kind of artifact a text in a project's thread is. Agents write these texts, so
 * each rule must take linear time: it works line by line and avoids regular expressions that could
 * start again at every space.
 */
import type { ContextProof } from "../../../common/hosted/contextProof.js";
import { parseJson } from "../../../common/lib/json.js";
import {
  type Artifact,
  type ArtifactContent,
  type DataTable,
  type Finding,
  type ReportPayload,
  SEVERITIES,
  type Severity,
} from "../../project/artifact.js";
import { artifactName } from "./artifactView.js";
import { returnSummary } from "./returnSummary.js";

interface Transmission {
  id: string;
  author: string;
  /**
   * May be cut, so the classification relies on what this part contains.
   */
  body: string;
  /** Set if the body is only the beginning. A sentence that says where the rest is. */
  rest?: string;
  createdAt: string;
  /** The file that contained the text. */
  reportPath?: string;
  /** Files that the sender mentioned. */
  files?: readonly string[];
  proof?: ContextProof;
  provenance?: unknown;
}

export function classifyTransmission(transmission: Transmission): Artifact {
  const { id, author, body, rest, createdAt, proof, provenance } = transmission;
  // Needed before the summary, because the fallback name contains the kind.
  const content = contentOf(transmission);
  return {
    id,
    author,
    summary: returnSummary(body) ?? artifactName(author, content.kind),
    createdAt,
    ...(rest !== undefined && { rest }),
    ...(proof !== undefined && { proof }),
    ...(provenance !== undefined && { provenance }),
    ...content,
  };
}

/** The first kind that matches is used. */
function contentOf(transmission: Transmission): ArtifactContent {
  // Split once and shared by the rules, which must not change the array.
  const lines = linesOf(transmission.body);
  return (
    design(transmission) ??
    code(transmission, lines) ??
    report(transmission, lines) ??
    data(transmission, lines) ??
    decision(transmission, lines) ??
    document(transmission, lines) ?? { kind: "prose", payload: { text: transmission.body } }
  );
}

function linesOf(text: string): string[] {
  // Also splits at Windows line ends, so that no carriage return is left at the end of a line.
  return text.split(/\r?\n/);
}

/** The content of the first code block in one of these languages. */
function fencedBlock(text: string, languages: string): string | undefined {
  // The word boundary keeps `json` from matching `json5`. Only the first opening fence is tried,
  // even if a later one would be complete.
  const start = text.search(new RegExp(`\`\`\`(?:${languages})\\b`, "i"));
  // The content starts at the end of the opening line, so anything after the language is skipped.
  const lineEnd = start === -1 ? -1 : text.indexOf("\n", start);
  const end = lineEnd === -1 ? -1 : text.indexOf("```", lineEnd);
  // A missing fence, line end or closing fence passes -1 down to here and gives undefined. An
  // empty block gives an empty string, which callers must tell apart from undefined.
  return end === -1 ? undefined : text.slice(lineEnd, end).trim();
}

const IMAGE_PATH_RE = /\.(?:svg|png|jpe?g|gif|webp)$/i;

function design({ body, reportPath, files = [] }: Transmission): ArtifactContent | undefined {
  const svg = fencedBlock(body, "svg");
  // Compared with undefined because an empty block is a match too.
  if (svg !== undefined) return { kind: "design", payload: { svg } };
  const html = fencedBlock(body, "html|xml");
  if (html !== undefined) return { kind: "design", payload: { html } };
  // Without a fence the whole trimmed body is kept, including any words around the markup.
  if (/<svg[\s>]/i.test(body)) return { kind: "design", payload: { svg: body.trim() } };
  if (/<!doctype html>|<html[\s>]/i.test(body)) {
    return { kind: "design", payload: { html: body.trim() } };
  }
  // The report's own path is tried before the mentioned files. For "a.txt" and "b.PNG" the result
  // is "b.PNG".
  const imageUrl = [reportPath, ...files].find((path) => path && IMAGE_PATH_RE.test(path));
  return imageUrl ? { kind: "design", payload: { imageUrl } } : undefined;
}

function code({ body, files }: Transmission, lines: string[]): ArtifactContent | undefined {
  // A function, so that the lines are searched only if there is no fenced diff.
  const isDiff = () => lines.some((line) => /^diff --git |^@@ .+ @@/.test(line));
  const diff = fencedBlock(body, "diff|patch") ?? (isDiff() ? body : undefined);
  if (diff === undefined) return undefined;
  const named = diffFileNames(diff);
  // Names from the diff itself win over files that the sender mentioned. A bare "+a" has no
  // header, so the mentioned files are used.
  const known = named.length > 0 ? named : files;
  return { kind: "code", payload: { diff, ...(known?.length && { files: known }) } };
}

function diffFileNames(diff: string): string[] {
  const lines = linesOf(diff);
  // Paths from `+++` lines come first, then those from `diff --git` lines. The latter still name a
  // deleted file, whose `+++` line has no `b/` path. The set removes names found by both.
  const paths = [/^\+\+\+ b\/(.+)/, /^diff --git a\/.+? b\/(.+)/].flatMap((pattern) =>
    lines.flatMap((line) => pattern.exec(line)?.[1]?.trim() ?? []),
  );
  return [...new Set(paths)];
}

/**
 * Matches inside longer words too, so "leaked" and "vulnerability" count.
 */
const FINDING_WORD_RE = /finding|vuln|severity|audit|leak|cve|exploit|insecure/i;
const FINDINGS_MAX = 50;

function report({ body, reportPath }: Transmission, lines: string[]): ArtifactContent | undefined {
  // A SARIF file name is enough by itself. Otherwise the text needs both a severity and a finding
  // word: "P1: SQL injection in login.py" has only the first and isn't a report.
  const isReport =
    /\.sarif(?:\.json)?$/i.test(reportPath ?? "") ||
    (/\bP[0-3]\b/.test(body) && FINDING_WORD_RE.test(body));
  if (!isReport) return undefined;
  const findings: Finding[] = [];
  for (const line of lines) {
    const finding = findingIn(line.trim());
    if (finding) findings.push(finding);
    // Stops reading at the limit, so the severity counts below cover the collected findings only.
    // The complete text remains in `markdown`.
    if (findings.length === FINDINGS_MAX) break;
  }
  const payload: ReportPayload = { markdown: body, findings };
  // Without findings the counts are left out instead of being an empty object.
  if (findings.length > 0) payload.severityCounts = countSeverities(findings);
  return { kind: "report", payload };
}

function findingIn(line: string): Finding | undefined {
  // Takes the first tag in the line together with the punctuation and spaces after it. "[P0]
  // Audit" matches "P0] " and leaves "Audit". A tag at the very end has no such characters and
  // doesn't match.
  const tag = /\b(P[0-3])[)\].:\s-]+/.exec(line);
  // The search turns the matched string into a `Severity` without a cast.
  const severity = SEVERITIES.find((known) => known === tag?.[1]);
  const text = tag ? line.slice(tag.index + tag[0].length) : "";
  return severity && text !== "" ? { severity, ...splitReference(text) } : undefined;
}

/** Splits `title — file:line` at its end, because the title may contain the same characters. */
function splitReference(text: string): { title: string; ref?: string } {
  // The last word is the candidate. In "Missing audit log — server/log.py:10" it is
  // "server/log.py:10", and `words` becomes "Missing audit log —".
  const ref = text.split(/\s+/).at(-1) ?? "";
  const before = text.slice(0, text.length - ref.length);
  const words = before.trimEnd();
  // Looks at the last two characters only, so a long run of spaces costs nothing. The marker needs
  // space on both sides, which keeps a hyphen inside a word from splitting the title.
  const isMarked = /\s[·—-]$/.test(words.slice(-2)) && words.length < before.length;
  const title = isMarked ? words.slice(0, -1).trimEnd() : words;
  // Two spaces separate as well as a marker. One space doesn't, since the last word of a sentence
  // may be a file name.
  const isApart = isMarked || before.length - words.length >= 2;
  // With a line number something must precede the colon, so ":42" alone fails. Without one, an
  // extension is needed with a character before its dot: "login.py" passes, ".env" doesn't.
  const isReference = /:\d+$/.test(ref) ? !/^:\d+$/.test(ref) : /.\.\w+$/.test(ref);
  // If any condition fails, the whole text becomes the title and nothing is lost.
  return isApart && isReference && title !== "" ? { title, ref } : { title: text };
}

function countSeverities(findings: readonly Finding[]): Partial<Record<Severity, number>> {
  const counts: Partial<Record<Severity, number>> = {};
  for (const { severity } of findings) counts[severity] = (counts[severity] ?? 0) + 1;
  return counts;
}

function data({ body }: Transmission, lines: string[]): ArtifactContent | undefined {
  const json = parseObject(fencedBlock(body, "json"));
  if (json) return { kind: "data", payload: { json } };
  // Only a quick test whether a table is possible, because a plain "---" line passes too.
  // `tableIn` decides.
  const table = lines.some(isTableRule) ? tableIn(lines) : undefined;
  return table && { kind: "data", payload: { table } };
}

function parseObject(text: string | undefined): object | undefined {
  try {
    const value: unknown = text === undefined ? undefined : parseJson(text);
    // Arrays pass as objects, while a bare number such as 3 doesn't and leaves the text to the
    // later rules.
    return isObject(value) && !isDeeperThan(JSON_LEVELS, value) ? value : undefined;
  } catch {
    // Broken JSON is an ordinary case here: the text is then tried as a table and as the remaining
    // kinds.
    return undefined;
  }
}

/** JSON that is nested too deeply can be parsed, but neither stored nor shown. */
const JSON_LEVELS = 100;

/**
 * Each nested object uses up one level, so with a limit of 100 the 101st level gives true. The
 * recursion ends there, which also bounds the stack for very deep values.
 */
function isDeeperThan(levels: number, value: object): boolean {
  return (
    levels === 0 ||
    Object.values(value).some((part) => isObject(part) && isDeeperThan(levels - 1, part))
  );
}

function isObject(value: unknown): value is object {
  // `typeof null` is "object" too, hence the second test.
  return typeof value === "object" && value !== null;
}

/** The line under the heading of a table. */
function isTableRule(line: string): boolean {
  return /^:?---/.test(line.trimStart().replace(/^\|/, "").trimStart());
}

function tableIn(lines: readonly string[]): DataTable | undefined {
  // The first row that is neither empty nor a rule becomes the heading. Only the outer bars are
  // removed, so "| 1 | |" keeps its empty second cell and gives "1" and "".
  const [columns, ...rows] = lines
    .map((line) => line.trim())
    .filter((line) => line.startsWith("|"))
    .map((line) =>
      line
        .replace(/^\||\|$/g, "")
        .split("|")
        .map((cell) => cell.trim()),
    )
    .filter((cells) => !cells.every((cell) => cell === "") && !cells.every(isRuleCell));
  // A heading without rows isn't a table.
  return columns && rows.length > 0 ? { columns, rows } : undefined;
}

function isRuleCell(cell: string): boolean {
  return /^:?-{3,}:?$/.test(cell);
}

function decision({ body }: Transmission, lines: string[]): ArtifactContent | undefined {
  const marker = /^\s*(?:decision|ask)\s*:/i;
  // The marker may start any line, not just the first.
  const at = lines.findIndex((line) => marker.test(line));
  if (at === -1) return undefined;
  // Removes only the marker and keeps the lines before and after it. `with` copies the array, so
  // the shared lines stay as they are.
  const prompt = lines
    .with(at, (lines[at] ?? "").replace(marker, ""))
    .join("\n")
    .trim();
  // A bare "ask:" leaves nothing, so the body itself becomes the prompt.
  return { kind: "decision", payload: { prompt: prompt || body.trim() } };
}

function document(
  { body, reportPath }: Transmission,
  lines: string[],
): ArtifactContent | undefined {
  const heading = lines.find((line) => /^#{1,6}\s+\S/.test(line));
  // Either a heading in the text or a Markdown file name is enough.
  if (heading === undefined && !/\.md$/i.test(reportPath ?? "")) return undefined;
  // Stays undefined if only the file name matched, and the payload then has no title.
  const title = heading?.replace(/^#+/, "").trim();
  return { kind: "document", payload: { markdown: body, ...(title && { title }) } };
}
