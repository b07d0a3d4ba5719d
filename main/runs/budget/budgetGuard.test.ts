/*
 * Checks how a board's token usage is measured and how the start brake uses it to refuse new runs.
 * Usage comes from logs written into a temporary board folder, from live figures, or from a hold
 * that a running agent's usage placed; the ceiling comes from an environment object or a stored
 * file. Each test gets its own folder, which also keeps holds apart, because they stay in memory
 * by board and outlast a test.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { expectMessages } from "../../../common/lib/testing/expectMessages.js";
import { measureRunLogs } from "./boardUsage.js";
import {
  brakeReservationCounts,
  checkBrakeAgain,
  dropReservation,
  reserveAtBrake,
} from "./brakeReservations.js";
import {
  budgetCeilingFromEnv,
  currentStartBrake,
  loadBudgetCeilingIntoEnv,
  normalizeCeiling,
  setBudgetCeiling,
} from "./budgetCeiling.js";
import { assertSpawnWithinBudget, holdStartsForRunningUsage } from "./budgetGuard.js";
import { parseCodexTokensUsed, scanCodexUsageChunk } from "./reportedUsage.js";

let board: string;

beforeEach(() => {
  board = mkdtempSync(join(tmpdir(), "ostrand-brake-"));
  mkdirSync(join(board, ".tavrin", "runs"), { recursive: true });
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(board, { recursive: true, force: true });
});

function writeLog(name: string, agent: string, output: string): void {
  const header = `# Ostrand run ${name}\n# agent=${agent} task=TASK-0001 cwd=/copy\n# exec=x\n\n`;
  writeFileSync(join(board, ".tavrin", "runs", `${name}.log`), header + output);
}

// "tokens used 500" gives null, because lastFigure accepts a number only if the gap before it
// contains a line break.
test("the number is read from the line after its label, the last one counts, and a missing report isn't zero", () => {
  expect(parseCodexTokensUsed("tokens used\n1,200\nTOKENS USED\r\n 31,005\n")).toBe(31005);
  expect(parseCodexTokensUsed("tokens used 500\n")).toBeNull();
  expect(parseCodexTokensUsed("")).toBeNull();
});

// At the end of the text, COMPLETE_REPORT rejects "31,0", and the shorter "31," and "31" too,
// since a digit or comma follows them. Only the line break in the third part ends the number, and
// the carry still holds the label by then.
test("a number cut between two chunks is never read as a smaller one", () => {
  const first = scanCodexUsageChunk("", "done\ntokens used\n31,0");
  expect(first.tokens).toBeNull();
  const second = scanCodexUsageChunk(first.carry, "05");
  expect(second.tokens).toBeNull();
  expect(scanCodexUsageChunk(second.carry, "\n").tokens).toBe(31005);
});

// The sum is 30000 from the log of a, 20000 as the live value of b instead of its logged 7, and 5
// for a run without a log yet. The report in d is followed by 300,000 characters, more than the
// 262,144 bytes searched at a log's end, so d is unknown, as are c without a figure and e without
// a header.
test("a board's usage counts each run once: by its live value, else by its log", async () => {
  writeLog("a", "Codex", "tokens used\n30000\n");
  writeLog("b", "codex", "tokens used\n7\n");
  writeLog("c", "claude", "no figure");
  writeLog("d", "codex", `tokens used\n99\n${"x".repeat(300_000)}`);
  writeFileSync(join(board, ".tavrin", "runs", "e.log"), "");
  const live = new Map([
    ["b.log", 20000],
    ["not-written-yet.log", 5],
  ]);
  const burn = {
    measuredTokens: 50005,
    runsMeasured: 3,
    runsWithUnknownCost: 3,
    unknownByAgent: { claude: 1, codex: 1, unrecorded: 1 },
    runLogDir: "present",
  };
  expect(await measureRunLogs(board, live)).toEqual(burn);
  expect((await measureRunLogs(join(board, "elsewhere"), new Map())).runLogDir).toBe("absent");
});

test("logs beyond the limit count as unknown usage of their agent", async () => {
  for (const name of ["a", "b", "c"]) {
    writeLog(name, "codex", `${"x".repeat(9000)}\ntokens used\n10\n`);
  }
  // 5096 bytes are the tail of 1000 plus the 4096 characters in which the agent's name is looked
  // up. Two logs fit the total, and the remaining 4096 are enough for the third one's agent but
  // not for its figure.
  const burn = await measureRunLogs(board, new Map(), {
    tailBytes: 1000,
    totalBytes: 2 * 5096 + 4096,
  });
  expect(burn).toMatchObject({ measuredTokens: 20, unknownByAgent: { codex: 1 } });
});

test("a start at the brake is refused with the numbers and the place of the setting", async () => {
  writeLog("a", "codex", "tokens used\n50,000\n");
  writeLog("b", "kimi", "");
  const start = (ceiling: string) =>
    assertSpawnWithinBudget(board, "codex", "", { CORVANE_BUDGET_CEILING: ceiling });
  await expect(start("")).resolves.toBeUndefined();
  // Usage of 50000 is still below 50001. Meeting the brake exactly already counts as reached,
  // hence "over by 0" in the refusal below.
  await expect(start("50001")).resolves.toBeUndefined();
  await expect(start("50000")).rejects.toThrow(
    "Ostrand didn't start Codex on (no task): this board has reached your start brake. Recorded usage is 50000 tokens (a lower bound), which meets or passes your start brake of 50000 tokens (over by 0). 1 run didn't report usage, so real usage is at least this. To start it, raise or turn off the start brake in Settings → Usage & billing → Start brake, then start the run again.",
  );
});

test("two starts on one board at the same moment see each other, and a refused one is forgotten", async () => {
  vi.stubEnv("CORVANE_BUDGET_CEILING", "50");
  const start = { boardFolderPath: board, agent: "codex", taskId: "TASK-0001" };
  // No log exists yet, so both starts pass the first check. The second check refuses them, after
  // the log has reached 50.
  const both = await Promise.all([reserveAtBrake(start), reserveAtBrake(start)]);
  writeLog("a", "codex", "tokens used\n50\n");
  for (const reservation of both) {
    await expect(checkBrakeAgain(reservation, start, false)).rejects.toThrow("start brake");
    dropReservation(reservation);
  }
  await expect(reserveAtBrake(start)).rejects.toThrow("start brake");
  expect(brakeReservationCounts(board).pending).toBe(0);
});

test("a running agent's usage blocks new starts until the ceiling is raised above it", async () => {
  // No log is written here, so measured usage is 0 and the hold alone decides. At 60000 it is
  // suspended, not deleted, which is why 50000 afterwards still refuses. A ceiling of 0 ends the
  // check before the hold is looked at.
  holdStartsForRunningUsage(board, {
    ceiling: 50000,
    observedTokens: 50100,
    runId: "run-1",
    agent: "codex",
    taskId: "TASK-0002",
    at: "2026-12-21T10:00:00.000Z",
  });
  const start = (ceiling: number) =>
    assertSpawnWithinBudget(board, "kimi", "TASK-0003", { CORVANE_BUDGET_CEILING: `${ceiling}` });
  await expect(start(60000)).resolves.toBeUndefined();
  await expect(start(0)).resolves.toBeUndefined();
  await expect(start(50000)).rejects.toThrow(
    "Ostrand didn't start Kimi on TASK-0003: this board has reached your start brake. A running agent (Codex on TASK-0002, run run-1) reported usage that brought this board to 50100 tokens, past your start brake of 50000 tokens. That agent was warned, not stopped. New runs stay paused until you raise the start brake above 50000 in Settings → Usage & billing → Start brake.",
  );
});

// A result of 0 means no brake. The text of 1e21 is "1e+21", from which parseInt alone would read
// 1, a brake that is reached almost at once.
test.each([
  [2.9, 2],
  [0.5, 0],
  [" 70000 tokens", 70000],
  ["none", 0],
  [-4, 0],
  [undefined, 0],
  [1e21, Number.MAX_SAFE_INTEGER],
])("the ceiling %j is %j", (value, ceiling) => expect(normalizeCeiling(value)).toBe(ceiling));

test("the operator's ceiling outlives a restart, and one given at launch goes before it", async () => {
  const file = join(board, "budget-ceiling.json");
  const env: NodeJS.ProcessEnv = {};
  expect(await setBudgetCeiling(file, "50000", env)).toEqual({ ceiling: 50000 });
  expect(budgetCeilingFromEnv(env)).toBe(50000);
  // The empty object stands for the environment of a new process, so the 50000 can only come from
  // the file.
  expect(loadBudgetCeilingIntoEnv(file, {})).toEqual({ ceiling: 50000 });
  const launched = { CORVANE_BUDGET_CEILING: "70000" };
  expect(loadBudgetCeilingIntoEnv(file, launched)).toEqual({ ceiling: 70000 });
  expect(await setBudgetCeiling(file, "", env)).toEqual({ ceiling: 0 });
  expect(env).toEqual({});
  expect(loadBudgetCeilingIntoEnv(file, {})).toEqual({ ceiling: 0 });
});

test("a ceiling that can't be stored applies until the application quits, and says so", async () => {
  expectMessages("the start brake could not be stored: Error: E");
  const inTheWay = join(board, "file");
  writeFileSync(inTheWay, "");
  const env: NodeJS.ProcessEnv = {};
  const notStored = expect.stringMatching(/ENOTDIR|EEXIST/);
  const file = join(inTheWay, "budget-ceiling.json");
  expect(await setBudgetCeiling(file, 50000, env)).toEqual({ ceiling: 50000, notStored });
  expect(currentStartBrake(env)).toEqual({ ceiling: 50000, notStored });
  const good = join(board, "budget-ceiling.json");
  expect(await setBudgetCeiling(good, 60000, env)).toEqual({ ceiling: 60000 });
});

// A damaged file also leads to a ceiling of 0, so the unreadable message is what tells it from an
// absent file, the last case here.
test.each(["", '{"ceil', "{}", '{"ceiling":{"tokens":5}}', '{"ceiling":-1}'])(
  "a stored brake of %j isn't taken for none",
  (text) => {
    const file = join(board, "budget-ceiling.json");
    writeFileSync(file, text);
    const unreadable = `${file} doesn't hold a start brake.`;
    expect(loadBudgetCeilingIntoEnv(file, {})).toEqual({ ceiling: 0, unreadable });
    expect(loadBudgetCeilingIntoEnv(join(board, "none"), {})).toEqual({ ceiling: 0 });
  },
);
