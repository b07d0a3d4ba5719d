/*
 * Checks which blocks contentOfSources counts as returns and which it lists as tried, meaning that
 * an agent filled in a part of the template but left placeholders. Each test builds a file's text
 * from dispatch blocks and a template block, and read boils the result down to a number and a line
 * of text. The place of a block matters: one without a dispatch id belongs to a dispatch that
 * stands before it. So does the file's path, because a report folder yields neither kind.
 */
import { expect, test } from "vitest";
import { signalBlock } from "../../../common/board/packet/signalBlock.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { contentOfSources } from "./scannedSignals.js";

/**
 * The block that hands the task to an agent. Later blocks of the same agent are matched with it if
 * they name no dispatch.
 */
const sent = (dispatchId: string, agent = "codex") =>
  signalBlock({ taskId: "TASK-7", agent, dispatchId, state: "IN_PROGRESS", action: "dispatch" });

const block = (...lines: string[]) =>
  ["", "```text", "TAVRIN_SIGNAL:", "task=TASK-7", ...lines, "```", ""].join("\n");
const REPORT = "<absolute or repo-relative report path>";
const NEXT = "<next actor and concrete next action>";
/**
 * The agent and the dispatch id are filled in from the start, so they must not count as a sign
 * that an agent touched the template.
 */
const TEMPLATE = [
  "agent=codex",
  "dispatch_id=d-1",
  "state=<READY|IN_PROGRESS|REVIEW_READY|RETURNED|BLOCKED|DEFERRED>",
  "verdict=<short result>",
  `report=${REPORT}`,
  `next=${NEXT}`,
];
/** The template with these of its lines filled in. */
const filled = (lines: Record<string, string>) =>
  block(
    ...TEMPLATE.map((line) => {
      const [key = ""] = line.split("=");
      // Looks for the key and not for a value, so a case can also put a placeholder back, as "no
      // report" does.
      return key in lines ? `${key}=${lines[key]}` : line;
    }),
  );
const DONE = { state: "RETURNED", verdict: "Sorted", report: "docs/report.md", next: "Review" };

async function read(file: string, text: string) {
  const board = await makeFolder();
  const facts = { mtimeMs: 0, sha256: text, reportTarget: null, origin: "board" as const };
  const source = { path: `${board}/${file}`, content: text, ...facts };
  const { returns, tried } = await contentOfSources(board, [source]);
  // Gives for example "d-1: verdict report next": the dispatch, then the keys that still hold a
  // placeholder.
  const lines = tried.map((each) => `${each.dispatchId}: ${each.lines.join(" ")}`);
  return [returns.length, lines.join(", ")];
}

/** What counts as a return, and what the operator learns instead. */
test.each<[string, string, returns: number, tried: string]>([
  ["the whole template", block(...TEMPLATE), 0, ""],
  ["a filled template", filled(DONE), 1, ""],
  ["no report", filled({ ...DONE, report: REPORT }), 0, "d-1: report"],
  ["nothing but a State", filled({ state: "RETURNED" }), 0, "d-1: verdict report next"],
  ["two States", filled({ ...DONE, state: "RETURNED|BLOCKED" }), 0, "d-1: state"],
  ["a slot within the words", filled({ ...DONE, next: `You: ${NEXT}` }), 0, "d-1: next"],
  ["other brackets", filled({ ...DONE, verdict: "‹ok›, a < b, <img alt>, Map<string, x>" }), 1, ""],
  ["a note on progress", filled({ state: "IN_PROGRESS", verdict: "Half" }), 0, ""],
  ["no dispatch", block("agent=codex", "state=RETURNED", `next=${NEXT}`), 0, "d-1: next"],
  ["another task", filled(DONE).replace("TASK-7", "TASK-8").replace("Review", NEXT), 0, ""],
  ["an act of the operator", block("state=READY", "action=unblock", `next=${NEXT}`), 0, ""],
  ["his request", block("state=READY", "action=request_changes", `next=${NEXT}`), 0, ""],
])("after its dispatch, a packet holds %s", async (_, text, returns, tried) => {
  // The dispatch to claude is the last one, yet the case "no dispatch" expects d-1: a block that
  // names an agent goes to that agent's own latest dispatch before the latest of all.
  const packet = `# TASK-7 - Sort\n\nState: IN_PROGRESS\n\n${sent("d-1")}\n\n${sent("d-2", "claude")}\n`;
  expect(await read("queue/TASK-7-sort.md", packet + text)).toEqual([returns, tried]);
});

test("the task's own text quotes a block", async () => {
  // Its State is filled in and its verdict isn't, so it would count as tried if it stood after a
  // dispatch. Here it comes before the first one and has nothing to answer.
  const quoted = block("agent=codex", "state=RETURNED", "verdict=<short result>");
  const packet = `# TASK-7 - Sort\n\nState: READY\n\nReturn so:\n${quoted}\n${sent("d-1")}\n`;
  expect(await read("queue/TASK-7-sort.md", packet)).toEqual([0, ""]);
});

test("an agent fills in a part of the template in its instructions", async () => {
  const text = `# Tavrin Packet - TASK-7\n\nDispatch ID: d-1\n${filled({ state: "RETURNED" })}`;
  const tried = "d-1: verdict report next";
  expect(await read("handoffs/FOR-CODEX-NOW.md", text)).toEqual([0, tried]);
  expect(await read("inbox/codex/notes.md", text)).toEqual([0, tried]);
  // The same text counts for nothing here, because the audits folder makes it a report, and a
  // report never counts as a tried return.
  expect(await read("docs/audits/report.md", text)).toEqual([0, ""]);
});
