/*
 * Checks the short size text that `artifactView` derives from each payload, and that
 * `readStoredArtifact` returns undefined for damaged records.
 */
import { expect, it } from "vitest";
import { type Artifact, type ArtifactContent, readStoredArtifact } from "../../project/artifact.js";
import { artifactView } from "./artifactView.js";

/**
 * The content is spread last, so it supplies the matching `kind` and `payload`.
 */
function artifact(content: ArtifactContent): Artifact {
  return { id: "a", author: "codex", summary: "Done", createdAt: "", ...content };
}

/**
 * `as const` keeps "P0" a literal, as the type of a finding demands.
 */
const LEAK = { severity: "P0", title: "Leak" } as const;

// The report with counts is given P1 before P0 and a zero for P3: the text must follow the order
// of severities and leave out zeros.
it.each<[ArtifactContent, string | undefined]>([
  [{ kind: "code", payload: { diff: "+a", files: ["a.ts"] } }, "1 file"],
  [{ kind: "code", payload: { diff: "+a", files: [] } }, "diff"],
  [
    {
      kind: "report",
      payload: { findings: [LEAK, LEAK, LEAK], severityCounts: { P1: 1, P0: 2, P3: 0 } },
    },
    "3 findings · 2P0 · 1P1",
  ],
  [{ kind: "report", payload: { findings: [LEAK] } }, "1 finding"],
  [
    { kind: "data", payload: { table: { columns: ["a", "b", "c"], rows: [[], [], [], []] } } },
    "table 4×3",
  ],
  [{ kind: "data", payload: { json: {} } }, "data"],
  [{ kind: "data", payload: {} }, undefined],
  [{ kind: "decision", payload: { prompt: "Which?", options: ["a"] } }, "1 option"],
])("summarizes %j as %s", (content, meta) => {
  expect(artifactView(artifact(content)).meta).toBe(meta);
});

it("reads only artifacts from the storage that can be shown", () => {
  const whole = artifact({ kind: "report", payload: { findings: [LEAK] } });
  // The round trip through JSON imitates storage, which keeps only plain values.
  expect(readStoredArtifact(JSON.parse(JSON.stringify(whole)))).toEqual(whole);
  for (const damage of [
    { kind: "toString" },
    { payload: { findings: [{ severity: "P9", title: "" }] } },
    { payload: { findings: [], severityCounts: { P0: {} } } },
    { payload: null },
    { summary: 3 },
    { proof: {} },
  ]) {
    // Each damage replaces one field of a valid artifact, so the rejection can only come from that
    // field.
    expect(readStoredArtifact({ ...whole, ...damage })).toBeUndefined();
  }
});
