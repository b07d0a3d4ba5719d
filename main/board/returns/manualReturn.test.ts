/*
 * Exercises pasting a return from start to finish against a board folder on disk, then reading
 * saved reports back. Before each test a new board gets one packet in State BLOCKED, so any move
 * of the task shows up in that file. The paste finds the packet only through a dispatch on the
 * record, so tests that expect a move append the dispatch first. The second group leaves the
 * packet aside and checks which paths a report may be read from, and how much of it.
 */
import { mkdir, readdir, readFile, rename, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { currentStateFromMarkdown } from "../../../common/board/packet/packet.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { makeBoard } from "../../record/testing/boards.js";
import { dispatchOf } from "../lanes/testing/chain.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { readEventLinesWithIngestion } from "./ingestion.js";
import { ingestManualAgentReturn, pastedTextOf } from "./manualReturn.js";
import { readReturnReportBody } from "./returnReport.js";

/**
 * The helpers read this when they are called, so a test that moves the board only has to assign
 * the new path.
 */
let board: string;
let packet: string;

beforeEach(async () => {
  board = await makeBoard();
  packet = path.join(board, "queue", "TASK-0007-mend.md");
  await writeFile(packet, "# TASK-0007 - Mend\nState: BLOCKED\n");
});

/**
 * Has to equal the id of the record that dispatchOf builds, since the withheld paste below is
 * expected to point to it.
 */
const dispatchId = "20260302T090503000-TASK-0007-claude";
const dispatch = () =>
  appendBoardEventLine(board, dispatchOf("TASK-0007", "claude", { packetPath: packet }));

/**
 * The lower-case task id is deliberate: records, file names and headings are still expected to say
 * TASK-0007. Each test overrides just the fields it is about.
 */
const paste = (changes: object = {}) =>
  ingestManualAgentReturn({
    boardFolderPath: board,
    projectId: "map",
    taskId: "task-0007",
    agentId: "claude",
    agent: "Claude Code",
    body: "\nI mended it.\n\nAll of it.\n",
    ...changes,
  });

const stateNow = async () => currentStateFromMarkdown(await readFile(packet, "utf8"));

describe("a pasted return", () => {
  it("is kept whole, recorded, and moves a blocked task", async () => {
    await dispatch();
    const { reportPath, signal } = await paste();
    // The trim is needed because the report puts line breaks between its headings and the text,
    // and pastedTextOf leaves them in.
    expect(pastedTextOf(await readFile(reportPath, "utf8")).trim()).toBe(
      "I mended it.\n\nAll of it.",
    );
    expect(path.relative(board, reportPath)).toMatch(
      /^\.tavrin\/manual-returns\/TASK-0007-claude-\d{8}T\d{6}-[0-9a-f]{6}\.md$/,
    );
    // No dispatch_id line appears because this paste names no dispatch. The verdict is the two
    // paragraphs of the text joined into one line.
    expect(await readFile(reportPath, "utf8")).toBe(`# TASK-0007 - Claude Code return

Project: map
Agent: Claude Code (claude)
Captured: ${signal.at}
Source: Ostrand manual/bridge return ingestion

## Agent Output

I mended it.

All of it.

## Ostrand Captured Signal

\`\`\`text
TAVRIN_SIGNAL:
task=TASK-0007
agent=claude
state=RETURNED_UNREVIEWED
action=manual_return
verdict=I mended it. All of it.
report=${reportPath}
next=Operator reviews this return in Ostrand.
at=${signal.at}
\`\`\`
`);
    expect(await stateNow()).toBe("RETURNED_UNREVIEWED");
    const { chained } = await walkAnchoredEventChain(eventPathOf(board));
    // The round trip through JSON drops undefined members, which a line on disk can't hold and
    // toMatchObject would otherwise look for.
    expect(chained.at(-1)).toMatchObject(JSON.parse(JSON.stringify(signal)));
    // Nobody is told that these are the agent's words.
    const { recentSignals, latestLaneReturns } = await readOpsSnapshot(board);
    expect([recentSignals[0]?.next, latestLaneReturns[0]?.next]).toEqual([undefined, undefined]);
    // The saved report contains a signal block of its own, yet reading the record with ingestion
    // must not add the same return a second time.
    const read = await readEventLinesWithIngestion(board, eventPathOf(board));
    expect(read.report.signalsAppended).toBe(0);
  });

  it("takes the first block that returns the task, and the operator's word for its agent", async () => {
    await dispatch();
    const block = (keys: string) => `TAVRIN_SIGNAL:\n${keys}\n\n`;
    // The first block names another task and the next two carry the actions accept and verify, so
    // the fourth is taken, although it names codex.
    const body =
      block("task=TASK-0008\nstate=BLOCKED") +
      block("task=TASK-0007\naction=accept") +
      block("task=TASK-0007\naction=verify\nstate=IN_PROGRESS") +
      block(`task=TASK-0007\nagent=codex\nstate=AUDITED\ndispatch_id=${dispatchId}`);
    // The state given here is ignored, because the text has a block for the task.
    const { signal } = await paste({ body, state: "BLOCKED" });
    expect(signal).toMatchObject({ agent: "claude", state: "AUDITED", dispatchId });
    // The record keeps the claimed AUDITED, while the packet only gets RETURNED_UNREVIEWED.
    expect(await stateNow()).toBe("RETURNED_UNREVIEWED");
  });

  it("takes no markup for a verdict, unless there is nothing else", async () => {
    const drawing = "<svg viewBox='0 0 9 9'><text>Buy</text></svg>";
    expect((await paste({ body: `I drew it.\n${drawing}` })).signal.verdict).toBe("I drew it.");
    expect((await paste({ body: drawing })).signal.verdict).toBe(drawing);
    // Without the marker line this is no signal block, so its verdict key isn't read and both
    // lines count as ordinary words.
    const withoutFirstLine = "task=TASK-0007\nverdict=I drew it.";
    expect((await paste({ body: withoutFirstLine })).signal.verdict).toBe(
      "task=TASK-0007 verdict=I drew it.",
    );
  });

  it("moves the task even when it is withheld", async () => {
    await dispatch();
    // The named dispatch isn't on the record. The return is therefore withheld, and the packet is
    // found through the task's own dispatch instead.
    const { signal } = await paste({ dispatchId: "an-old-one" });
    expect(signal).toMatchObject({ state: "NEEDS_OPERATOR", assignmentRecordId: dispatchId });
    expect(await stateNow()).toBe("RETURNED_UNREVIEWED");
  });

  it("leaves the packet alone while no dispatch names it", async () => {
    await paste();
    expect(await stateNow()).toBe("BLOCKED");
  });

  // Each row spoils one field of a valid request. The messages may be shortened, since toThrow
  // accepts a part of the text.
  it.each([
    [{ boardFolderPath: "b" }, "ingestManualAgentReturn: boardFolderPath must be absolute"],
    [{ taskId: "0007" }, "ingestManualAgentReturn: taskId must look like TASK-0000"],
    [{ body: " " }, "body must be a non-empty string"],
    [{ agentId: "Claude" }, "ingestManualAgentReturn: agentId must be the exact configured"],
    [{ agentId: "nobody" }, "ingestManualAgentReturn: nobody is not a configured agent id"],
    [
      { agent: "Codex" },
      "ingestManualAgentReturn: agent Codex does not match configured id claude",
    ],
  ])("is refused with %j", async (changes, message) => {
    await expect(paste(changes)).rejects.toThrow(message);
    // All checks come before the folder is made, so a refused paste leaves nothing behind.
    expect(await readdir(path.join(board, ".tavrin"))).not.toContain("manual-returns");
  });
});

describe("a return's report", () => {
  const read = (reportPath: string, missionSourceRoot?: string) =>
    readReturnReportBody({ boardFolderPath: board, reportPath, missionSourceRoot });

  it("is found again after the board was moved", async () => {
    await dispatch();
    await paste();
    const moved = path.join(await makeFolder(), "board");
    await rename(board, moved);
    board = moved;
    const { chained } = await walkAnchoredEventChain(eventPathOf(board));
    // The recorded path is absolute and still names the old folder, which no longer exists.
    expect(await read(String(chained.at(-1)?.report))).toMatchObject({ ok: true });
  });

  it("is read up to its first 64 KiB, from the board before the task's source", async () => {
    const source = await makeFolder();
    // One character more than 65,536, so the body is cut and marked as truncated. The file b.md
    // has exactly 65,536 and counts as complete.
    await writeFile(path.join(board, "a.md"), "x".repeat(65_537));
    await writeFile(path.join(source, "a.md"), "other");
    await writeFile(path.join(source, "b.md"), "y".repeat(65_536));
    expect(await read("a.md", source)).toEqual({
      ok: true,
      path: path.join(board, "a.md"),
      body: "x".repeat(65_536),
      truncated: true,
    });
    expect(await read("b.md", source)).toMatchObject({ ok: true, truncated: false });
    // Without a source root only the board is allowed, so even an existing file elsewhere is
    // refused.
    expect(await read(path.join(source, "b.md"))).toMatchObject({ ok: false });
  });

  it("is read if it is a text, also as PowerShell writes it, and no picture", async () => {
    const said = "Grüße\r\nSorted.\r\n";
    // The byte order mark at the start stays in the body that is returned.
    await writeFile(path.join(board, "a.txt"), `\ufeff${said}`, "utf16le");
    await writeFile(path.join(board, "a.png"), "\x89PNG\r\n\x1a\n\0\0\0\rIHDR", "latin1");
    expect(await read("a.txt")).toMatchObject({ ok: true, body: `\ufeff${said}` });
    expect(await read("a.png")).toMatchObject({ ok: false });
    // Zero characters alone don't turn a text into a binary file.
    await writeFile(path.join(board, "a.md"), "`git diff -z` says M\0list.txt\0");
    expect(await read("a.md")).toMatchObject({ ok: true });
  });

  it("is never a file outside, however the path gets there", async () => {
    const outside = await makeFolder();
    await writeFile(path.join(outside, "private.md"), "secret");
    await symlink(path.join(outside, "private.md"), path.join(board, "link.md"));
    await symlink(outside, path.join(board, "folder"));
    // This folder does lie in the board, but a path beginning with two dots is expected to be
    // refused as well.
    await mkdir(path.join(board, "..notes"), { recursive: true });
    await writeFile(path.join(board, "..notes", "a.md"), "x");
    const paths = ["link.md", "folder/private.md", "..notes/a.md", "queue", ".", "../x"];
    for (const reportPath of [...paths, path.join(outside, "private.md")]) {
      expect(await read(reportPath)).toEqual({
        ok: false,
        error:
          "report path does not resolve to a readable file under the board folder or mission source root",
      });
    }
    // The task's source contains both the board and the link's target.
    const both = path.dirname(board);
    expect(await read("link.md", both)).toMatchObject({ ok: true, body: "secret" });
    expect(await readReturnReportBody(null)).toEqual({ ok: false, error: "input object required" });
  });
});
