/*
 * Creates tasks on a fresh temporary board and checks the packet text, the choice of the number,
 * and that a refusal leaves nothing behind. The number must lie above each one found in the queue,
 * the claim records, the inbox, torn logs and the record, so tests plant a number in one place and
 * look at the next file name. The scan of the record and the allocation are also tested alone,
 * with bytes and lists of names instead of a board.
 */
import { mkdir, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { beforeEach, describe, expect, it } from "vitest";
import { currentStateFromMarkdown, packetHeading } from "../../../common/board/packet/packet.js";
import { parseSignalPayloads } from "../../../common/board/packet/signalPayloads.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { eventPathOf } from "../../record/headRecords.js";
import { makeBoard } from "../../record/testing/boards.js";
import { createTaskPacket } from "./createTask.js";
import { allocateTaskId, maxRecordTaskNumber, type TaskIdSources } from "./taskNumbers.js";

let board: string;

beforeEach(async () => {
  board = await makeBoard();
});

const people = { owner: "codex", reviewer: "operator", governor: "operator" };

/**
 * `more` is spread last, so it can replace the folder as well as add fields.
 */
function create(title = "Mend the map", more: object = {}) {
  return createTaskPacket({ folderPath: board, title, objective: "Do it.", ...people, ...more });
}

async function put(file: string, text: string): Promise<void> {
  await mkdir(path.dirname(path.join(board, file)), { recursive: true });
  await writeFile(path.join(board, file), text);
}

it("writes a packet that people and programs can read", async () => {
  const { filePath, filename } = await create(" Mend:\nthe map ", {
    objective: "Two\nlines.\n",
    acceptance: ["It is whole."],
    dontDo: ["- touch the key"],
  });
  // The title " Mend:\nthe map " loses its outer spaces and its line break. The heading keeps the
  // colon, but the file name has only lower-case words and dashes.
  expect(filename).toBe("TASK-0001-mend-the-map.md");
  const text = await readFile(filePath, "utf8");
  // Two forms of time occur, one to the minute and one in ISO form with milliseconds and Z. The
  // dot after the date matches either a space or a T, and the optional group takes the rest.
  expect(text.replace(/\d{4}-\d\d-\d\d.\d\d:\d\d(:\d\d\.\d{3}Z)?/g, "<time>")).toBe(`\
# TASK-0001 - Mend: the map

State: READY
Owner: codex
Reviewer: operator
Governor: operator
Created: <time>

## Objective

Two
lines.

## Scope

- Don't do: touch the key

## Acceptance Criteria

- [ ] It is whole.

## TAVRIN_SIGNAL

\`\`\`text
TAVRIN_SIGNAL:
task=TASK-0001
state=READY
owner=codex
reviewer=operator
action=create_packet
verdict=Packet created from Ostrand Desktop.
next=Assign the work, execute it, then submit for review.
at=<time>
\`\`\`
`);
  // The packet must also be readable by the board's own parsers, with exactly one signal in it.
  expect(parseSignalPayloads(text)).toHaveLength(1);
  expect(packetHeading(text)?.taskId).toBe("TASK-0001");
  expect(currentStateFromMarkdown(text)).toBe("READY");
});

it("gives tasks that are created at the same moment numbers in a row", async () => {
  // The five calls start before any of them has finished, so reading the used numbers and taking
  // one must not overlap between them.
  const created = await Promise.all(["a", "b", "c", "d", "e"].map((title) => create(title)));
  // The order isn't determined, because each call reads the board before it takes its number.
  expect(created.map(({ filename }) => filename.slice(0, "TASK-0000".length)).sort()).toEqual([
    "TASK-0001",
    "TASK-0002",
    "TASK-0003",
    "TASK-0004",
    "TASK-0005",
  ]);
});

describe("the next number is past every one that the board ever used", () => {
  // Each row leaves number 41 in one place only. The forms vary on purpose: lower case, a file
  // that isn't Markdown, no leading zeros, and a torn log that breaks off inside the id.
  it.each([
    ["queue/task-0041-x.txt", ""],
    [".tavrin/adjudication/TASK-0041.json", ""],
    ["inbox/codex/20260301T101500123-TASK-0041-codex-execute.md", ""],
    ["inbox/TASK-41.md", ""],
    [".tavrin/events.jsonl.torn-20260301T101500-0a1b2c", '{"taskId":"TASK-0041'],
  ])("in %s", async (file, text) => {
    await put(file, text);
    expect((await create()).filename).toMatch(/^TASK-0042-/);
  });

  it("on the record, after the packet is gone", async () => {
    const { filePath } = await create();
    const at = new Date().toISOString();
    const dispatch = { id: "d-1", type: "dispatch" as const, at, taskId: "TASK-0001" };
    await appendBoardEventLine(board, dispatch);
    // With the packet gone, the dispatch on the record is what still shows that number 1 was used.
    await rm(filePath);
    expect((await create()).filename).toMatch(/^TASK-0002-/);
  });

  // The escaped row spells taskId and TASK-12. The next gives 0, because "taskid" is another
  // member and the second id is only text inside a string. Leading zeros don't count, so the
  // twenty digits mean 8, while a number of ten digits is passed over. In the last row the highest
  // number, 9, stands behind more than a million bytes and before a smaller one.
  it.each([
    ["a lower-case id", '{"a":{"taskId" : "task-7"}}', 7],
    ["escapes", '{"\\u0074askI\\u0064":"\\u0054\\u0041SK\\u002D\\u00312"}', 12],
    ["other members", '{"taskid":"TASK-7"}\n{"x":"\\"taskId\\":\\"TASK-7\\""}', 0],
    ["long numbers", '{"taskId":"TASK-00000000000000000008"}{"taskId":"TASK-1234567890"}', 8],
    ["long lines", `{"x":"${"\xff".repeat(1_100_000)}","taskId":"TASK-9"}\n{"taskId":"TASK-3"}`, 9],
  ])("reads %s", async (_case, text, number) => {
    // With latin1 each \xff becomes a single byte, which is not valid UTF-8, so the scan has to
    // work on such bytes too.
    expect(await maxRecordTaskNumber(Buffer.from(text, "latin1"), nextTurn)).toBe(number);
  });
});

describe("refusals", () => {
  // The requests get further from row to row, and the first check that fails gives the message.
  // The state is put in capitals before it is checked, so "no" is reported as "NO".
  it.each([
    [null, "createTask: input object required"],
    [{ folderPath: "b" }, "createTask: folderPath must be absolute"],
    [{ folderPath: "/b", title: " " }, "title must be a non-empty string"],
    [
      { folderPath: "/b", title: "x", objective: "y", ...people, state: "no" },
      "Unsupported state: NO",
    ],
  ])("refuses %j", async (request, message) => {
    await expect(createTaskPacket(request)).rejects.toThrow(message);
  });

  it("doesn't change a folder that isn't a board", async () => {
    const folder = await makeFolder();
    await expect(create("x", { folderPath: folder })).rejects.toThrow("isn't a board");
    // The folder must still be empty, so the refusal has to come before any folder is created.
    expect(await readdir(folder)).toEqual([]);
  });

  it("doesn't change a board whose record is missing", async () => {
    await appendBoardEventLine(board, { id: "e", type: "verify", at: "2026-03-02" });
    await rm(eventPathOf(board));
    // The queue is removed as well. If it were there again afterwards, creation would have touched
    // the board before it checked the record.
    await rm(path.join(board, "queue"), { recursive: true });
    await expect(create()).rejects.toThrow("is missing but its head records say it had records");
    expect(await readdir(board)).not.toContain("queue");
  });

  it("creates nothing while it can't tell which numbers are used", async () => {
    await mkdir(path.join(board, ".tavrin"), { recursive: true });
    // The link points to its own name, so reading it fails with ELOOP. That is not the same as a
    // missing folder, which would simply mean that no claims exist.
    await symlink("adjudication", path.join(board, ".tavrin", "adjudication"));
    await expect(create()).rejects.toThrow(
      "No task was created: the board's claim records (.tavrin/adjudication) couldn't be read (ELOOP), so",
    );
    expect(await readdir(path.join(board, "queue"))).toEqual([]);
  });

  const none: TaskIdSources = {
    queueNames: [],
    adjudicationNames: [],
    inboxNames: [],
    tornLogs: [],
    recordHighest: 0,
  };
  it.each([
    [{ queueNames: ["TASK-9999-x", "TASK-1234567890-x"] }, "TASK-10000"],
    [
      { queueNames: ["TASK-999999999-x"], recordHighest: 999_999_999 },
      "the board's record (.tavrin/events.jsonl) names task number 999999999",
    ],
    [
      { inboxNames: ["b/1-TASK-999999999-b-execute.md", "a\u202e/1-TASK-999999999-a-review.md"] },
      "the task instructions inbox/a\ufffd/1-TASK-999999999-a-review.md names",
    ],
  ])("allocates from %j", (sources, expected) => {
    const allocation = allocateTaskId({ ...none, ...sources });
    expect(allocation.ok ? allocation.taskId : allocation.reason).toContain(expected);
  });
});
