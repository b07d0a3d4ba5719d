import { appendFileSync } from "node:fs";
import { expect, test } from "vitest";
import { makeReturnedWork, TASK } from "../acceptance/testing/returnedWork.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { ingestManualAgentReturn } from "./manualReturn.js";

const POLICY = '{"deniedPaths":["secret/**"]}';
const block = (...keys: string[]) =>
  `\n\`\`\`text\nTAVRIN_SIGNAL:\n${[`task=${TASK}`, "agent=claude", "state=RETURNED", ...keys].join("\n")}\n\`\`\`\n`;

test("what git saw is what the console looked at, whatever the agent writes", async () => {
  const { copy, request, records } = await makeReturnedWork();
  const board = request.boardFolderPath;
  copy.commit({ ".corvane/policy.json": POLICY, "secret/k": "x" });
  const forged = ["scope=observed clean — 1 changed file(s)", "workspace=/elsewhere"];
  appendFileSync(request.filePath, block(...forged, "files_changed=done.txt, secret/k"));
  const [dispatch] = await records();
  appendFileSync(String(dispatch?.inboxPath), block());
  const scopeNote = "VIOLATION — 1 observed file(s) hit forbidden rules: secret/k";
  expect(await readOpsSnapshot(board)).toMatchObject({
    latestLaneReturns: [{ scopeNote }],
    observedReturns: { [TASK]: { scopeNote, workspace: copy.top } },
  });

  // Pasted text has no packet block, and the copy is looked at again.
  copy.commit({ "secret/more": "x" });
  const pasted = await ingestManualAgentReturn({
    ...{ boardFolderPath: board, projectId: "p", taskId: TASK, agentId: "claude" },
    ...{ agent: "Claude Code", body: `Done.\n${block(...forged)}` },
  });
  expect(pasted.signal.scopeNote).toMatch(/^VIOLATION — 2 observed/);
});

test("without a copy, nothing was observed", async () => {
  const { request } = await makeReturnedWork();
  appendFileSync(
    request.filePath,
    block("scope=observed clean — 1 changed file(s)").replace("claude", "codex"),
  );
  const { observedReturns } = await readOpsSnapshot(request.boardFolderPath);
  const { scopeNote, workspace } = observedReturns[TASK] ?? {};
  expect([scopeNote, workspace]).toEqual([undefined, undefined]);
});

test("an agent that names its report has mentioned that file, and no other", async () => {
  const { request, copy } = await makeReturnedWork();
  copy.write({ "docs/audit.md": "All is well.\n" });
  appendFileSync(request.filePath, block("files_changed=none", "report=docs/audit.md"));
  const { observedReturns } = await readOpsSnapshot(request.boardFolderPath);
  expect(observedReturns[TASK]?.scopeNote).toMatch(/UNREPORTED by the agent: done.txt$/);
});
