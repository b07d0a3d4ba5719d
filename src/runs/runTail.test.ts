import { expect, test, vi } from "vitest";
import { RUN_TAIL_MAX_CHARS } from "../../common/runs/runs.js";
import { listRuns } from "../../main/runs/runControls.js";
import { startRun } from "../../main/runs/runManager.js";
import { activeRuns } from "../../main/runs/runRecords.js";
import { makeRunBoard } from "../../main/runs/testing/runBoard.js";
import { cleanRunTail } from "./runTail.js";

/** The part of this output that the record keeps. */
const tailOf = (output: string) => output.slice(-RUN_TAIL_MAX_CHARS);
const filler = `${"word ".repeat(RUN_TAIL_MAX_CHARS / 5)}`;

test("shows a complete output completely", () => {
  expect(cleanRunTail("\x1b[1mone\x1b[0m\n\nMY_TOKEN=abc\n")).toBe("one\n\nMY_TOKEN=[REDACTED]\n");
  expect(cleanRunTail("one\n\ntwo\nthree", 2)).toBe("two\nthree");
  expect(cleanRunTail(undefined)).toBe("");
});

test("removes text whose beginning was cut off", () => {
  const secret = "s3cr3t".repeat(10);
  const afterCut = (rest: string) => tailOf(`MY_TOKEN=${secret}${rest}`);
  const lines = `\nsecond\n${filler}`.slice(0, RUN_TAIL_MAX_CHARS - 20);
  expect(cleanRunTail(afterCut(lines))).toMatch(/^second\n/);
  const oneLine = ` second ${filler}`.slice(0, RUN_TAIL_MAX_CHARS - 20);
  expect(cleanRunTail(afterCut(oneLine)).trim()).toMatch(/^second word/);
  expect(cleanRunTail(afterCut(`${oneLine}\n`)).trim()).toMatch(/^second word/);
});

test("removes the end of a private key whose beginning was cut off", () => {
  const line = `${"MIIE".repeat(16)}\n`;
  const end = "-----END PRIVATE KEY-----";
  expect(cleanRunTail(tailOf(`${line.repeat(40)}${end}\nnext`))).toBe("\nnext");
  const begin = "-----BEGIN PRIVATE KEY-----";
  expect(cleanRunTail(`one\n${begin}\n${line}${end}\nnext`)).toBe(
    "one\n[REDACTED private_key]\nnext",
  );
});

test("shows every line that a real run printed, but not the token", async () => {
  const { agent, dispatch } = await makeRunBoard();
  const link = "\\033]8;;https://docs.example\\033\\\\docs\\033]8;;\\033\\\\";
  const lines = [
    "\\033]0;codex\\007\\033[1mReading\\033[0m",
    `see ${link}`,
    "\\033[31mError: the list is empty\\033[0m",
    `and ${link}`,
    "MY_TOKEN=a1.b2-c3,d4",
  ];
  await agent("codex", `printf '${lines.join("\\n")}\\n'`);
  const { runId } = await startRun(await dispatch());
  await vi.waitUntil(() => !activeRuns.has(runId), { timeout: 10_000, interval: 10 });
  const run = listRuns().find((listed) => listed.runId === runId);
  expect(cleanRunTail(run?.tail, 12).split("\n")).toEqual([
    "Reading",
    "see docs",
    "Error: the list is empty",
    "and docs",
    "MY_TOKEN=[REDACTED]",
  ]);
});
