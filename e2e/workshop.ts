import { existsSync } from "node:fs";
import { mkdir, mkdtemp, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Locator, Page } from "playwright-core";
import type { CreateTaskRequest } from "../common/board/packet/newTask.js";
import type { RunStartInput } from "../common/runs/runs.js";
import { PROJECTS_KEY } from "../common/shell/pageValues.js";
import { setGitSettings } from "../main/repository/testing/gitSettings.js";
import {
  makeTestRepository,
  type TestRepository,
} from "../main/repository/testing/testRepository.js";
import type { ProjectRecord } from "../src/project/projectRecord.js";
import { type Machine, openMachine, openOnBoard, type RunningApp, waitFor } from "./machine.js";

export interface Workshop {
  machine: Machine;
  /** An empty folder that the application can open as a board. */
  board: string;
  repository: TestRepository;
}

/**
 * Creates a repository with one check, which runs this command, and a folder for a board. Without
 * `shared`, they get a machine of their own.
 */
export async function openWorkshop(
  check: readonly string[],
  files: Record<string, string> = { "README.md": "hello\n" },
  shared?: Machine,
): Promise<Workshop> {
  const machine = shared ?? (await openMachine());
  setGitSettings(join(machine.home, ".gitconfig"));
  const folder = shared ? await mkdtemp(join(machine.home, "workshop-")) : machine.home;
  const board = join(folder, "board");
  await mkdir(board);
  const verify = { version: 1, checks: [{ name: "unit", command: check }] };
  const repository = makeTestRepository(join(folder, "shop"), {
    ".corvane/verify.json": JSON.stringify(verify),
    ...files,
  });
  return { machine, board, repository };
}

/** Makes git wait in a hook of the repository until `goOn` is called. */
export async function holdHook(
  { top }: TestRepository,
  name: "post-checkout" | "commit-msg",
): Promise<{ begun(): Promise<unknown>; goOn(): Promise<void> }> {
  const [begun, go] = [`${top}-${name}-begun`, `${top}-${name}-go`];
  const hook = join(top, ".git", "hooks", name);
  await mkdir(dirname(hook), { recursive: true });
  const script = `#!/bin/sh\ntouch "${begun}"\nuntil [ -e "${go}" ]; do sleep 0.1; done\n`;
  await writeFile(hook, script, { mode: 0o755 });
  return {
    begun: () => waitFor(`the hook ${name}`, () => existsSync(begun) || undefined),
    goOn: () => writeFile(go, ""),
  };
}

interface CreatedTask {
  boardFolderPath: string;
  filePath: string;
  taskId: string;
}

/** Opens the folder as the application's board and creates one task. */
export async function createTask(
  app: RunningApp,
  boardFolderPath: string,
  owner: string,
  asked: Partial<CreateTaskRequest> = {},
): Promise<CreatedTask> {
  await app.ask("scanBoardFolder", boardFolderPath, { connect: true });
  const { filePath, filename } = await app.ask("createTask", {
    folderPath: boardFolderPath,
    title: "Sort the list",
    objective: "Sort the list as docs/report.md says.",
    owner,
    reviewer: "operator",
    governor: "operator",
    ...asked,
  });
  return { boardFolderPath, filePath, taskId: /^TASK-\d+/.exec(filename)?.[0] ?? "" };
}

/** Opens the form for a new task. What is typed before its first field has the focus is lost. */
export async function openTaskForm(page: Page): Promise<void> {
  await page.keyboard.press("Control+n");
  await page.getByLabel("Task title").and(page.locator(":focus")).waitFor();
}

/** Waits until the button is enabled and has the focus. */
export async function waitForNext(page: Page, name: string | RegExp): Promise<void> {
  const button = page.getByRole("button", { name, disabled: false });
  await waitFor(`the focus on ${name}`, async () => {
    const isNext = await button
      .evaluateAll((found) => found.includes(document.activeElement as HTMLElement))
      .catch(() => false);
    return isNext || undefined;
  });
}

/** Presses the button with the keyboard as soon as it is enabled and has the focus. */
export async function pressNext(page: Page, name: string | RegExp): Promise<void> {
  await waitForNext(page, name);
  await page.keyboard.press("Enter");
}

/** Presses a button with the keyboard, from where the focus then goes on to the next step. */
export async function pressKey(place: Page | Locator, name: string | RegExp): Promise<void> {
  await place.getByRole("button", { name, disabled: false }).last().press("Enter");
}

/** Whether nothing covers the element where it stands on the screen. Runs in the page. */
export const isOnTop = (element: Element) => {
  const { x, bottom } = element.getBoundingClientRect();
  return element.contains(document.elementFromPoint(x + 5, bottom - 5));
};

const threadOn = (page: Page) => page.getByRole("region", { name: "Task thread" });

/** Opens the newest task on My work with the keyboard. */
export async function openTask(page: Page): Promise<void> {
  // Until the page has changed, the last of these buttons may be another one.
  await threadOn(page).waitFor({ state: "detached" });
  await pressKey(page, /^Sort the list/);
}

/** Opens the working notes of the newest task on My work. */
export async function enterNotes({ page }: RunningApp): Promise<void> {
  await openTask(page);
  await page.getByRole("button", { name: "Open the working notes →" }).click();
  await threadOn(page).waitFor();
}

/** A workshop whose check requires a sorted list. */
export function openListWorkshop(machine: Machine): Promise<Workshop> {
  const check = ["grep", "-q", "sorted", "list.txt"];
  return openWorkshop(check, { "list.txt": "unsorted\n" }, machine);
}

/** Opens the page of a stored project. */
export async function openProject(
  app: RunningApp,
  boardFolderPath: string,
  changes: Partial<ProjectRecord>,
): Promise<void> {
  const project: ProjectRecord = {
    id: "p-sort",
    missionId: "mission-sort",
    title: "Sort the list",
    subtitle: "",
    workflow: "build",
    state: "gathering",
    chat: [],
    dashboard: [],
    preview: {},
    cost: { label: "" },
    isDogfood: false,
    ...changes,
  };
  const stored = { [`${PROJECTS_KEY}/${project.id}`]: JSON.stringify(project) };
  await openOnBoard(app, boardFolderPath, { address: `#/project/${project.id}`, stored });
}

/**
 * Installs a script that replaces an agent: it works in its copy, commits, and returns the given
 * text.
 */
export async function installSorter(
  machine: Machine,
  program: string,
  { state, verdict }: { state: string; verdict: string },
): Promise<void> {
  await machine.installProgram(
    program,
    `TASK=$(basename "$PWD" | grep -o 'TASK-.*')
echo "sorted: ${verdict}" > list.txt; git add -A; git commit -qm Sort
printf '\\n\`\`\`text\\nTAVRIN_SIGNAL:\\ntask=%s\\nstate=${state}\\nverdict=${verdict}\\nfiles_changed=list.txt\\n\`\`\`\\n' "$TASK"`,
  );
}

/** Dispatches a task in a copy of the repository. Returns the input that starts the agent's run. */
export async function dispatchTo(
  agent: string,
  app: RunningApp,
  task: CreatedTask,
  repository: TestRepository,
): Promise<RunStartInput> {
  const { inboxPath, sandbox } = await app.ask("dispatchPacket", {
    ...task,
    agent,
    sandboxRepoPath: repository.top,
  });
  return {
    boardFolderPath: task.boardFolderPath,
    taskId: task.taskId,
    agent: agent.toLowerCase(),
    mode: "execute",
    packetPath: task.filePath,
    handoffPath: inboxPath,
    workspace: sandbox?.workspace ?? null,
  };
}

/** The same with a new task, for Codex. */
export async function dispatchToCodex(
  app: RunningApp,
  board: string,
  repository: TestRepository,
): Promise<RunStartInput> {
  return await dispatchTo("Codex", app, await createTask(app, board, "codex"), repository);
}

/** For the script of a replaced agent: prints the return of the task whose copy it runs in. */
export const printReturn = `printf '\\n\`\`\`text\\nTAVRIN_SIGNAL:\\ntask=%s\\nstate=RETURNED\\nverdict=Sorted\\n\`\`\`\\n' "$(basename "$PWD" | grep -o 'TASK-.*')"`;
/** Opens a window on a board with this many tasks. */
export async function openBoardWith(
  tasks: number,
): Promise<{ machine: Machine; page: Page; packet: string; text: string }> {
  const machine = await openMachine();
  const queue = join(machine.home, "board", "queue");
  await mkdir(queue, { recursive: true });
  const packet = (number: number) => join(queue, `TASK-${number}-mend.md`);
  const textOf = (number: number) =>
    `# TASK-${number} - Mend\n\nState: READY\n\n${"A sentence about the work.\n".repeat(160)}`;
  for (let number = 1; number <= tasks; number += 1) {
    await writeFile(packet(number), textOf(number));
  }
  const app = await machine.start();
  await openOnBoard(app, join(queue, ".."));
  return { machine, page: app.page, packet: packet(1), text: textOf(1) };
}
