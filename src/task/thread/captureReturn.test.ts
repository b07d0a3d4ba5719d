/*
 * Gives `returnArtifact` two returns far longer than `KEPT_CHARS`, a fenced patch and plain prose,
 * and checks what is left of each.
 */
import { expect, test } from "vitest";
import { returnArtifact } from "./captureReturn.js";

const REST = "… The rest of this return is in docs/returns/codex.txt";

test("a long return keeps its beginning, what it is, and the way to its rest", () => {
  // 26 characters, so 40,000 repeats make a body of 1,040,000.
  const line = "+the next line of a patch\n";
  const artifact = returnArtifact({
    id: "a",
    author: "codex",
    createdAt: "",
    reportPath: "docs/returns/codex.txt",
    body: `Sorted.\n\`\`\`diff\n+++ b/list.txt\n${line.repeat(40_000)}\`\`\``,
  });
  expect(artifact).toMatchObject({ kind: "code", payload: { files: ["list.txt"] } });
  expect(artifact.payload).toHaveProperty("diff", expect.stringContaining(REST));
  // Above 65,536 because JSON writes each line break as two characters and adds the other fields.
  expect(JSON.stringify(artifact).length).toBeLessThan(80_000);
  const prose = { id: "b", author: "codex", createdAt: "", reportPath: "docs/returns/codex.txt" };
  expect(returnArtifact({ ...prose, body: "x".repeat(1_000_000) }).payload).toMatchObject({
    text: expect.stringContaining(REST),
  });
});
