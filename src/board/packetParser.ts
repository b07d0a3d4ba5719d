import { evidenceTextsIn } from "../../common/board/packet/evidence.js";
import { packetHeading, taskIdOfFilename } from "../../common/board/packet/packet.js";
import { normalizeStateForRead } from "../../common/board/packet/states.js";
import { withoutEndPunctuation } from "../../common/lib/signalText.js";
import { repairMojibake } from "./mojibake.js";
import type { PacketRecord } from "./packetRecord.js";
import { parseSignalBlocks } from "./signalBlocks.js";

/**
 * Parses task packets, which people and agents write by hand, so it accepts many variations. A file
 * can be a megabyte of anything, so each search passes over the text only once.
 */

interface PacketFileInfo {
  fileHash?: string | undefined;
  mtimeMs?: number | undefined;
  size?: number | undefined;
}

/** Returns null if neither the text nor the file name names a task. */
export function parsePacket(
  content: string,
  filename: string,
  filePath: string,
  info: PacketFileInfo = {},
): PacketRecord | null {
  if (content === "") return null;
  const rawMarkdown = repairMojibake(content.replace(/^\ufeff/, ""));
  const text = rawMarkdown.replaceAll("\r\n", "\n");
  const heading = packetHeading(text);
  const id = heading?.taskId ?? taskIdOfFilename(filename);
  if (!id) return null;

  const file = {
    rawMarkdown,
    filePath,
    filename,
    fileHash: info.fileHash ?? null,
    mtimeMs: info.mtimeMs ?? null,
    size: info.size ?? null,
  };
  if (!heading)
    return { ...EMPTY_PACKET, id, title: withoutMd(filename), ...file, bodyMarkdown: rawMarkdown };

  const { fields, end } = readHeaderFields(text, heading.end + 1);
  const field = (name: string) => fields.get(name) ?? null;
  const rawState = field("state") ?? stateBelowSentence(text.slice(heading.end));
  const featureBranch = field("feature branch") ?? field("feature_branch");
  const signals = parseSignalBlocks(rawMarkdown);
  const bodyMarkdown = text.slice(end).trimStart();
  return {
    id,
    title: heading.title,
    state: normalizeStateForRead(rawState),
    rawState,
    owner: field("owner"),
    reviewer: field("reviewer"),
    governor: field("governor"),
    created: field("created"),
    featureBranch: featureBranch && unquoteValue(featureBranch),
    dependsOn: splitIdList(field("depends-on") ?? field("depends on")),
    supersedes: splitIdList(field("supersedes")),
    signals,
    lastSignal: signals.at(-1) ?? null,
    evidenceRefs: extractEvidenceRefs(bodyMarkdown),
    bodyMarkdown,
    ...file,
  };
}

/** The values for a file that only its name makes a task. */
const EMPTY_PACKET = {
  state: "UNKNOWN",
  rawState: null,
  owner: null,
  reviewer: null,
  governor: null,
  created: null,
  featureBranch: null,
  dependsOn: [],
  supersedes: [],
  signals: [],
  lastSignal: null,
  evidenceRefs: [],
} as const satisfies Partial<PacketRecord>;

function withoutMd(filename: string): string {
  return filename.replace(/\.md$/i, "");
}

const CONTINUES_HEADER_RE = /^(?:state|owner|reviewer|governor|created)\s*:/i;

/**
 * Reads the `key: value` lines from `start`. If a key is repeated, the first one counts. Also
 * returns where the lines end.
 */
function readHeaderFields(
  text: string,
  start: number,
): { fields: ReadonlyMap<string, string>; end: number } {
  const fields = new Map<string, string>();
  let at = skipBlankLines(text, start);
  while (at < text.length) {
    const line = lineAt(text, at);
    if (line.trim() === "") {
      const next = skipBlankLines(text, at);
      if (!CONTINUES_HEADER_RE.test(lineAt(text, next))) break;
      at = next;
      continue;
    }
    const colon = line.indexOf(":");
    const key = line.slice(0, Math.max(0, colon)).trimEnd().toLowerCase();
    const value = line.slice(colon + 1);
    if (!/^[a-z][a-z0-9 _-]*$/.test(key) || value === "") break;
    if (!fields.has(key)) fields.set(key, value.trim());
    at += line.length + 1;
  }
  return { fields, end: at };
}

/**
 * Where a sentence stands right under the title, acts write the State below it. Lines further down
 * that look like one belong to the task's text.
 */
function stateBelowSentence(afterTitle: string): string | null {
  const [under = ""] = afterTitle.split(/\n(?:\s*\n|#+\s)/, 1);
  return /\nstate\s*:(.*)/i.exec(under)?.[1]?.trim() ?? null;
}

function lineAt(text: string, start: number): string {
  const end = text.indexOf("\n", start);
  return text.slice(start, end === -1 ? undefined : end);
}

function skipBlankLines(text: string, from: number): number {
  let at = from;
  while (at < text.length) {
    const line = lineAt(text, at);
    if (line.trim() !== "") break;
    at += line.length + 1;
  }
  return at;
}

/** Everything that the text refers to as evidence, without duplicates. */
export function extractEvidenceRefs(text: string): string[] {
  const refs = new Set(
    Array.from(evidenceTextsIn(text), (found) => withoutEndPunctuation(unquoteValue(found))),
  );
  refs.delete("");
  return [...refs];
}

function splitIdList(text: string | null): string[] {
  return (text ?? "")
    .split(/[,;]/)
    .map(unquoteValue)
    .filter((id) => id !== "");
}

function unquoteValue(value: string): string {
  const text = value.trim();
  return /^[`'"].*[`'"]$/s.test(text) ? text.slice(1, -1).trim() : text;
}
