import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "vitest";
import { type Machine, openMachine, openOnBoard, prepareRuns } from "./machine.js";
import { dispatchTo, openWorkshop, pressNext, waitForNext } from "./workshop.js";

const FOLDER = "docs/pictures";

const SEARCH = `export function search(events, words) {
  return events.filter((event) => words.every((word) => event.title.includes(word)));
}
`;
const SORTED = `export function search(events, words) {
  const found = events.filter((event) => words.every((word) => event.title.includes(word)));
  return found.sort((one, other) => one.start - other.start);
}
`;
const TEST = `import assert from "node:assert/strict";
import test from "node:test";
import { search } from "../src/search.js";

test("finds events by their titles", () => {
  const events = [{ title: "Jazz in the park", start: 2 }];
  assert.deepEqual(search(events, ["park"]), events);
});
`;
const NEW_TEST = `${TEST}
test("lists the next event first", () => {
  const events = [
    { title: "Jazz in the park", start: 2 },
    { title: "Jazz for children", start: 1 },
  ];
  assert.deepEqual(search(events, ["Jazz"]).map(({ start }) => start), [1, 2]);
});
`;

/** Replaces an agent. It writes these files in its copy, commits them, and returns with these words. */
async function returnWith(machine: Machine, files: Record<string, string>, verdict: string) {
  const work = JSON.stringify(files);
  await writeFile(
    join(machine.home, "work.mjs"),
    `import { writeFileSync } from "node:fs";
for (const [name, text] of Object.entries(${work})) writeFileSync(name, text);`,
  );
  await machine.installProgram(
    "codex",
    `TASK=$(basename "$PWD" | grep -o 'TASK-.*')
node "$HOME/work.mjs"; git add -A; git commit -qm Work
printf '\\n\`\`\`text\\nTAVRIN_SIGNAL:\\ntask=%s\\nstate=REVIEW_READY\\nverdict=${verdict}\\n\`\`\`\\n' "$TASK"`,
  );
}

test("takes a picture of My work with a returned task, in each theme", async () => {
  const machine = await openMachine();
  prepareRuns(machine);
  machine.environment.ANTHROPIC_API_KEY = "none";
  const { board, repository } = await openWorkshop(
    ["node", "--test"],
    {
      "package.json": `{ "name": "town-events", "type": "module" }\n`,
      "src/search.js": SEARCH,
      "test/search.test.js": TEST,
    },
    machine,
  );
  const app = await machine.start();
  await app.ask("scanBoardFolder", board, { connect: true });
  const create = async (title: string, objective: string, owner: string) => {
    const { filePath, filename } = await app.ask("createTask", {
      folderPath: board,
      title,
      objective,
      owner,
      reviewer: "operator",
      governor: "operator",
    });
    return { boardFolderPath: board, filePath, taskId: /^TASK-\d+/.exec(filename)?.[0] ?? "" };
  };
  const run = async (title: string, objective: string, agent: string) => {
    const task = await create(title, objective, agent);
    await app.ask("startAgentRun", await dispatchTo(agent, app, task, repository));
    return task;
  };
  await create("Say in the footer who runs the site", "Name the town's office.", "codex");
  await machine.installProgram("claude", "sleep 600");
  await run("Show events of the neighbouring towns", "Read their calendars too.", "claude");
  await returnWith(
    machine,
    { "src/search.js": SORTED, "test/search.test.js": NEW_TEST },
    "Search results now begin with the next event. A test holds that.",
  );
  await run(
    "List the next event first",
    "Search results come in any order. Put the earliest event first, with a test.",
    "codex",
  );
  await openOnBoard(app, board, { stored: { "corvane.sandboxRepoPath": repository.top } });
  const { page } = app;
  setTimeout(()=>void page.screenshot({ path: "/tmp/p.png" }), 15000);
  await page
    .getByRole("button", { name: /^List the next event first/ })
    .last()
    .click();
  await pressNext(page, "Run checks");
  await waitForNext(page, "Accept");
  await page.screenshot({ path: "/tmp/p.png" });
  await app.quit();
  await machine.close();
});
