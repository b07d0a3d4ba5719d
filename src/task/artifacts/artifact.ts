import type { ContextProof } from "../../../common/hosted/contextProof.js";
import { isJsonObject, isText, isTextList } from "../../../common/lib/json.js";

/** Something returned by an agent or by the hosted review. Its kind determines its content. */
export type Artifact = ArtifactFacts & ArtifactContent;

interface ArtifactFacts {
  id: string;
  /** The id of an agent, or `corvane` for answers of the hosted service. */
  author: string;
  /** Always one line. */
  summary: string;
  createdAt: string;
  /** Set if only the beginning is included. A sentence that says where the rest is. */
  rest?: string;
  /** What the artifact was made from, signed by the hosted service. */
  proof?: ContextProof;
  provenance?: unknown;
}

export type ArtifactContent =
  | { kind: "design"; payload: DesignPayload }
  | { kind: "code"; payload: { diff?: string; files?: readonly string[] } }
  | { kind: "report"; payload: ReportPayload }
  /** A page running at some address. */
  | { kind: "rendering"; payload: DesignPayload }
  | { kind: "data"; payload: { json?: unknown; table?: DataTable } }
  | { kind: "decision"; payload: { prompt: string; options?: readonly string[] } }
  | { kind: "document"; payload: { markdown: string; title?: string } }
  | { kind: "prose"; payload: { text: string } };

export type ArtifactKind = ArtifactContent["kind"];

/** The first field that isn't empty is used. */
export interface DesignPayload {
  svg?: string;
  html?: string;
  imageUrl?: string;
  url?: string;
  label?: string;
}

/** The most urgent first. */
export const SEVERITIES = ["P0", "P1", "P2", "P3"] as const;
export type Severity = (typeof SEVERITIES)[number];

export interface Finding {
  severity: Severity;
  title: string;
  /** A file, with or without a line number. */
  ref?: string;
}

export interface ReportPayload {
  markdown?: string;
  findings: readonly Finding[];
  severityCounts?: Readonly<Partial<Record<Severity, number>>>;
}

export interface DataTable {
  columns: readonly string[];
  rows: readonly (readonly string[])[];
}

/** Returns a stored artifact only if it is complete. */
export function readStoredArtifact(stored: unknown): Artifact | undefined {
  return isArtifact(stored) ? stored : undefined;
}

function isArtifact(value: unknown): value is Artifact {
  if (!isJsonObject(value) || !isJsonObject(value.payload)) return false;
  const { kind, payload, proof } = value;
  const hasContent = Object.entries(IS_WHOLE).some(([known, isWhole]) => {
    return known === kind && isWhole(payload);
  });
  return (
    hasContent &&
    [value.id, value.author, value.summary, value.createdAt].every(isText) &&
    isAbsentOr(isText, value.rest) &&
    (proof === undefined || isContextProof(proof))
  );
}

function isContextProof(value: unknown): value is ContextProof {
  return (
    isJsonObject(value) &&
    [value.bundleHash, value.injectionId, value.verifyUrl].every(isText) &&
    typeof value.recordCount === "number"
  );
}

type Payload = Readonly<Record<string, unknown>>;

const IS_WHOLE: Readonly<Record<ArtifactKind, (payload: Payload) => boolean>> = {
  design: isDesign,
  rendering: isDesign,
  code: ({ diff, files }) => isAbsentOr(isText, diff) && isAbsentOr(isTextList, files),
  report: ({ markdown, findings, severityCounts }) =>
    isAbsentOr(isText, markdown) &&
    Array.isArray(findings) &&
    findings.every(isFinding) &&
    isAbsentOr(isCounts, severityCounts),
  data: ({ table }) => isAbsentOr(isTable, table),
  decision: ({ prompt, options }) => isText(prompt) && isAbsentOr(isTextList, options),
  document: ({ markdown, title }) => isText(markdown) && isAbsentOr(isText, title),
  prose: ({ text }) => isText(text),
};

function isDesign({ svg, html, imageUrl, url, label }: Payload): boolean {
  return [svg, html, imageUrl, url, label].every((text) => isAbsentOr(isText, text));
}

function isFinding(value: unknown): boolean {
  return (
    isJsonObject(value) &&
    SEVERITIES.some((severity) => severity === value.severity) &&
    isText(value.title) &&
    isAbsentOr(isText, value.ref)
  );
}

function isCounts(value: unknown): boolean {
  return isJsonObject(value) && Object.values(value).every((count) => typeof count === "number");
}

function isTable(value: unknown): boolean {
  return (
    isJsonObject(value) &&
    isTextList(value.columns) &&
    Array.isArray(value.rows) &&
    value.rows.every(isTextList)
  );
}

function isAbsentOr(isRight: (value: unknown) => boolean, value: unknown): boolean {
  return value === undefined || isRight(value);
}
