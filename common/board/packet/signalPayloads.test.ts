/*
 * Checks that signal blocks can be written and read back without their values breaking the format.
 * One block built by `signalBlock` is compared as exact text, then reused as input for
 * `parseSignalPayloads`, beside handwritten variants. Further cases cover the cleaning of actions
 * and of a new task's lists. The last group feeds repetitive text of about a megabyte to three
 * readers and limits their processor time.
 */
import { describe, expect, it } from "vitest";
import { cleanSignalAction } from "../../lib/signalText.js";
import { measureProcessorTime } from "../../lib/testing/processorTime.js";
import { evidenceTextsIn } from "./evidence.js";
import { acceptanceCriteriaForWrite, dontDoForWrite } from "./newTask.js";
import { signalBlock } from "./signalBlock.js";
import { parseSignalPayloads } from "./signalPayloads.js";

/**
 * The blank `reason` is truthy, so its line is written with an empty value, and `position: 0` is
 * kept because only `undefined` omits it.
 */
const block = signalBlock({
  taskId: "TASK-0042",
  state: "RETURNED",
  agent: "codex",
  verdict: "done\n``` ok ````",
  reason: " ",
  position: 0,
  at: "2026-03-02T09:05:03.000Z",
});

it("writes a block whose values can't leave their lines", () => {
  expect(block).toBe(`## TAVRIN_SIGNAL

\`\`\`text
TAVRIN_SIGNAL:
task=TASK-0042
agent=codex
state=RETURNED
verdict=done ''' ok '''\`
reason=
position=0
at=2026-03-02T09:05:03.000Z
\`\`\``);
});

/** The blocks found in a text, as plain text for the comparison. */
function found(text: string): string[] {
  return parseSignalPayloads(text).map(({ payload }) =>
    [...payload].map(([key, value]) => `${key}=${value}`).join(" "),
  );
}

describe("finding blocks", () => {
  // The count is of distinct bodies, not of searches that match. With Windows line ends, the
  // heading search keeps each `\r\n` inside the body while the marker-line search joins trimmed
  // lines with `\n`, hence 2.
  it.each([
    ["one written by the console", `# Title\n\n${block.replace(/\n(verdict|reason).*/g, "")}\n`, 1],
    ["one with Windows line ends, twice", block.replaceAll("\n", "\r\n"), 2],
    ["a heading with prose before its fence", "##\nTavrin_Signal \nHere:\n```\ntask=a `b`\n```", 1],
    ["a fence below a single #", "# TAVRIN_SIGNAL\n```\nTAVRIN_SIGNAL:\ntask=a\n```", 1],
    ["a fence that holds a backtick", "```\nTAVRIN_SIGNAL: `x`\ntask=a\n```", 0],
    ["an open fence before a closed one", "```text\n```text\nTAVRIN_SIGNAL:\ntask=a\n```", 1],
    ["a bare marker", "TAVRIN_SIGNAL:\n\n task = a=b \nstate=READY\n\nnext=no", 1],
    [
      "a marker behind the dot of an agent's window",
      "● TAVRIN_SIGNAL:\n  task=a\n  state=READY",
      1,
    ],
    ["a marker behind other words", "> TAVRIN_SIGNAL:\n  task=a", 0],
    ["a marker without a key", "TAVRIN_SIGNAL:\n\nNothing.", 0],
    ["prose between the keys, whole and cut", "```\nTAVRIN_SIGNAL:\ntask=a\nso\nat=b\n```", 2],
    ["another word", "```\nTAVRIN_ſIGNAL:\ntask=a\n```", 0],
  ])("%s", (_, text, count) => {
    expect(found(text)).toHaveLength(count);
  });

  it("keeps every key, the last value of each, and only non-empty ones", () => {
    // `Task` and `task` share one entry: the later value replaces `a`, but a Map keeps the key's
    // first place, so `task` still precedes `__proto__`.
    const text = "```\nTAVRIN_SIGNAL: v=1\nTask=a\n__proto__=x\ntask=b\tc\nstate=\n```";
    expect(found(text)).toEqual(["tavrin_signal: v=1 task=b c __proto__=x"]);
  });
});

it("removes invisible characters from an action", () => {
  expect(cleanSignalAction("\u200b\u00ad accept \ufeff\x1f")).toBe("accept");
  // Only the ends are stripped; inside a word the character stays, so this doesn't turn into
  // `reopen`.
  expect(cleanSignalAction("re\u200bopen")).toBe("re\u200bopen");
  expect(cleanSignalAction("\u200b")).toBe("");
});

it("cleans the lists of a new task", () => {
  expect(
    dontDoForWrite([
      "- [x] Don't do: dont do : touch\x85the map",
      "TOUCH the map",
      "3. ",
      "🙂".repeat(300),
    ]),
  ).toEqual(["touch the map", "3.", "🙂".repeat(300)]);
  expect(() => dontDoForWrite(["x".repeat(301)])).toThrow(
    `createTask: each "don't do" line must be under 300 characters`,
  );
  expect(() => dontDoForWrite([1])).toThrow("createTask: dontDo must be an array of strings");
  expect(acceptanceCriteriaForWrite([" a\n b ", " ", "a b"])).toEqual(["a b", "a b"]);
  // 151 emoji are 302 UTF-16 units, which is too long here, whereas `dontDoForWrite` accepts 300
  // of them.
  expect(() => acceptanceCriteriaForWrite(["🙂".repeat(151)])).toThrow("under 300 characters");
  expect(() => acceptanceCriteriaForWrite(Array(21).fill(""))).toThrow("at most 20 acceptance");
});

/** Agents can write any of these. A search that starts over for each would take minutes. */
it.each([
  ["headings", "## TAVRIN_SIGNAL\n"],
  ["headings on their way", "##\n"],
  ["open fences", "```text\nTAVRIN_SIGNAL:\n"],
  ["open fences below headings", "## TAVRIN_SIGNAL\n```text\n"],
  ["markers", "TAVRIN_SIGNAL:\n\n"],
  ["beginnings of paths", "docs/"],
  ["beginnings of drives", "c:/"],
  ["beginnings of quotes", "`c:/ "],
  ["invisible characters", "\u200b"],
])("reads a megabyte of %s in linear time", (_, piece) => {
  // The leading marker word gets pieces without one past the early exit of `everySignalBlock`. The
  // final `x` keeps a run of invisible characters away from the end of the text.
  const text = `x TAVRIN_SIGNAL\n${piece.repeat(1_000_000 / piece.length)}x`;
  const spent = measureProcessorTime();
  parseSignalPayloads(text);
  evidenceTextsIn(text);
  cleanSignalAction(text);
  expect(spent()).toBeLessThan(10_000);
});
