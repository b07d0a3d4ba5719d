/*
 * Runs agent programs through the app's requests, with shell scripts installed under the agent's
 * name. The first test follows a run from its first output to its return, then checks and accepts
 * the work. The second quits the app during a run and looks for surviving processes. Both dispatch
 * a task first, because the start request needs the paths which the dispatch returns.
 */
import { readFile, writeFile } from "node:fs/promises";
import { beforeEach, expect, test } from "vitest";
import type { RunEventPayload, RunStartInput } from "../common/runs/runs.js";
import type { TestRepository } from "../main/repository/testing/testRepository.js";
import { clickToClose, type Machine, type RunningApp, sharedMachine, waitFor } from "./machine.js";
import { dispatchToCodex, openWorkshop, printReturn } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  machine = await sharedMachine();
  // The repository starts without done.txt, so the check passes only after the agent has made that
  // file.
  ({ board, repository } = await openWorkshop(["test", "-e", "done.txt"], {}, machine));
});

const installCodex = (script: string) => machine.installProgram("codex", script);

async function dispatchTask(app: RunningApp): Promise<RunStartInput> {
  return dispatchToCodex(app, board, repository);
}

/**
 * Asks again on each call, so callers see the run's current state, or undefined if the board
 * doesn't list it.
 */
async function runOf(app: RunningApp, runId: string): Promise<RunEventPayload | undefined> {
  const runs = await app.ask("listAgentRuns", board);
  return runs.find((run) => run.runId === runId);
}

test("creates, dispatches, runs, checks and accepts a task", async () => {
  // The script prints one line and then waits for a file that the test writes. Without this stop
  // it could end before the test had seen it running.
  await installCodex(`echo first; while [ ! -e "${board}-go" ]; do sleep 0.1; done
echo done > done.txt; git add -A; git commit -qm Sort
${printReturn}`);
  const app = await machine.running();
  const start = await dispatchTask(app);
  // The listener is added before the run starts, so that no early event is missed. It keeps the
  // status and first line of the output, here "running first".
  await app.page.evaluate(() => {
    const seen: string[] = [];
    Object.assign(window, { seen });
    window.tavrin?.onRunEvent(({ status, tail }) => seen.push(`${status} ${tail.split("\n")[0]}`));
  });
  const { runId } = await app.ask("startAgentRun", start);
  const seen = () => app.page.evaluate((): string[] => Reflect.get(window, "seen"));
  await waitFor(
    "the first output",
    async () => (await seen()).includes("running first") || undefined,
  );
  await writeFile(`${board}-go`, "");
  const run = await waitFor("the return", async () => {
    const now = await runOf(app, runId);
    return now?.returnLane ? now : undefined;
  });
  expect(run).toMatchObject({ status: "exited", returnLane: "log-fallback" });
  const packet = await readFile(start.packetPath, "utf8");
  expect(packet).toContain("\nState: RETURNED\n");
  expect(packet).toContain("\nagent=codex\nstate=RETURNED\nverdict=Sorted\n");

  const { boardFolderPath, taskId, packetPath: filePath, workspace: workspacePath } = start;
  // Renames the fields of the start request to those that the check and the acceptance expect.
  const task = { boardFolderPath, taskId, filePath, workspacePath: workspacePath ?? "" };
  expect(await app.ask("verifyWorkspace", task)).toMatchObject({ allPassed: true });
  const accept = {
    ...task,
    agentId: "codex",
    action: "accept",
    state: "AUDITED",
    verdict: "Good.",
  };
  await app.ask("appendPacketEvent", accept);
  expect(await readFile(filePath, "utf8")).toContain("\nState: AUDITED\n");
});

/**
 * A script that starts several processes instead of becoming the agent: one leaves its process
 * group, and one ignores signals.
 */
const FAMILY = `setsid sleep 601 & (trap '' TERM; while :; do sleep 0.2; done) & sleep 600`;

test("stops the run and all its processes with Stop and quit", async () => {
  await installCodex(FAMILY);
  const app = await machine.running();
  const { runId } = await app.ask("startAgentRun", await dispatchTask(app));
  await app.page.keyboard.press("Control+q");
  const question = await app.otherPage("Agent runs still running");
  await clickToClose(question, "Stop and quit");
  await app.exited;
  // Even the process with its own session and the one that ignores TERM must be gone. A signal to
  // the process group misses the first, and only KILL ends the second.
  expect(await machine.processes()).toEqual([]);
  // A new start of the app shows that the end of the run was stored, not just held in memory.
  const next = await machine.running();
  expect(await runOf(next, runId)).toMatchObject({ status: "killed" });
});
