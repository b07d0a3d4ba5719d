/*
 * Sends short key lines through the real block parser into returnFromPayload and checks the record
 * that comes out: whom it names as the agent, whether there is a return at all, and what its id
 * depends on. Most cases go through recordOf, which needs just a path within the board and the
 * keys. The paths are compared as text, so none of these files has to exist. The last test
 * concerns report targets and uses no block.
 */
import { expect, test } from "vitest";
import { parseSignalPayloads } from "../../../common/board/packet/signalPayloads.js";
import type { SignalOrigin } from "../signalScan.js";
import {
  reportEvidenceFromSignal,
  reportTargetFromBoardMarkdown,
  returnFromPayload,
} from "./signalRecord.js";

/**
 * Lies below a folder named audits, so looking for that name in the whole path would turn every
 * packet here into a report.
 */
const board = "/work/audits/board";
const inboxFile = "inbox/claude-code/20260301T101500123-TASK-0007-claude-code-execute.md";

/**
 * Null means that a block was found but isn't a return. A text without a block throws instead, so
 * a mistake in a case can't pass for a rejected return.
 */
function recordOf(file: string, keys: string, origin?: SignalOrigin, mtime = "2026-03-02") {
  const [block] = parseSignalPayloads(`TAVRIN_SIGNAL:\n${keys}`);
  if (!block) throw new Error("no block");
  const found = returnFromPayload({
    boardFolderPath: board,
    sourcePath: `${board}/${file}`,
    sourceMtime: new Date(mtime),
    payload: block.payload,
    origin,
  });
  return found?.signal ?? null;
}

// In the second case the folder claude doesn't match claude-code before -execute, so the file name
// yields no dispatch id. In the third, the declared d-1 goes before the id in the name. For
// inbox/notes.md the second path segment is the file itself, hence the agent notes-md.
test.each([
  [inboxFile, "", "claude-code", "dispatch_path", "20260301T101500123-TASK-0007-claude-code"],
  [inboxFile.replace("/claude-code/", "/claude/"), "", "claude", "dispatch_path", undefined],
  [inboxFile, "dispatch_id=d-1", "claude-code", "dispatch_path", "d-1"],
  ["inbox/notes.md", "dispatch_id=d-1", "notes-md", "dispatch_path", "d-1"],
  ["handoffs/FOR-CODEX-NOW.md", "agent=me", "codex", "handoff_path", undefined],
  ["handoffs/notes.md", "owner=Codex One", "Codex One", "declared", undefined],
  ["queue/TASK-0007-x.md", "", "agent", "declared", undefined],
])("%s with %j is from %s", (file, keys, agent, agentAttribution, dispatchId) => {
  expect(recordOf(file, `task=task-0007\n${keys}`)).toMatchObject({
    taskId: "TASK-0007",
    agent,
    agentAttribution,
    dispatchId,
  });
});

test.each([
  ["an id without its prefix", "task=0042", false],
  ["an act of the operator", "task=TASK-1\naction=\u200bAccept\u00ad", false],
  ["a check of the console", "task=TASK-1\naction=verify", true],
  ["a verdict that nobody filled in", "task=TASK-1\nverdict=<short result>", false],
  ["a placeholder behind other words", "task=TASK-1\nverdict=Sorted. <short result>", false],
  ["a choice of States", "task=TASK-1\nstate=READY|BLOCKED", false],
  ["a tag with an attribute", "task=TASK-1\nverdict=Added the missing <img alt> texts", true],
  ["a tag alone", "task=TASK-1\nverdict=<main>\nreport=<docs/report.md>", true],
  ["a comparison", "task=TASK-1\nverdict=a < b, c > d <>", true],
  ["a type and a tag", "task=TASK-1\nverdict=<ul> shows a Map<string, number>", true],
])("%s: %s", (_, keys, isReturn) => {
  expect(recordOf("queue/TASK-1-x.md", keys) !== null).toBe(isReturn);
});

test("a return keeps its id when only its file's time changes", () => {
  // "soon 5" isn't an ISO time, so the record takes the file's time, while the hashed text gets an
  // empty part in its place.
  const keys = "task=TASK-1\nstate=RETURNED\nat=soon 5";
  const first = recordOf("queue/TASK-1-x.md", keys);
  const later = recordOf("queue/TASK-1-x.md", keys, undefined, "2026-03-09");
  expect(first?.at).toBe("2026-03-02T00:00:00.000Z");
  expect(later?.at).toBe("2026-03-09T00:00:00.000Z");
  expect(later?.id).toBe(first?.id);
  // The second at is a valid time and therefore becomes part of the hashed text.
  expect(recordOf("queue/TASK-1-x.md", `${keys}\nat=2026-03-01`)?.id).not.toBe(first?.id);
});

test("what lies in a report folder is evidence, and a board below one is a board", () => {
  const keys = "task=TASK-1\nstate=audited\nagent=codex\ndispatch_id=d-1";
  expect(recordOf("queue/TASK-1-x.md", keys)?.sourceKind).toBe("packet");
  const found = recordOf("queue/Audits/x.md", keys);
  expect(found?.sourceKind).toBe("report");
  expect(found && reportEvidenceFromSignal(found)).toMatchObject({
    id: found?.id,
    type: "report_evidence",
    claimedState: "AUDITED",
    claimedAgent: "codex",
    claimedDispatchId: "d-1",
  });
});

test("knows where reports are written", () => {
  // The more specific field is asked for first, so /b wins although Source stands earlier in the
  // text.
  expect(reportTargetFromBoardMarkdown("Source: /a\nmission source target: /b \n")).toBe("/b");
  expect(reportTargetFromBoardMarkdown("# Source\n")).toBeNull();
});
