import { chmod, mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { onTestFinished, vi } from "vitest";
import type { RunStartInput } from "../../../common/runs/runs.js";
import { dispatchOf, pinOf } from "../../board/lanes/testing/chain.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { openBoardFolder } from "../../record/boardPathSafety.js";
import { ABSOLUTE_MAX_CONCURRENCY } from "../budget/capacityPlan.js";
import { acquireRunSlot, activeSlotCount, type RunSlotTicket } from "../budget/resourceGovernor.js";
import { stopRun } from "../runControls.js";
import { activeRuns, flushRunHistory, unwatchedRuns } from "../runRecords.js";

/**
 * A board, and an isolated environment with its own home folder and search path.
 * Without it, a test would start real agents or clean up real runs.
 */
export async function makeRunBoard() {
  const { close, ...runBoard } = await openRunBoard();
  onTestFinished(close);
  return runBoard;
}

/** The same for a benchmark, which has to close it. */
export async function openRunBoard() {
  const machine = await realpath(await mkdtemp(path.join(os.tmpdir(), "run-board-")));
  const at = (...names: string[]) => path.join(machine, ...names);
  const [board, bin, home] = [at("board"), at("bin"), at("home")];
  for (const folder of [board, bin, home]) await mkdir(folder);
  await openBoardFolder(board, { connect: true });
  vi.stubEnv("PATH", `${bin}${path.delimiter}${process.env.PATH}`);
  vi.stubEnv("HOME", home);
  vi.stubEnv("XDG_CONFIG_HOME", undefined);
  vi.stubEnv("CORVANE_BUDGET_CEILING", undefined);
  // Allows every run that a test starts, even on a small machine.
  const host = [
    vi.spyOn(os, "availableParallelism").mockReturnValue(2 * ABSOLUTE_MAX_CONCURRENCY),
    vi.spyOn(os, "totalmem").mockReturnValue(2 ** 36),
    vi.spyOn(os, "freemem").mockReturnValue(2 ** 35),
  ];

  return {
    board,
    machine,

    async close(): Promise<void> {
      const started = [...activeRuns.values(), ...unwatchedRuns.values()];
      await Promise.all(started.map(({ record }) => stopRun(record.runId)));
      await vi.waitUntil(() => activeRuns.size === 0, 10_000);
      await flushRunHistory();
      vi.unstubAllEnvs();
      for (const fact of host) fact.mockRestore();
      await rm(machine, { recursive: true, force: true, maxRetries: 5 });
    },

    at: (...names: string[]) => path.join(board, ...names),

    /** Creates a stand-in for an agent program on the search path. `script` is shell code. */
    async agent(name: string, script: string): Promise<string> {
      const file = path.join(bin, name);
      await writeFile(file, `#!/bin/sh\n${script}\n`);
      await chmod(file, 0o755);
      return file;
    },

    /** Dispatches the task to the agent, and returns the input of the run that this allows. */
    async dispatch(agent = "codex", taskId = "TASK-0007", id = "d1"): Promise<RunStartInput> {
      const packetPath = path.join(board, "queue", `${taskId}-sort-the-list.md`);
      const inboxPath = path.join(board, "inbox", agent, `${id}-execute.md`);
      const workspace = path.join(machine, `${agent}-${taskId}`);
      await mkdir(path.dirname(inboxPath), { recursive: true });
      await mkdir(workspace, { recursive: true });
      await writeFile(packetPath, `# ${taskId} — Sort the list\nState: IN_PROGRESS\n`, {
        flag: "a",
      });
      await writeFile(inboxPath, "Sort the list.\n");
      const record = dispatchOf(taskId, agent, {
        id: `${id}-${taskId}-${agent}`,
        packetPath,
        inboxPath,
        pin: pinOf(workspace),
      });
      await appendBoardEventLine(board, record);
      return {
        boardFolderPath: board,
        taskId,
        agent,
        mode: "execute",
        packetPath,
        handoffPath: inboxPath,
        workspace,
      };
    },
  };
}

/** A shell command that prints a return for the task in whose copy it runs. */
export function printReturn(verdict = "Done"): string {
  const lines = ["", "```text", "TAVRIN_SIGNAL:", "task=TASK-%s", "state=RETURNED"];
  const format = [...lines, `verdict=${verdict}`, "```", ""].join("\\n");
  return `printf '${format}' "\${PWD##*TASK-}"`;
}

/** Takes all slots, so that the next start has to wait. The returned function releases them. */
export async function fillSlots(): Promise<() => void> {
  const slots: RunSlotTicket[] = [];
  while (activeSlotCount() < ABSOLUTE_MAX_CONCURRENCY) slots.push(await acquireRunSlot());
  return () => {
    for (const slot of slots) slot.release();
  };
}
