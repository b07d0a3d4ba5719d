/*
 * Tests the path from a packet's text to the board's list of tasks. The first tests feed single
 * texts to `parsePacket` and its helpers: headings, header lines, signal blocks, evidence
 * references and broken encoding. One test holds long repetitions to a time limit. The last group
 * passes whole queues to `parseBoardScan`, which also merges files of one task and reuses the
 * packets of an earlier scan.
 */
import { describe, expect, it } from "vitest";
import type { QueueScanResult } from "../../common/board/packet/queueScan.js";
import { measureProcessorTime } from "../../common/lib/testing/processorTime.js";
import { knownHashes, parseBoardScan } from "./boardScan.js";
import { repairMojibake } from "./mojibake.js";
import { extractEvidenceRefs, parsePacket } from "./packetParser.js";
import { parseSignalBlocks } from "./signalBlocks.js";

/**
 * A case that leaves the file name out gets this default, so TASK-0007 in an expected id means
 * that the heading named no task and the file name decided.
 */
const parse = (content: string, filename = "TASK-0007-notes.md") =>
  parsePacket(content, filename, `/board/queue/${filename}`);

// Blank text isn't empty text: it still makes a packet, with the file name as its title and the
// State UNKNOWN. A second-level heading doesn't name a task either.
it.each([
  ["# TASK-0001 - Fix login", {}, { id: "TASK-0001", title: "Fix login" }],
  ["# task-0001: Fix login", {}, { id: "TASK-0001", title: "Fix login" }],
  ["# TASK-0001 Fix login", {}, { id: "TASK-0001", title: "Fix login" }],
  ["# TASK-0001-A — Title", {}, { id: "TASK-0001-A", title: "Title" }],
  ["# TASK-0001 - \u202eDETIDUA\u202c", {}, { id: "TASK-0001", title: "DETIDUA" }],
  ["# TASK-0001", {}, { id: "TASK-0001", title: "TASK-0001" }],
  ["# Fix login", {}, { id: "TASK-0007", title: "Fix login" }],
  ["# Fix login", { filename: "TASK-0001-fix-login.md" }, { id: "TASK-0001" }],
  [" \n\r\n", {}, { id: "TASK-0007", title: "TASK-0007-notes", state: "UNKNOWN" }],
  ["## TASK-0001 - Only a section", {}, { id: "TASK-0007", signals: [] }],
])("%j in %j is %j", (content, { filename }: { filename?: string }, expected) => {
  expect(parse(content, filename)).toMatchObject(expected);
});

// `Owner:` with nothing after it ends the header, so that line stays in the body and the State is
// found by the search below the title. `Owner: ` with a space is a header line with an empty
// value. A blank line ends the header unless a line such as `Owner: ops` follows it. Of two State
// lines the first counts, so `Done, merged` wins over READY.
it.each([
  ["State: READY\n\nOwner: ops\nText", { state: "READY", owner: "ops", bodyMarkdown: "Text" }],
  ["\nSTATE: wip\n\nNotes: x", { state: "UNKNOWN", rawState: "wip", bodyMarkdown: "Notes: x" }],
  ["Owner:\nState: READY", { owner: null, state: "READY", bodyMarkdown: "Owner:\nState: READY" }],
  ["Mend the map.\nState: CLOSED\n\nSoon.", { state: "CLOSED", rawState: "CLOSED" }],
  ["Mend the door.\n\nIts file says:\n\nstate: closed", { state: "UNKNOWN", rawState: null }],
  ["Owner: \r\nState: Done, merged\r\nState: READY", { owner: "", state: "MERGED" }],
  [
    "feature_branch: `a/b`\nDepends-on: TASK-1; 'TASK-2',,",
    { featureBranch: "a/b", dependsOn: ["TASK-1", "TASK-2"], supersedes: [] },
  ],
])("reads the header %j", (header, expected) => {
  expect(parse(`# TASK-0001 - Mend\n${header}`)).toMatchObject(expected);
});

it("parses signal blocks in all forms in which they are written", () => {
  // Of two `owner` lines the later wins, and only its first equals sign splits it, which leaves `b
  // = c`. The space before `state` and the hyphen in `dispatch-id` make those keys invalid, so
  // both lines are dropped.
  const blocks = parseSignalBlocks(
    [
      "## tavrin_signal\n\nText between\n```text\nTAVRIN_SIGNAL:\ntask=TASK-1\nverdict=\u200f",
      " state=no\nowner=a\nOwner = b = c\ndispatch-id=x\nDISPATCH_ID=y\n```",
      "## TAVRIN_SIGNAL\n```text2\nstate=READY\n```\n",
      "```\nstate=BLOCKED\n```",
    ].join("\n"),
  );
  expect(blocks).toMatchObject([
    { task: "TASK-1", verdict: "", state: null, owner: "b = c" },
    // The first fence doesn't begin a block, so the fence that closes it begins the next one.
    { state: null },
  ]);
  expect(Object.entries(blocks[0]?.extras ?? {})).toEqual([["dispatch_id", "y"]]);
});

it("finds each reference once, without quotes and punctuation", () => {
  const text =
    "See `docs/spec one.md`, docs/plan.v2.md, (docs/plan.v2.md).\nreport = reports/TASK-1.md\nC:\\work\\a.b\\file.txt";
  // Duplicates are compared after quotes and punctuation are gone, so both mentions of the plan
  // become one. The order isn't that of the text: the Windows path precedes the report that is
  // written before it.
  expect(extractEvidenceRefs(text)).toEqual([
    "docs/spec one.md",
    "docs/plan.v2.md",
    "C:\\work\\a.b",
    "reports/TASK-1.md",
  ]);
});

// The second row holds similar characters but must come back unchanged.
it.each([
  ["cafÃ© donâ€™t â€” x", "café don’t — x"],
  ["Â Ã©© “quoted”", "Â Ã©© “quoted”"],
])("repairs the encoding of %j", (broken, mended) => {
  expect(repairMojibake(broken)).toBe(mended);
});

it("parses long repetitions quickly", () => {
  // Each text is repeated to about 300,000 characters and parsed twice, since the title and the
  // text below it are searched by different code. A pattern that goes back over the text at each
  // repetition would exceed the limit.
  const hostile = [
    "a:/",
    "docs/",
    "## TAVRIN_SIGNAL\n",
    "## TAVRIN_SIGNAL\n```text\n",
    "Ã©",
    "Ã©©",
    "a ",
    "a-",
    "\n",
    "`",
    "report = ",
    "http://",
  ];
  for (const text of hostile) {
    const rest = text.repeat(300_000 / text.length);
    const spent = measureProcessorTime();
    parse(`# TASK-1 ${rest}`);
    parse(`# TASK-1 - x\n${rest}`);
    expect(spent(), JSON.stringify(text)).toBeLessThan(2_000);
  }
});

describe("the queue", () => {
  // The content stands in for its own hash, so files with equal text have equal hashes and a
  // changed text changes the hash.
  const file = (filename: string, content: string, sha256 = content) => ({
    path: `/board/queue/${filename}`,
    filename,
    content,
    sha256,
    mtimeMs: 1,
    size: content.length,
  });
  const scan = (...packets: QueueScanResult["packets"]): QueueScanResult => ({
    folderPath: "/board",
    queuePath: "/board/queue",
    packets,
    errors: [],
  });

  // Sorting by text would put TASK-10 before TASK-9. The empty file has a task's name but is still
  // listed as unparseable.
  it("is sorted by number, and lists files that aren't tasks", () => {
    const { packets, unparseable } = parseBoardScan(
      scan(
        file("TASK-10-a.md", "# TASK-10 - A"),
        file("TASK-9-b.md", "# TASK-9 - B"),
        file("TASK-1-c.md", ""),
        file("notes.md", "Text"),
      ),
    );
    expect(packets.map(({ id }) => id)).toEqual(["TASK-9", "TASK-10"]);
    expect(unparseable.map(({ reason }) => reason)).toEqual([
      "Packet missing H1 or recognizable TASK identifier",
      "Empty packet file — no bytes to parse (likely an interrupted write)",
    ]);
  });

  // A file with only a signal block is dropped if another file has the task's heading, but
  // TASK-2-b.md stays because it is the only one of its task. TASK-7 and TASK-7-B are different
  // tasks.
  it("lists a renamed task once, also when its agent wrote to the earlier name", () => {
    const block = "\n\n## TAVRIN_SIGNAL\n\n```text\ntask=TASK-1\nstate=RETURNED\n```\n";
    const { packets } = parseBoardScan(
      scan(
        file("TASK-1-new.md", "# TASK-1 - A"),
        file("TASK-1-old.md", block),
        file("TASK-2-b.md", block),
        file("TASK-7-B-new.md", "# TASK-7-B - C"),
        file("TASK-7-B-old.md", block),
        file("TASK-7-c.md", block),
      ),
    );
    expect(packets.map(({ filename }) => filename)).toEqual([
      "TASK-1-new.md",
      "TASK-2-b.md",
      "TASK-7-c.md",
      "TASK-7-B-new.md",
    ]);
  });

  // The return in the old file has no time of its own, so the file's modification time places it:
  // 09:00 comes before the dispatch at 10:00, and 11:00 after it.
  it("has the returns under a task's earlier name in their order, each once", () => {
    const said = (verdict: string, more = "") =>
      `\n\n## TAVRIN_SIGNAL\n\n\`\`\`text\ntask=TASK-1\nverdict=${verdict}\n${more}\`\`\`\n`;
    const again = said("Sent again.", "action=dispatch\nat=2026-03-02T10:00:00Z\n");
    const packet = file("TASK-1-new.md", `# TASK-1 - A${said("First.")}${again}`);
    const left = file("TASK-1-old.md", said("Second.", "files_changed=a.ts\n"));
    const early = scan(packet, { ...left, mtimeMs: Date.parse("2026-03-02T09:00:00Z") });
    const { packets } = parseBoardScan(early);
    const verdicts = packets[0]?.signals.map(({ verdict }) => verdict);
    expect(verdicts).toEqual(["First.", "Second.", "Sent again."]);
    expect(packets[0]?.signals[1]?.extras.files_changed).toBe("a.ts");
    // Given its own result, a scan of the same files returns the same array, not an equal copy.
    expect(parseBoardScan(early, packets).packets).toBe(packets);
    const late = scan(packet, { ...left, mtimeMs: Date.parse("2026-03-02T11:00:00Z") });
    expect(parseBoardScan(late).packets[0]?.lastSignal?.verdict).toBe("Second.");
  });

  it("keeps the objects of files that didn't change", () => {
    const [a, b] = [file("TASK-1-a.md", "# TASK-1 - A"), file("TASK-2-b.md", "# TASK-2 - B")];
    const first = parseBoardScan(scan(a, b)).packets;
    expect(knownHashes(first)).toEqual({ "TASK-1-a.md": a.sha256, "TASK-2-b.md": b.sha256 });
    // A scan can leave out the text of a file whose hash is known. The packet then comes from the
    // earlier result, which must be passed along.
    const { content: _, ...withoutText } = a;
    expect(parseBoardScan(scan(withoutText, b), first).packets).toBe(first);
    const changed = parseBoardScan(scan(withoutText, file("TASK-2-b.md", "# TASK-2 - C")), first);
    expect(changed.packets[0]).toBe(first[0]);
    expect(changed.packets[1]?.title).toBe("C");
  });
});
