/*
 * Checks the note about which files git saw change in an agent's copy, from the agent's return to
 * the text that the board shows. Most tests start from `makeReturnedWork`, change the copy with
 * git, and then bring a return in by appending a signal block to a file or by pasting text. The
 * note is read from a board snapshot or from the pasted return's own signal. Order matters here:
 * git compares the copy as it stands when the return is looked at, so commits meant to count must
 * come before that look.
 */
import { appendFileSync } from "node:fs";
import { expect, test } from "vitest";
import { filesSeenChanged } from "../../../common/board/packet/returns.js";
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
  // Both lines contradict the copy: the forged scope claims a clean result, and the workspace
  // names another folder. The expected note and `copy.top` show that neither is taken over.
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

test.each<[begins: string, policy: object | null, count: number]>([
  ["observed 1", null, 1],
  ["observed 0", null, 0],
  ["observed clean", { allowedPaths: ["**"] }, 1],
  ["out-of-scope", { allowedPaths: [".corvane/**"] }, 1],
  ["VIOLATION", { deniedPaths: ["done.txt"] }, 1],
])("a note that begins with “%s” tells how many files there are", async (...row) => {
  const [begins, policy, count] = row;
  const { request, copy } = await makeReturnedWork();
  if (policy) copy.commit({ ".corvane/policy.json": JSON.stringify(policy) });
  // Works because this row has no policy: the last commit is then the one with `done.txt`. With a
  // policy, the reset would drop the policy's commit instead.
  if (count === 0) copy.git("reset", "--quiet", "--hard", "HEAD~1");
  appendFileSync(request.filePath, block());
  const { observedReturns } = await readOpsSnapshot(request.boardFolderPath);
  const { scopeNote = "" } = observedReturns[TASK] ?? {};
  // The count is that of the files the note is about. A committed policy file isn't among them, as
  // “observed clean” still expects 1.
  expect([scopeNote.slice(0, begins.length), filesSeenChanged(scopeNote)]).toEqual([begins, count]);
});

// Unknown must stay distinct from 0 files. The 20 in the second note is a duration and must not be
// read as a count.
test.each(["not observed", "could not observe — git took 20 s", undefined])(
  "a note such as “%s” can't tell",
  (note) => expect(filesSeenChanged(note)).toBeUndefined(),
);

test("without a copy, nothing was observed", async () => {
  const { request } = await makeReturnedWork();
  // No copy is known for this agent and its block has no `files_changed`, so the note is undefined
  // rather than “not observed”.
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
  // “none” is still a list, with one name that matches no file, so the comparison takes place.
  // Without the key, nothing would be called unreported.
  appendFileSync(request.filePath, block("files_changed=none", "report=docs/audit.md"));
  const { observedReturns } = await readOpsSnapshot(request.boardFolderPath);
  expect(observedReturns[TASK]?.scopeNote).toMatch(/UNREPORTED by the agent: done.txt$/);
});

/** The agent changes `done.txt` before its first return, and two more files before its second. */
test.each<[what: string, first: string[], second: string[], unreported: string | undefined]>([
  ["its first round", ["files_changed=done.txt"], ["files_changed=a.txt, b.txt"], undefined],
  ["one file of two", ["files_changed=done.txt"], ["files_changed=a.txt"], "b.txt"],
  ["nothing at first", [], ["files_changed=a.txt, b.txt"], "done.txt"],
  ["a part", ["files_changed=x.txt, …+9 more"], ["files_changed=a.txt, b.txt"], undefined],
  [
    "as another",
    ["agent=codex", "files_changed=done.txt"],
    ["files_changed=a.txt"],
    "b.txt, done.txt",
  ],
])("an agent's earlier return has named %s", async (_, first, second, unreported) => {
  const { request, copy } = await makeReturnedWork();
  const comesBack = async (keys: readonly string[]) => {
    const isOther = keys.some((key) => key.startsWith("agent="));
    // Removes the default agent line, so that the block names one agent.
    const text = isOther ? block(...keys).replace("agent=claude\n", "") : block(...keys);
    appendFileSync(request.filePath, text);
    return (await readOpsSnapshot(request.boardFolderPath)).observedReturns[TASK]?.scopeNote;
  };
  // This snapshot must come before the next commit, so that the first return is on the board while
  // `done.txt` is the only change.
  await comesBack(["verdict=First.", ...first]);
  copy.commit({ "a.txt": "a\n", "b.txt": "b\n" });
  const note = (await comesBack(["verdict=Second.", ...second])) ?? "";
  expect(note).toMatch(/^observed 3 changed/);
  // Without an UNREPORTED part, the match is null and the result undefined, as in the first row:
  // `done.txt` comes from the first list, `a.txt` and `b.txt` from the second. Another agent's
  // list doesn't help, so `done.txt` is missing again in the last row.
  expect(/UNREPORTED by the agent: (.*)$/.exec(note)?.[1]).toBe(unreported);
});

test("the old names of renamed files come last, and only as many as there is room for", async () => {
  const { request, shop, copy } = await makeReturnedWork();
  // One more than the 40 names that a note lists. Each file's text is its own name, so git can
  // pair every old file with its new one.
  const names = Array.from({ length: 41 }, (_, n) => `old/${n}`);
  shop.commit(Object.fromEntries([...names, "unused"].map((name) => [name, `${name}\n`])));
  copy.git("merge", "--quiet", "--no-edit", "main");
  copy.git("mv", "old", "new");
  copy.git("rm", "--quiet", "unused");
  copy.commit({});
  const moved = names.map((name) => name.replace("old", "new"));
  appendFileSync(request.filePath, block(`files_changed=done.txt, ${moved.join(", ")}`));
  const { observedReturns } = await readOpsSnapshot(request.boardFolderPath);
  // Unreported are `unused` and 41 old names. The deleted file goes first and 39 old names fill
  // the 40 places. The end of the pattern also rules out a “(+2 more)”.
  expect(observedReturns[TASK]?.scopeNote).toMatch(/agent: unused(?:, old\/\d+){39}$/);
});

test("the second of two pasted returns is judged by both lists", async () => {
  const { request, copy } = await makeReturnedWork();
  const paste = async (list: string) => {
    const { signal } = await ingestManualAgentReturn({
      ...{ boardFolderPath: request.boardFolderPath, projectId: "p", taskId: TASK },
      ...{ agentId: "claude", agent: "Claude Code", body: `Done.\n${block(list)}` },
    });
    return signal.scopeNote;
  };
  // Must be finished before the second paste, whose note depends on this list: `done.txt` is named
  // here and `a.txt` there, which leaves `b.txt`.
  await paste("files_changed=done.txt");
  copy.commit({ "a.txt": "a\n", "b.txt": "b\n" });
  expect(await paste("files_changed=a.txt")).toMatch(/UNREPORTED by the agent: b.txt$/);
});
