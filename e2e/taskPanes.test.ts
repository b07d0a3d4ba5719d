import { afterEach, beforeEach, expect, test } from "vitest";
import type { TestRepository } from "../main/repository/testing/testRepository.js";
import type { ProjectRecord } from "../src/task/projectRecord.js";
import { type Machine, openOnBoard, type RunningApp, waitFor } from "./machine.js";
import { dispatchToCodex, openWorkshop, prepareRuns, printReturn } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  ({ machine, board, repository } = await openWorkshop(["true"], { "list.txt": "unsorted\n" }));
  await prepareRuns(machine);
});
afterEach(() => machine.close());

/** The page of a stored project. */
async function openProject(app: RunningApp, changes: Partial<ProjectRecord>): Promise<void> {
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
  const stored = { "corvane.projects.v1": JSON.stringify({ [project.id]: project }) };
  await openOnBoard(app, board, { address: `#/project/${project.id}`, stored });
  app.page.setDefaultTimeout(60_000);
}

/** A stand-in for Codex that works in its copy and returns. */
async function codexWrites(text: string): Promise<void> {
  await machine.installProgram(
    "codex",
    `echo "${text}" > list.txt; sleep 1; ${printReturn.replace("Sorted", text)}`,
  );
}

test("the Code tab follows an agent from round to round", async () => {
  await codexWrites("first round");
  const app = await machine.start();
  const { page } = app;
  const run = await dispatchToCodex(app, board, repository);
  await openProject(app, {
    agents: ["codex"],
    crewStatus: [{ id: "codex", status: "returned", taskId: run.taskId }],
  });
  await page.getByRole("tab", { name: "Code" }).click();
  await page.getByText("No changes in this sandbox").waitFor();

  await app.ask("startAgentRun", run);
  await page.getByText("+first round").waitFor();
  await page.getByText("Some changes in this copy aren't committed.").waitFor();
  await codexWrites("second round");
  await waitFor("the end of the first run", async () => {
    const [first] = await app.ask("listAgentRuns");
    return first?.status === "exited" || undefined;
  });
  await app.ask("startAgentRun", run);
  await page.getByText("+second round").waitFor();
  expect(await page.getByText("+first round").count()).toBe(0);

  repository.git("worktree", "remove", "--force", run.workspace ?? "");
  await page.getByRole("button", { name: `codex · ${run.taskId}` }).click();
  await page.getByText(/^Diff unavailable: /).waitFor();
  await app.quit();
});
