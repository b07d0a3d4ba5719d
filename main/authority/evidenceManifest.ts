/** Members stand in the order in which they are written. */
export interface EvidenceManifest {
  schemaVersion: 1;
  kind: "corvane.evidence-pack";
  generatedAt: string;
  corvaneVersion: string;
  project: { id: string; name: string; kind: string };
  counts: { missions: number; events: number; authorityEvents: number; chainRecords: number };
  chainHead: string;
  files: { name: string; sizeBytes: number; sha256: string }[];
}
