import { existsSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { RunEventPayload, RunStartInput } from "../common/runs/runs.js";
import type { TestRepository } from "../main/repository/testing/testRepository.js";
import { clickToClose, type Machine, type RunningApp, waitFor } from "./machine.js";
import { dispatchToCodex, openWorkshop, prepareRuns, printReturn } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  ({ machine, board, repository } = await openWorkshop(["test", "-e", "done.txt"]));
  await prepareRuns(machine);
});
afterEach(() => machine.close());

const installCodex = (script: string) => machine.installProgram("codex", script);

async function dispatchTask(app: RunningApp): Promise<RunStartInput> {
  return dispatchToCodex(app, board, repository);
}

async function runOf(app: RunningApp, runId: string): Promise<RunEventPayload | undefined> {
  const runs = await app.ask("listAgentRuns", board);
  return runs.find((run) => run.runId === runId);
}

test("creates, dispatches, runs, checks and accepts a task", async () => {
  await installCodex(`echo first; while [ ! -e ${machine.home}/go ]; do sleep 0.1; done
echo done > done.txt; git add -A; git commit -qm Sort
${printReturn}`);
  const app = await machine.start();
  const start = await dispatchTask(app);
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
  await writeFile(join(machine.home, "go"), "");
  const run = await waitFor("the return", async () => {
    const now = await runOf(app, runId);
    return now?.returnLane ? now : undefined;
  });
  expect(run).toMatchObject({ status: "exited", returnLane: "log-fallback" });
  const packet = await readFile(start.packetPath, "utf8");
  expect(packet).toContain("\nState: RETURNED\n");
  expect(packet).toContain("\nagent=codex\nstate=RETURNED\nverdict=Sorted\n");

  const { boardFolderPath, taskId, packetPath: filePath, workspace: workspacePath } = start;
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
  await app.quit();
});

test("leaves an agent running when quitting, and finds it after the next start", async () => {
  const end = join(machine.home, "end");
  await installCodex(`i=0; while [ $i -lt 1500 ] && [ ! -e ${end} ]; do
yes line | head -c 100000; sleep 0.1; i=$((i+1)); done
echo > ${machine.home}/last`);
  const app = await machine.start();
  const start = await dispatchTask(app);
  const { runId } = await app.ask("startAgentRun", start);
  await app.page.keyboard.press("Control+q");
  await app.page.keyboard.press("Control+q");
  const question = await app.otherPage("Agent runs still running");
  await question.getByText("1 agent run is still running.").waitFor();
  await question.getByText(`Codex on ${start.taskId} (running)`).waitFor();
  await clickToClose(question, "Cancel");
  expect(await runOf(app, runId)).toMatchObject({ status: "running" });

  await app.page.close({ runBeforeUnload: true });
  const again = await app.otherPage("Agent runs still running");
  await clickToClose(again, "Keep them running and quit");
  await app.exited;

  const next = await machine.start();
  await waitFor("the run's agent", async () => {
    return (await runOf(next, runId))?.status === "running-from-before" || undefined;
  });
  await expect(next.ask("startAgentRun", start)).rejects.toThrow("is still running from before");
  expect(existsSync(join(machine.home, "temp", "corvane-runs", runId, "task"))).toBe(true);
  await writeFile(end, "");
  await waitFor("the agent's last file", () => existsSync(join(machine.home, "last")) || undefined);
  await waitFor("its end", async () => {
    return (await runOf(next, runId))?.status === "unknown-after-quit" || undefined;
  });
  await next.quit();
});

/**
 * A script that starts several processes instead of becoming the agent: one leaves its process
 * group, and one ignores signals.
 */
const FAMILY = `setsid sleep 601 & (trap '' TERM; while :; do sleep 0.2; done) & sleep 600`;

test("stops the run and all its processes with Stop and quit", async () => {
  await installCodex(FAMILY);
  const app = await machine.start();
  const { runId } = await app.ask("startAgentRun", await dispatchTask(app));
  await app.page.keyboard.press("Control+q");
  const question = await app.otherPage("Agent runs still running");
  await clickToClose(question, "Stop and quit");
  await app.exited;
  expect(await machine.processes()).toEqual([]);
  const next = await machine.start();
  expect(await runOf(next, runId)).toMatchObject({ status: "killed" });
  await next.quit();
});

test("offers to stop processes left by a killed app, and stops them", async () => {
  await installCodex(FAMILY);
  const app = await machine.start();
  const { pid } = await app.ask("startAgentRun", await dispatchTask(app));
  process.kill(app.pid, "SIGKILL");
  await app.exited;
  const next = await machine.start();
  const survey = await next.ask("startupResourceSurvey");
  expect(survey?.corvaneOrphans).toMatchObject([{ pid, name: "codex" }]);
  const request = { boardFolderPath: board };
  expect(await next.ask("reclaimResources", request)).toMatchObject({
    noop: false,
    ownProcessesKilled: [{ pid, killed: true }],
  });
  expect((await next.ask("startupResourceSurvey"))?.corvaneOrphans).toEqual([]);
  const record = await readFile(join(board, ".tavrin", "events.jsonl"), "utf8");
  expect(record.match(/"state":"(?:PLANNED|RECLAIMED)"/g)).toHaveLength(2);
  await next.quit();
});
