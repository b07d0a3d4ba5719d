/*
 * Runs agent output and packet files through the whole intake of a return, and checks the lane it
 * reports and the text the packet has afterwards. Before each test a temporary folder gets a new
 * packet; the test then changes `output` or files and calls `ingest`, which feeds the output to
 * PrintedReturn and hands the result to ingestRunReturn. The order matters, because `ingest` reads
 * `output` at the moment of the call. A few tests drive PrintedReturn or the block scanner
 * directly, without a packet file.
 */
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { measureProcessorTime } from "../../../common/lib/testing/processorTime.js";
import type { RunStatus } from "../../../common/runs/runs.js";
import { canonicalRunReturn } from "./canonicalReturn.js";
import { PrintedReturn } from "./printedReturn.js";
import { ingestRunReturn, printedReturnReader } from "./runReturn.js";
import { SignalBlockScanner, signalBlocks } from "./signalBlocks.js";

/**
 * Without its verdict line this is refused as having nothing to say. Tests cut it by position, so
 * the order counts: slice(0, 2) leaves the marker and the task, slice(0, 3) also the state.
 */
const GOOD = ["TAVRIN_SIGNAL:", "task=TASK-0007", "state=RETURNED", "verdict=Done"];
const PACKET = "# TASK-0007 — Sort the list\nState: IN_PROGRESS\n\nText.\n";

let folder: string;
let packet: string;
let output: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ostrand-return-"));
  packet = join(folder, "TASK-0007-sort-the-list.md");
  output = "# Ostrand run x\n\n";
  writeFileSync(packet, PACKET);
});

// After a kept return, `keepInPacket` goes on looking at the packet in the background for a few
// hundred milliseconds. If the folder is gone by then, its catch drops the error.
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const fenced = (...lines: string[]) => `\n\`\`\`text\n${lines.join("\n")}\n\`\`\`\n`;
const ingest = (
  stagedPacketPath: string | null = null,
  atStart = PACKET,
  { agent = "codex", status = "exited" as RunStatus } = {},
) => {
  const run = { boardFolderPath: folder, taskId: "TASK-0007", agent, status };
  const printed = new PrintedReturn(printedReturnReader(run, atStart));
  printed.push(output);
  return ingestRunReturn(run, packet, atStart, { printed: printed.end(), stagedPacketPath });
};

/** If an agent prints one of these, the packet must not change. */
const REFUSED: [string, string[]][] = [
  ["a State in small letters", ["TAVRIN_SIGNAL:", "task=TASK-0007", "state=returned", "verdict=x"]],
  ["a doubled key", [...GOOD, "verdict=Again"]],
  ["a line without a key", [...GOOD, "Summary: done"]],
  ["an act of the operator", [...GOOD, "action=Operator_Hold"]],
  ["an act hidden behind an invisible character", [...GOOD, "action=accept\u200b"]],
  ["another agent's name", [...GOOD, "agent=claude"]],
  ["another task", [...GOOD.slice(0, 1), "task=task-0007", "state=RETURNED", "verdict=x"]],
  ["a second task id", [...GOOD, "taskid=TASK-0007"]],
  ["nothing to say", GOOD.slice(0, 3)],
  ["a lone carriage return", [...GOOD, "next=a\rstate=DONE"]],
  ["a line end that another program knows", [...GOOD, "next=a\u0085state=DONE"]],
  ["one that a repair would make", [...GOOD, "next=a\u00c2\u2026state=DONE"]],
  ["a blank that a repair would make", [...GOOD, "next=a\u00c2\u00a0b"]],
];

test.each(REFUSED)("a return with %s leaves the packet untouched", async (_, lines) => {
  output += fenced(...lines);
  // The block also ends the output of an exited run, so it is tried a second time as a closing
  // note. Null means that it failed there too.
  expect(await ingest()).toBeNull();
  expect(readFileSync(packet, "utf8")).toBe(PACKET);
});

test("a printed return is rebuilt, and the State goes with it", async () => {
  // The fence characters inside `next` don't end the block, because a closing fence has to begin a
  // line. They come back as apostrophes, and the `scope` line is dropped.
  const lines = [...GOOD, "scope=src/", "action=Deliver independent review", "next=use ```x```"];
  output += `working\n${fenced(...lines, "report=an em dash \u00e2\u20ac\u201d")}`;
  expect(await ingest()).toBe("log-fallback");
  expect(readFileSync(packet, "utf8")).toBe(`# TASK-0007 — Sort the list
State: RETURNED

Text.


## TAVRIN_SIGNAL

\`\`\`text
TAVRIN_SIGNAL:
task=TASK-0007
agent=codex
state=RETURNED
verdict=Done
action=Deliver independent review
next=use '''x'''
report=an em dash \u00e2\u20ac\u201d
\`\`\`
`);
  expect(await ingest(null, PACKET)).toBe("agent-direct");
});

test.each(["printed", "appended"])(
  "a return with an unfilled line is %s, and is none",
  async (how) => {
    const block = fenced(...GOOD, "report=<absolute or repo-relative report path>");
    if (how === "printed") output += block;
    else appendFileSync(packet, block);
    expect(await ingest()).toBeNull();
    const text = readFileSync(packet, "utf8");
    expect(text).toContain("State: IN_PROGRESS\n");
    expect(signalBlocks(text)).toHaveLength(1);
  },
);

test("the agent's own block in the packet stays as written, and isn't repeated", async () => {
  appendFileSync(packet, fenced(...GOOD, "scope=src/"));
  output += fenced(...GOOD);
  expect(await ingest()).toBe("agent-direct");
  const text = readFileSync(packet, "utf8");
  expect(text).toContain("State: RETURNED\n");
  // Rebuilding would have dropped this line, so its presence proves that the block wasn't
  // replaced.
  expect(text).toContain("scope=src/");
  expect(signalBlocks(text)).toHaveLength(1);
});

test.each([
  ["printed", "log-fallback", 1],
  ["appended under the earlier name", "agent-direct", 0],
])(
  "a return that is %s reaches a packet that was renamed during the run",
  async (how, lane, blocks) => {
    const renamed = join(folder, "queue", "TASK-0007-sort-it.md");
    mkdirSync(join(folder, "queue"));
    renameSync(packet, renamed);
    output += fenced(...GOOD);
    // The file has moved, so this creates a new one under the old name with nothing but the block.
    // That one counts before the printed return, and only the State goes to the renamed packet,
    // hence 0 blocks there.
    if (how !== "printed") appendFileSync(packet, fenced(...GOOD));
    expect(await ingest()).toBe(lane);
    const text = readFileSync(renamed, "utf8");
    expect(text).toContain("State: RETURNED\n");
    expect(signalBlocks(text)).toHaveLength(blocks);
  },
);

test("a note of the operator isn't a return, and doesn't hide the printed one", async () => {
  appendFileSync(packet, "\nPlease hurry.\n");
  output += fenced(...GOOD);
  expect(await ingest()).toBe("log-fallback");
  expect(readFileSync(packet, "utf8")).toContain("Please hurry.\n");
});

test("a return that the packet had before the run isn't taken for a new one when it is printed", async () => {
  const sentBack = fenced("TAVRIN_SIGNAL:", "task=TASK-0007", "state=IN_PROGRESS");
  const before = PACKET + fenced(...GOOD) + sentBack;
  const staged = join(folder, "staged.md");
  writeFileSync(packet, before);
  writeFileSync(staged, before);
  output += before;
  expect(await ingest(staged, before)).toBeNull();
  expect(readFileSync(packet, "utf8")).toBe(before);
  // A block that the agent added to its own copy of the packet is new, even if the text is the
  // same.
  appendFileSync(staged, fenced(...GOOD));
  // The copy now has the text twice, and the packet at the start had it once. `addedTo` strikes
  // out one of them, and the other counts as new.
  expect(await ingest(staged, before)).toBe("log-fallback");
  expect(signalBlocks(readFileSync(packet, "utf8"))).toHaveLength(3);
  expect(await ingest(null, before)).toBe("agent-direct");
});

test("accepts a return with the words of the one that was sent back, at the end of the output", async () => {
  const before = PACKET + fenced(...GOOD);
  writeFileSync(packet, before);
  output += `${fenced(...GOOD)}I only read this so far.\n`;
  expect(await ingest(null, before)).toBeNull();
  // Indents the fences and lines by two, which the output scanner accepts. Nothing but blanks
  // follows the block now, so it ends the output and counts although the packet had the same
  // return.
  output += fenced(...GOOD).replaceAll("\n", "\n  ");
  expect(await ingest(null, before)).toBe("log-fallback");
  expect(signalBlocks(readFileSync(packet, "utf8"))).toHaveLength(2);
});

const note = (state: string) => fenced(...GOOD.slice(0, 2), `state=${state}`, "verdict=So far");
const QUOTE = "`".repeat(4);

/** What the packet holds afterwards of an agent that says in a block how far it is. */
test.each<[string, { says?: string; adds?: string; before?: string; status?: RunStatus }, string]>([
  ["ends with it", { says: `Done.\n${note("READY")}` }, "RETURNED_UNREVIEWED So far"],
  ["ends with it in its copy", { adds: note("READY") }, "RETURNED_UNREVIEWED So far"],
  ["ends half-way", { says: note("IN_PROGRESS") }, "BLOCKED So far"],
  ["goes on", { says: `${note("READY")}I go on.\n` }, ""],
  ["returned before", { says: fenced(...GOOD) + note("READY") }, "RETURNED Done"],
  ["returned in its copy", { says: note("READY"), adds: fenced(...GOOD) }, "RETURNED Done"],
  [
    "returned, and noted it in its copy",
    { says: fenced(...GOOD), adds: note("READY") },
    "RETURNED Done",
  ],
  [
    "quotes its instructions",
    { says: `${note("READY")}x\n${QUOTE}${note("READY")}${QUOTE}\n` },
    "",
  ],
  ["prints the packet last", { says: PACKET + note("READY"), before: note("READY") }, ""],
  ["returned in two lines", { says: fenced(...GOOD, "of it"), adds: note("READY") }, ""],
  ["wrote on in its copy", { adds: `${note("READY")}\nTAVRIN_SIGNAL:\nstate=RETURNED\n` }, ""],
  ["is stopped", { says: note("READY"), adds: note("READY"), status: "killed" }, ""],
])("a note on progress by an agent that %s", async (_, agent, expected) => {
  const { says = "", adds = "", before = "", status } = agent;
  const atStart = PACKET + before;
  const staged = join(folder, "staged.md");
  writeFileSync(packet, atStart);
  writeFileSync(staged, atStart + adds);
  output += says;
  // An undefined status falls back to "exited" in `ingest`. In the case with two lines, the
  // unreadable last block is still the last words, so the good note in the copy isn't consulted.
  expect(await ingest(staged, atStart, { status })).toBe(expected ? "log-fallback" : null);
  // A new State may be longer or shorter than the old one, so the cut can fall some characters
  // off. That does no harm, since the pattern searches for the two lines.
  const added = readFileSync(packet, "utf8").slice(atStart.length);
  const [, state = "", verdict = ""] = /state=(.*)\nverdict=(.*)/.exec(added) ?? [];
  expect(`${state} ${verdict}`.trim()).toBe(expected);
});

test("the last block that is a return counts, and none that is shown as an example", () => {
  const run = { taskId: "TASK-0007", agent: "codex" };
  const lastOf = (text: string) => {
    const printed = new PrintedReturn(printedReturnReader(run, ""));
    for (const character of text) printed.push(character);
    return /verdict=(.*)/.exec(printed.end().returned ?? "")?.[1];
  };
  const block = (verdict: string) => fenced(...GOOD.slice(0, 3), `verdict=${verdict}`);
  const returned = block("returned");
  const long = "`".repeat(4);
  expect(lastOf(returned + fenced("TAVRIN_SIGNAL:", "task=<task>"))).toBe("returned");
  expect(lastOf(`${returned}${long}md${block("example")}${long}`)).toBe("returned");
  // Five backticks open the quotation and four can't close it. It is still open at the end, so its
  // blocks count as the agent's own, and the last of them is "another".
  expect(lastOf(`${returned}${long}\`${block("example")}${long}${block("another")}`)).toBe(
    "another",
  );
  expect(lastOf(`x ${long}${returned}`)).toBe("returned");
});

test.each([
  ["indented as a whole, as Kimi does it", "• Done.\n\n  ", "  ", true],
  ["at the beginning of an indented answer", "• ", "  ", true],
  ["after other words", "Here: ", "", true],
  ["with only its lines indented", "", "  ", false],
  ["with lines that don't begin where the fence does", "   ", "  ", false],
  ["indented so far that Markdown shows it as code", "    ", "    ", false],
])("a printed return %s", (_, before, indent, counts) => {
  const printed = new PrintedReturn((block) => block);
  // Lines without indentation may follow a fence in any column. Indented ones must begin where the
  // fence does: after "• " that is column 2, with lines indented by 2. Column 3 against 2 fails,
  // and 4 is more than the scanner takes.
  const text = `${before}\`\`\`text\n${GOOD.map((line) => `${indent}${line}\n`).join("")}${indent}\`\`\`\n`;
  for (const character of `${text}\n  That was it.\n`) printed.push(character);
  expect(printed.end().returned).toBe(counts ? GOOD.join("\n") : undefined);
  // The other readers of a packet know no indented blocks.
  expect(signalBlocks(text)).toHaveLength(counts && indent === "" ? 1 : 0);
});

test("a return survives another program that had read the packet before it came", async () => {
  output += fenced(...GOOD);
  await ingest();
  // Overwrites the packet with an earlier version after the intake is done. It is `keepInPacket`
  // that brings the block back, and it appends to the text that it finds, so the note stays.
  writeFileSync(packet, `${PACKET}note\n`);
  await vi.waitUntil(() => signalBlocks(readFileSync(packet, "utf8")).length === 1);
  expect(readFileSync(packet, "utf8")).toContain("note\n");
});

test("two returns and a foreign note at the same moment are all kept", async () => {
  setTimeout(() => appendFileSync(packet, "note\n"), 2);
  output = fenced(...GOOD);
  // `ingest` has taken the output before it returns its promise, so the new value below belongs to
  // the second call alone.
  const first = ingest();
  output = fenced(...GOOD.slice(0, 3), "verdict=Reviewed");
  // The rebuilt block carries its agent's name and is refused for another agent. Neither run takes
  // the other's return for its own, so both are added.
  const lanes = await Promise.all([first, ingest(null, PACKET, { agent: "kimi" })]);
  expect(lanes).toEqual(["log-fallback", "log-fallback"]);
  const text = readFileSync(packet, "utf8");
  expect(signalBlocks(text)).toHaveLength(2);
  expect(text).toContain("note\n");
  expect(text.startsWith("# TASK-0007 — Sort the list\nState: RETURNED\n")).toBe(true);
});

test("blocks are found wherever they are cut, and an open fence doesn't hide the next one", () => {
  // A digit after the fence and a fourth backtick keep a block from opening. Block b has no
  // closing fence of its own: the one that opens c closes it. The last block stays open and isn't
  // reported.
  const text = [
    "x ```text\r\nTAVRIN_SIGNAL:\r\ntask=a\r\n```",
    "```text5\nTAVRIN_SIGNAL:\ntask=no\n```",
    "````\nTAVRIN_SIGNAL:\ntask=no\n```",
    "```\nTAVRIN_SIGNAL:\ntask=b",
    "```text\nTAVRIN_SIGNAL:\ntask=c\n```",
    "```text\nTAVRIN_SIGNAL:\ntask=open",
  ].join("\n");
  const bodies = ["a", "b", "c"].map((task) => `TAVRIN_SIGNAL:\ntask=${task}`);
  expect(signalBlocks(text).map((body) => body.replaceAll("\r", ""))).toEqual(bodies);
  const scanner = new SignalBlockScanner();
  const found = [...text].flatMap((character) => scanner.push(character));
  expect(found).toEqual(signalBlocks(text));
});

test.each([
  ["open fences", "```text\nTAVRIN_SIGNAL:\n"],
  ["markers", "TAVRIN_SIGNAL:"],
  ["backticks", "`"],
  ["half-repaired text", "\u00e0\u20ac\u20ac"],
])("a megabyte of %s is read in no time", (_, piece) => {
  // A million characters stay below the 1024 * 1024 that the scanner keeps, so a long block
  // reaches `canonicalRunReturn` whole. `repeat` drops the fraction of the count.
  const text = `\`\`\`\nTAVRIN_SIGNAL:\nverdict=${piece.repeat(1_000_000 / piece.length)}\n\`\`\``;
  const spent = measureProcessorTime();
  for (const body of signalBlocks(text)) canonicalRunReturn(body, "TASK-0007", "codex");
  expect(spent()).toBeLessThan(10_000);
});
