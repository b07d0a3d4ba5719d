/*
 * Checks one board through three states: no program on the path, a program present, and a brake
 * that is reached. The states build on one another, so the order of the steps matters.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { makeStandIn } from "../agents/testing/standIn.js";
import { makeFolder } from "../platform/testing/folders.js";
import { makeBoard } from "../record/testing/boards.js";
import { assertRunCanBegin } from "./canRunBegin.js";
import { runLogFolder } from "./runFolders.js";

afterEach(() => vi.unstubAllEnvs());

test("a run without its program, or at a full brake, is refused", async () => {
  const boardFolderPath = await makeBoard(1);
  const bin = await makeFolder();
  vi.stubEnv("PATH", bin);
  vi.stubEnv("HOME", bin);
  const check = (agentId: string) =>
    assertRunCanBegin({ boardFolderPath, agentId, taskId: "TASK-0007" });
  await expect(check("codex")).rejects.toThrow(
    "Ostrand can't run Codex: codex was not found on PATH. Install it, then start again.",
  );
  await makeStandIn(bin, "codex");
  await check("codex");

  // The ceiling is read from the environment at each check, so it holds at once. The board has no
  // log yet, so the next check still passes.
  vi.stubEnv("CORVANE_BUDGET_CEILING", "50000");
  await check("codex");
  const logs = runLogFolder(boardFolderPath);
  await mkdir(logs);
  const log = path.join(logs, "run-1.log");
  // The log reports exactly the ceiling, 50,000 against 50000, so reaching it is enough for a
  // refusal.
  await writeFile(log, "# Ostrand run run-1\n# agent=codex\n\ntokens used\n50,000\n");
  await expect(check("codex")).rejects.toThrow(
    "Ostrand didn't start Codex on TASK-0007: this board has reached your start brake.",
  );
});
