/** What an agent or the hosted review returned, as the kind of thing it is. */
export type Artifact = ArtifactFacts & ArtifactContent;

export interface ArtifactFacts {
  id: string;
  /** An agent's id, or `corvane` for the console's own hosted answers. */
  author: string;
  /** One line. */
  summary: string;
  createdAt: string;
  proof?: unknown;
  provenance?: unknown;
}

export type ArtifactContent =
  | { kind: "design"; payload: { svg: string } | { html: string } | { imageUrl: string } }
  | { kind: "code"; payload: { diff: string; files?: readonly string[] } }
  | { kind: "report"; payload: ReportPayload }
  /** A page that runs somewhere. */
  | { kind: "rendering"; payload: { url?: string } }
  | { kind: "data"; payload: { json: object } | { table: DataTable } }
  | { kind: "decision"; payload: { prompt: string } }
  | { kind: "document"; payload: { markdown: string; title?: string } }
  | { kind: "prose"; payload: { text: string } };

export type ArtifactKind = ArtifactContent["kind"];

/** The most urgent first. */
export const SEVERITIES = ["P0", "P1", "P2", "P3"] as const;
export type Severity = (typeof SEVERITIES)[number];

export interface Finding {
  severity: Severity;
  title: string;
  /** A file, perhaps with its line. */
  ref?: string;
}

export interface ReportPayload {
  markdown: string;
  findings: readonly Finding[];
  severityCounts?: Readonly<Partial<Record<Severity, number>>>;
}

export interface DataTable {
  columns: readonly string[];
  rows: readonly (readonly string[])[];
}
