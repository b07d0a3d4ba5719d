/*
 * Checks that long returns are shortened without losing their kind or their last complete row, and
 * that captureReturn keeps returns apart when their times are equal.
 */
import { expect, test } from "vitest";
import type { AgentSignalRecord } from "../../../common/board/packet/returns.js";
import { projectsStore } from "../../project/projectsStore.js";
import { artifactView } from "../state/artifactView.js";
import { comparedReturn } from "../state/comparedReturns.js";
import { captureReturn, returnArtifact } from "./captureReturn.js";

test("keeps the beginning and the kind of a long return, and says where the rest is", () => {
  // The line has 26 characters, so 40,000 of them make over a million, far beyond the 65,536 that
  // are kept.
  const line = "+the next line of a patch\n";
  const artifact = returnArtifact({
    id: "a",
    author: "codex",
    createdAt: "",
    reportPath: "docs/returns/codex.txt",
    body: `Sorted.\n\`\`\`diff\n+++ b/list.txt\n${line.repeat(40_000)}\`\`\``,
  });
  // The closing fence is lost in the cut, and the text must still count as code.
  expect(artifact).toMatchObject({ kind: "code", payload: { files: ["list.txt"] } });
  expect(artifact.rest).toMatch(/docs\/returns\/codex\.txt$/);
  // Leaves room for one copy of the kept text and its escaped line breaks, but not for two.
  expect(JSON.stringify(artifact).length).toBeLessThan(80_000);
});

test("cuts a long table after a complete row, and says that there are more", () => {
  const table = `| size | price |\n| --- | --- |\n${"| medium | 12 |\n".repeat(20_000)}`;
  const facts = { id: "b", author: "codex", createdAt: "", reportPath: "docs/returns/codex.txt" };
  const artifact = returnArtifact({ ...facts, body: table });
  const rows = artifact.kind === "data" ? artifact.payload.table?.rows : undefined;
  // A cut by length can fall inside a row; a half row would show up here with a missing or
  // shortened cell.
  expect(rows?.at(-1)).toEqual(["medium", "12"]);
  expect(artifactView(artifact).meta).toBe(`table ${rows?.length}×2 · cut short`);
});

test("keeps two returns with the same time apart", () => {
  const { create, get } = projectsStore.getState();
  const { id } = create({ ask: "Sort", workflow: "build" });
  const signal = { at: "2026-03-02T10:00:00.000Z", state: "RETURNED" } as AgentSignalRecord;
  // Both returns carry the same signal, so the second finds its id taken and gets a random
  // addition. With one id for both, the bodies couldn't be told apart.
  for (const body of ["First", "Second"]) {
    const saved = { signal, reportPath: "/board/report.md", eventPath: "" };
    captureReturn(id, { lane: { id: "codex", status: "sent" }, saved, body });
  }
  const ids = get(id)?.chat.flatMap(({ artifact }) => artifact?.id ?? []) ?? [];
  expect(ids.map((each) => comparedReturn(each)?.body)).toEqual(["First", "Second"]);
});
