import type { ContextProof } from "../../common/hosted/contextProof.js";
import { isJsonObject, isText, isTextList } from "../../common/lib/json.js";
import {
  type Check,
  isNumber,
  listOf,
  objectOf,
  oneOf,
  optional,
} from "../../common/lib/typeChecks.js";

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
  if (!isJsonObject(value) || !hasFacts(value)) return false;
  const { kind, payload } = value;
  return Object.entries(HAS_PAYLOAD).some(([known, isRight]) => known === kind && isRight(payload));
}

const hasFacts = objectOf<Omit<ArtifactFacts, "provenance">>({
  id: isText,
  author: isText,
  summary: isText,
  createdAt: isText,
  rest: optional(isText),
  proof: optional(
    objectOf<ContextProof>({
      bundleHash: isText,
      injectionId: isText,
      verifyUrl: isText,
      recordCount: isNumber,
    }),
  ),
});

const isDesign = objectOf<DesignPayload>({
  svg: optional(isText),
  html: optional(isText),
  imageUrl: optional(isText),
  url: optional(isText),
  label: optional(isText),
});

type PayloadOf<Kind extends ArtifactKind> = Extract<ArtifactContent, { kind: Kind }>["payload"];

const HAS_PAYLOAD: { readonly [Kind in ArtifactKind]: Check<PayloadOf<Kind>> } = {
  design: isDesign,
  rendering: isDesign,
  code: objectOf({ diff: optional(isText), files: optional(isTextList) }),
  report: objectOf<ReportPayload>({
    markdown: optional(isText),
    findings: listOf(
      objectOf<Finding>({ severity: oneOf(...SEVERITIES), title: isText, ref: optional(isText) }),
    ),
    severityCounts: optional(isCounts),
  }),
  data: objectOf({
    json: (_value): _value is unknown => true,
    table: optional(objectOf<DataTable>({ columns: isTextList, rows: listOf(isTextList) })),
  }),
  decision: objectOf({ prompt: isText, options: optional(isTextList) }),
  document: objectOf({ markdown: isText, title: optional(isText) }),
  prose: objectOf({ text: isText }),
};

function isCounts(value: unknown): value is Partial<Record<Severity, number>> {
  return isJsonObject(value) && Object.values(value).every(isNumber);
}
