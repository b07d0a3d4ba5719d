/*
 * Checks that reading a board puts each return on its record once and moves the packet's State
 * where the return counts. The tests work on real files: they write what an agent would write,
 * read the board, and compare the report, the chained records and the packet's text. Many read a
 * second time, since a return that is taken for new again would show up there as another append.
 * The board and packet variables are shared by the helpers and set afresh before each test.
 */
import { appendFileSync } from "node:fs";
import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import path from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { currentStateFromMarkdown } from "../../../common/board/packet/packet.js";
import { signalBlock } from "../../../common/board/packet/signalBlock.js";
import { sha256 } from "../../platform/sha256.js";
import { fileError } from "../../platform/testing/fileHook.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { realEffects } from "../../record/effects.js";
import { eventPathOf, walkAnchoredEventChain } from "../../record/headRecords.js";
import { appendRecord, makeBoard } from "../../record/testing/boards.js";
import { hookedEffects } from "../../record/testing/fileHook.js";
import { startHolder } from "../../record/testing/secondWriter.js";
import { dispatchOf, pinOf } from "../lanes/testing/chain.js";
import { appendToPacket, changePacketFile } from "../packets/packetFile.js";
import { readEventLinesWithIngestion } from "./ingestion.js";
import { contentOfSources } from "./scannedSignals.js";
import { formerAssigneeReturnFromTrustedRecord } from "./withheldReturn.js";

let board: string;
let packet: string;

beforeEach(async () => {
  board = await makeBoard();
  packet = path.join(board, "queue", "TASK-0007-mend.md");
  // Starts as IN_PROGRESS, so that both a move to RETURNED and a State that was rightly left alone
  // can be seen.
  await writeFile(packet, "# TASK-0007 - Mend\nState: IN_PROGRESS\n");
});

/**
 * Looks up board at each call, so a test that assigns another folder to it reads that one from
 * then on.
 */
const read = (options?: Parameters<typeof readEventLinesWithIngestion>[2]) =>
  readEventLinesWithIngestion(board, eventPathOf(board), options);

/**
 * Counts only what the chain walk accepts. A line that was merely written into the log file
 * doesn't appear here.
 */
async function signalsOnRecord() {
  const { chained } = await walkAnchoredEventChain(eventPathOf(board));
  return chained.filter(({ type }) => type === "agent_signal");
}

async function stateOf(file = packet) {
  return currentStateFromMarkdown(await readFile(file, "utf8"));
}

/** Agents write their blocks without a time. */
const returned = (keys = "agent=codex\nstate=RETURNED") =>
  `\n\`\`\`text\nTAVRIN_SIGNAL:\ntask=TASK-0007\n${keys}\n\`\`\`\n`;

const utf16 = (text: string) => Buffer.from(text.replaceAll("\n", "\r\n"), "utf16le");

describe("a return in the task's packet", () => {
  it("is recorded once, however often the packet changes afterwards", async () => {
    appendFileSync(packet, returned());
    const { report } = await read();
    expect(report).toMatchObject({ complete: true, signalsAppended: 1, filesScanned: 1 });
    expect(await stateOf()).toBe("RETURNED");
    for (let change = 1; change <= 3; change++) {
      appendFileSync(packet, `Note ${change}\n`);
      expect((await read()).report.signalsAppended).toBe(0);
    }
    expect(await signalsOnRecord()).toHaveLength(1);
  });

  // The packet then holds two blocks that differ only in their line endings. Exactly one may count
  // as new: with 0 the second return would be lost, with 2 the first would be recorded twice.
  it("is recorded again when the agent returns again in the same words", async () => {
    appendFileSync(packet, returned().replaceAll("\n", "\r\n"));
    await read();
    await changePacketFile(board, packet, (text) =>
      text.replace("State: RETURNED", "State: IN_PROGRESS"),
    );
    appendFileSync(packet, returned());
    expect((await read()).report.signalsAppended).toBe(1);
    expect(await stateOf()).toBe("RETURNED");
    expect((await read()).report.signalsAppended).toBe(0);
  });

  // The first case leaves a file in two encodings, UTF-8 followed by UTF-16 without a mark. The
  // second is UTF-16 throughout and begins with a mark.
  it.each([
    ["appended", (before: string) => Buffer.concat([Buffer.from(before), utf16(returned())])],
    ["as a whole file", (before: string) => utf16(`\ufeff${before}${returned()}`)],
  ])("is recorded when Windows PowerShell wrote it in UTF-16, %s", async (_, written) => {
    await writeFile(packet, written(await readFile(packet, "utf8")));
    expect((await read()).report.signalsAppended).toBe(1);
    expect(await stateOf()).toBe("RETURNED");
    // The block was written in UTF-16 with CRLF. Once the State has been moved, the file must be
    // readable as UTF-8 and the block must have plain line feeds.
    expect(await readFile(packet, "utf8")).toContain("TAVRIN_SIGNAL:\ntask=TASK-0007\n");
    expect((await read()).report.signalsAppended).toBe(0);
  });

  it("is read behind lines of all encodings, which ten changes of State leave as they are", async () => {
    // The first line is UTF-8 but full of NUL characters, so zero bytes alone must not make it
    // pass for UTF-16. The others are UTF-16, Latin-1 and UTF-8 with umlauts.
    const lines = [
      Buffer.from("M\0src/a.ts\0A\0src/b.ts\0\n"),
      utf16("Größe — geprüft.\n"),
      Buffer.from("Gr\xf6\xdfe\n", "latin1"),
      Buffer.from("Größe geprüft.\n"),
    ];
    for (let change = 0; change < 10; change += 1) {
      appendFileSync(packet, lines[change % lines.length] ?? "");
      await changePacketFile(board, packet, (text) =>
        text.replace(/^State: .*/m, change % 2 === 0 ? "State: READY" : "State: IN_PROGRESS"),
      );
    }
    // Ten changes over four lines append each line twice and then the first two again, hence two
    // rounds and a rest. The last change has the odd number 9, which leaves State at IN_PROGRESS.
    // The UTF-16 line keeps its CRLF.
    const list = "M\0src/a.ts\0A\0src/b.ts\0\n";
    const round = `${list}Größe — geprüft.\r\nGröße\nGröße geprüft.\n`;
    const rest = `${list}Größe — geprüft.\r\n`;
    expect(await readFile(packet, "utf8")).toBe(
      `# TASK-0007 - Mend\nState: IN_PROGRESS\n${round}${round}${rest}`,
    );
    appendFileSync(packet, returned());
    expect((await read()).report.signalsAppended).toBe(1);
    expect(await stateOf()).toBe("RETURNED");
  });

  // The block names TASK-0008 in a file named after TASK-0007. The third heading has no task id at
  // all, and the last one follows a byte order mark; neither may let the foreign block in.
  it.each(["# TASK-0007 - Mend", "# TASK-0007: Mend", "# Mend", "\ufeff# TASK-0007 - Mend"])(
    "counts only for its own task, headed %j",
    async (heading) => {
      await writeFile(packet, `${heading}\n${returned().replace("TASK-0007", "TASK-0008")}`);
      expect((await read()).report.signalsAppended).toBe(0);
    },
  );

  it("waits for the operator when it names a dispatch, even the right one", async () => {
    const dispatch = dispatchOf("TASK-0007", "codex", { packetPath: packet });
    // The dispatch has to be on the record before the read. Otherwise the return would be withheld
    // for naming an unknown dispatch, and the test would say nothing about the right one.
    await appendBoardEventLine(board, dispatch);
    appendFileSync(packet, returned(`agent=codex\nstate=RETURNED\ndispatch_id=${dispatch.id}`));
    await read();
    const withheld = (await signalsOnRecord()).map((record) =>
      formerAssigneeReturnFromTrustedRecord(record, 2),
    );
    expect(withheld).toMatchObject([
      { state: "NEEDS_OPERATOR", originalState: "RETURNED", assignmentRecordId: dispatch.id },
    ]);
    expect(await stateOf()).toBe("IN_PROGRESS");
  });

  it("is distinguished from the console's own blocks, which change no State", async () => {
    await changePacketFile(board, packet, () => "# TASK-0007 - Mend\nState: READY\n");
    const own = signalBlock({ taskId: "TASK-0007", state: "READY", action: "verify" });
    await changePacketFile(board, packet, (text) => appendToPacket(text, own));
    // The console's block is recorded like others, so one append is expected; what it must not do
    // is count as an arrival.
    expect((await read()).report.signalsAppended).toBe(1);
    expect(await stateOf()).toBe("READY");
  });
});

it("takes in the returns of many copies in several passes, each only once", async () => {
  const taskIds = Array.from({ length: 6 }, (_, index) => `TASK-010${index}`);
  for (const taskId of taskIds) {
    const pin = pinOf(path.join(board, "gone-worktrees", taskId));
    await appendBoardEventLine(board, dispatchOf(taskId, "codex", { pin }));
    const file = path.join(board, "queue", `${taskId}-mend.md`);
    await writeFile(file, `# ${taskId} - Mend\n${returned().replace("TASK-0007", taskId)}`);
  }
  const appended = async (lookingMs?: number) => {
    const { report } = await read(lookingMs === undefined ? {} : { lookingMs });
    return [report.signalsAppended, report.complete];
  };
  // Each task has its own lane, and the first four looks begin whatever the time limit. With 0 ms
  // the fifth and sixth are put off, which gives 4 and an incomplete report; the next pass takes
  // the other 2.
  expect(await appended(0)).toEqual([4, false]);
  expect(await appended()).toEqual([2, true]);
  expect(await appended()).toEqual([0, true]);
  expect((await signalsOnRecord()).map(({ taskId }) => taskId).sort()).toEqual(taskIds);
});

it("moves the dispatched packet for a return in the dispatch's own instruction file", async () => {
  const dispatch = dispatchOf("TASK-0007", "codex", { packetPath: packet });
  await appendBoardEventLine(board, dispatch);
  const folder = path.join(board, "inbox", "codex");
  await mkdir(folder, { recursive: true });
  // The text names neither agent nor dispatch. The agent comes from the folder and the dispatch id
  // from the file name, which is why this return is accepted while one that only claims them in a
  // packet is withheld.
  await writeFile(path.join(folder, `${dispatch.id}-execute.md`), returned("state=AUDITED"));
  const { walk, recentLines } = await read();
  expect(await signalsOnRecord()).toMatchObject([
    { agent: "codex", dispatchId: dispatch.id, state: "AUDITED" },
  ]);
  // The packet gets a State of its own for an arrival, not the word AUDITED that the agent wrote.
  expect(await stateOf()).toBe("RETURNED_UNREVIEWED");
  expect(recentLines).toEqual(walk.chained);
  expect(walk).toMatchObject({ anchorValid: true, length: 2 });
});

it("recognises the same text as a new return after a new dispatch", async () => {
  const handoff = path.join(board, "handoffs", "FOR-CODEX-NOW.md");
  // The file is overwritten each time with the same block. Only the dispatch id above it changes,
  // so the second write is a new return and the third is not: 2 records from 3 writes.
  for (const dispatch of ["d-1", "d-2", "d-2"]) {
    await writeFile(handoff, `Dispatch ID: ${dispatch}\n${returned("state=RETURNED")}`);
    await read();
  }
  expect(await signalsOnRecord()).toHaveLength(2);
});

it("records many returns in portions, between which others get the lock", async () => {
  const blocks = Array.from({ length: 250 }, (_, index) => returned(`agent=a\nnext=${index}`));
  appendFileSync(packet, blocks.join(""));
  // A clock that stands still never reaches the deadline, so only the limit of 200 records can end
  // the pass. Of 250 returns, 50 remain for the next one.
  const clock = () => 0;
  const first = await read({ clock });
  expect(first.report).toMatchObject({ complete: false, signalsAppended: 200 });
  expect(first.report.deferrals).toMatchObject([{ axis: "appends", limit: 200, deferred: 50 }]);
  const other = await startHolder(board);
  other.stdin.end();
  expect((await read({ clock })).report).toMatchObject({ complete: true, signalsAppended: 50 });
  expect((await signalsOnRecord()).length).toBe(250);
});

it("stops after the append that used up its time", async () => {
  appendFileSync(packet, returned("agent=a\nnext=1") + returned("agent=a\nnext=2"));
  let now = 0;
  // The first call gives 1500 and sets the deadline to 3000. The second, after the first append,
  // gives 3000 and ends the pass. An additional call of the clock in the ingestion would shift
  // these numbers.
  const { report } = await read({ clock: () => (now += 1500) });
  expect(report).toMatchObject({ signalsAppended: 1, complete: false });
  expect(report.deferrals[0]?.detail).toContain("appended 1 agent signal(s) before its 1500 ms");
});

it("recognises its returns after the board was moved", async () => {
  appendFileSync(packet, returned());
  await read();
  // The new board folder is itself called queue, so the packet's path contains that name twice.
  // Recognising the return must not depend on where the board lies or on the first match of the
  // name.
  const elsewhere = path.join(await makeFolder("moved-"), "queue");
  await rename(board, elsewhere);
  board = elsewhere;
  expect((await read()).report).toMatchObject({ filesScanned: 1, signalsAppended: 0 });
});

it.each([
  ["signal-638ae390f505b99aa2a903a9", "/old/queue/board/queue/TASK-0007-mend.md"],
  ["signal-14cc9ba144e472082466ed03", "C:\\old\\board\\queue\\TASK-0007-mend.md"],
])(
  "recognises a return that an earlier version recorded in another folder as %s",
  async (...old) => {
    const [id, sourcePath] = old;
    const record = { id, type: "agent_signal" as const, taskId: "TASK-0007", at: "2026-03-02" };
    await appendBoardEventLine(board, { ...record, agent: "codex", state: "RETURNED", sourcePath });
    appendFileSync(packet, returned());
    expect((await read()).report.signalsAppended).toBe(0);
  },
);

it("recognises returns on lines from before the chain", async () => {
  appendFileSync(packet, returned());
  await read();
  const log = eventPathOf(board);
  const [line = ""] = (await readFile(log, "utf8")).split("\n");
  // Removes the chain's three fields and keeps the rest, including the id by which the return can
  // be recognised.
  const { chainPrev, chainPosition, chainHash, ...old } = JSON.parse(line);
  // The record of a board from before the chain.
  await writeFile(log, `${JSON.stringify(old)}\n`);
  const { report, recentLines } = await read();
  expect(report.signalsAppended).toBe(0);
  expect(recentLines).toEqual([old]);
});

// A chained record comes first, so the inserted line follows the start of the chain and can't pass
// for an old line from before it. Its bare id must not suppress the real return.
it("records a return although somebody inserted its id into the log", async () => {
  await appendRecord(board, "e-1");
  appendFileSync(packet, returned());
  const content = await readFile(packet, "utf8");
  const facts = { sha256: sha256(content), reportTarget: null };
  const file = { path: packet, mtimeMs: 0, content, origin: "board" as const, ...facts };
  const { returns } = await contentOfSources(board, [file]);
  appendFileSync(eventPathOf(board), `${JSON.stringify({ id: returns[0]?.signal.id })}\n`);
  expect((await read()).report.signalsAppended).toBe(1);
  expect((await read()).report.signalsAppended).toBe(0);
});

it.each(["EROFS", "ENOSPC", "EACCES"])("shows a board that can't be written: %s", async (code) => {
  await appendRecord(board, "e-1");
  appendFileSync(packet, returned());
  const effects = hookedEffects(
    ({ file }) => {
      // Fails the lock's temporary file only. The log stays readable, so the board can still be
      // shown without the lock.
      if (file.includes("append.lock.tmp")) throw fileError(code);
    },
    { ...realEffects, pause: async () => {}, elapsed: () => (now += 1000) },
  );
  // The elapsed function above uses this variable but runs only during the read. Called before
  // this line, it would throw a ReferenceError.
  let now = 0;
  const { walk, recentLines, report } = await read({ effects });
  expect([walk.anchorValid, recentLines]).toMatchObject([true, [{ id: "e-1" }]]);
  expect(report).toMatchObject({ complete: false, notTakenIn: expect.any(String) });
  // Without the failing effects, the same return is recorded: the failed pass must not have marked
  // it as done.
  expect((await read()).report.signalsAppended).toBe(1);
});

it("applies returns that were recorded before a failed append", async () => {
  const second = path.join(board, "queue", "TASK-0008-more.md");
  await writeFile(second, "# TASK-0008 - More\nState: IN_PROGRESS\n");
  appendFileSync(packet, returned());
  appendFileSync(second, returned().replace("TASK-0007", "TASK-0008"));
  let asked = 0;
  // The first call sets the deadline and the second follows the first append, so the damage hits
  // exactly when one return is recorded and the other isn't.
  const clock = () => {
    // Damages the record between the two appends.
    if (++asked === 2) appendFileSync(eventPathOf(board), "{broken}\n");
    return 0;
  };
  await expect(read({ clock })).rejects.toThrow();
  const states = [await stateOf(), await stateOf(second)];
  // Which packet is read first doesn't matter here, so the states are sorted. One return was
  // applied despite the rejection, and the other packet kept its State.
  expect(states.sort()).toEqual(["IN_PROGRESS", "RETURNED"]);
});
