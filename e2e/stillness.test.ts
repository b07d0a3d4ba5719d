/*
 * Gives one task to two agents whose programs run until the test tells them to end, then checks
 * that a HOLD typed for one agent survives the return of the other. The setup installs both
 * programs, creates the task and dispatches it once per agent, which leaves ready start inputs in
 * `runs`. A run is started with `begins`. It ends when `returns` writes a file into the machine's
 * home, which the program is polling for. A run must have begun before `returns` is called,
 * because that function waits for the run to show up as exited.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { beforeEach, expect, test } from "vitest";
import type { RunStartInput } from "../common/runs/runs.js";
import type { TestRepository } from "../main/repository/testing/testRepository.js";
import { type Machine, openOnBoard, type RunningApp, sharedMachine } from "./machine.js";
import { createTask, enterNotes, openListWorkshop } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;
let app: RunningApp;
let page: Page;
/** What starts a run of each agent on the one task of this board. */
let runs: Record<"claude" | "codex", RunStartInput>;

const TASK = "TASK-0001";

/** Both agents have the task, and none was run yet. */
beforeEach(async () => {
  machine = await sharedMachine();
  ({ board, repository } = await openListWorkshop(machine));
  // The programs are in place before any run can start. Both names get the same script, but each
  // watches its own file, so one agent can end while the other goes on.
  for (const agent of ["claude", "codex"]) await installWaiting(agent);
  app = await machine.running();
  page = app.page;
  const task = await createTask(app, board, "claude");
  const give = async (agent: string): Promise<RunStartInput> => {
    const sandboxRepoPath = repository.top;
    const { inboxPath, sandbox } = await app.ask("dispatchPacket", {
      ...{ ...task, agent, sandboxRepoPath },
    });
    const { boardFolderPath, taskId, filePath: packetPath } = task;
    // A packet that was dispatched without a sandbox is started with an explicit null workspace.
    const workspace = sandbox?.workspace ?? null;
    return {
      ...{ boardFolderPath, taskId, agent, packetPath, workspace },
      ...{ mode: "execute", handoffPath: inboxPath },
    };
  };
  runs = { claude: await give("claude"), codex: await give("codex") };
});

/** An agent that works until `returns` says how it ends. */
function installWaiting(agent: string): Promise<void> {
  // The program checks ten times a second for its file, reads the state from it and deletes it, so
  // that a second run would wait again. It then commits a change and prints a signal block with
  // that state, unless the state is `nothing`.
  return machine.installProgram(
    agent,
    `ends="${join(machine.home, `${agent}-ends`)}"
until [ -e "$ends" ]; do sleep 0.1; done
state=$(cat "$ends"); rm "$ends"
echo "sorted by ${agent}" > list.txt; git commit -qam Sort
[ $state = nothing ] || printf '\\n\`\`\`text\\nTAVRIN_SIGNAL:\\ntask=${TASK}\\nstate=%s\\nverdict=Done by ${agent}.\\n\`\`\`\\n' $state`,
  );
}

const begins = (agent: "claude" | "codex") => app.ask("startAgentRun", runs[agent]);

/** Ends the agent's run, and waits until the page knows it. */
async function returns(agent: "claude" | "codex", state = "RETURNED"): Promise<void> {
  await writeFile(join(machine.home, `${agent}-ends`), state);
  await expect
    .poll(async () => (await app.ask("listAgentRuns", board)).find((run) => run.agent === agent))
    .toMatchObject({ status: "exited" });
  // In this case the program printed no signal, so there is no return to wait for.
  if (state === "nothing") return;
  await expect
    .poll(async () => (await app.ask("readOpsSnapshot", board)).latestLaneReturns)
    .toContainEqual(expect.objectContaining({ agent }));
  // The page reads the board again half a second after each change.
  await page.waitForTimeout(1500);
}

test("records a HOLD for the agent whose button was pressed, while another one returns", async () => {
  await begins("codex");
  await begins("claude");
  await returns("claude");
  await openOnBoard(app, board);
  await enterNotes(app);
  await page.getByTitle(`HOLD Claude Code on ${TASK}`).first().click();
  // The text is typed with bare key presses and not filled into a field. Both halves land wherever
  // the focus is, so the reason comes out whole only if Codex's return leaves the open form and
  // its focus alone.
  await page.keyboard.type("Claude waits ");
  await returns("codex");
  await page.keyboard.type("for the design.");
  await page.getByRole("button", { name: "Record HOLD" }).click();
  // The array must match in length too: a second held lane, for example one for Codex, would fail
  // here.
  await expect
    .poll(async () => (await app.ask("readOpsSnapshot", board)).heldLanes)
    .toMatchObject([{ agent: "claude", reason: "Claude waits for the design." }]);
});
