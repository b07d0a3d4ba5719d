/*
 * Takes the pictures of a returned task in a light and a dark version and writes them below the
 * working directory. It fills a board with three tasks: one waiting, one whose agent keeps
 * running, and one whose substitute agent commits a real change and returns. It then runs the
 * checks through the page, shows the changes, and puts short folder names in place of the real
 * ones before each picture.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "vitest";
import { type Machine, openMachine, openOnBoard, prepareRuns } from "./machine.js";
import { createTask, dispatchTo, openWorkshop, pressNext, waitForNext } from "./workshop.js";

const FOLDER = "docs/pictures";

const SEARCH = `export const search = (offers, word) =>
  offers.filter(({ title }) => title.includes(word));
`;
/**
 * Sorts by rising price, so an offer at 4 comes before one at 9.
 */
const SORTED = `export const search = (offers, word) =>
  offers
    .filter(({ title }) => title.includes(word))
    .sort((one, other) => one.price - other.price);
`;
/**
 * Only one title contains "Uji", so this test passes with the offers sorted or not. The change can
 * therefore be checked without changing the test.
 */
const TEST = `import assert from "node:assert/strict";
import test from "node:test";
import { search } from "../src/search.js";

test("finds offers by their titles", () => {
  const teas = [{ title: "Green tea from Uji", price: 9 }, { title: "Mint tea", price: 4 }];
  assert.deepEqual(search(teas, "Uji"), [teas[0]]);
});
`;

/** Replaces Codex. It writes this file in its copy, commits it, and says this. */
async function installAuthor(machine: Machine, file: string, text: string, verdict: string) {
  // The program commits with `--all`, which takes in only files that git already tracks, so `file`
  // has to be in the repository beforehand. `JSON.stringify` turns the texts into valid literals
  // inside the generated code.
  const program = join(machine.home, "author.mjs");
  await writeFile(
    program,
    `import { execSync } from "node:child_process";
import { writeFileSync } from "node:fs";
writeFileSync(${JSON.stringify(file)}, ${JSON.stringify(text)});
execSync("git commit --quiet --all --message 'Sort what was found'");
console.log(${JSON.stringify(`\n\`\`\`text
TAVRIN_SIGNAL:
task=TASK-0003
state=REVIEW_READY
verdict=${verdict}
files_changed=${file}
\`\`\``)});`,
  );
  await machine.installProgram("codex", `exec node "${program}"`);
}

test("My work, with a task that its agent has returned", async () => {
  const machine = await openMachine();
  prepareRuns(machine);
  machine.environment.ANTHROPIC_API_KEY = "none";
  // This agent never returns while the pictures are taken, so its task is shown as running.
  await machine.installProgram("claude", "sleep 600");
  const verdict = "Search results now begin with the cheapest offer.";
  await installAuthor(machine, "src/search.js", SORTED, verdict);
  const files = {
    "package.json": '{ "type": "module" }\n',
    "src/search.js": SEARCH,
    "test/search.test.js": TEST,
  };
  const { board, repository } = await openWorkshop(["node", "--test"], files, machine);
  const app = await machine.start();
  // Tasks are created one after another, because the substitute author names TASK-0003 in its
  // return. Its task must stay the third.
  const run = async (agent: string, words: { title: string; objective: string }) => {
    const task = await createTask(app, board, agent, words);
    await app.ask("startAgentRun", await dispatchTo(agent, app, task, repository));
  };
  const footer = "Say in the footer who runs the shop";
  // Created but never started, so the board also has a waiting task.
  await createTask(app, board, "codex", { title: footer, objective: "Name its owner." });
  const stock = "Show when a tea is in stock again";
  await run("claude", { title: stock, objective: "Read the supplier's list." });
  const title = "Begin search results with the cheapest offer";
  const objective = "Offers are found in any order. Begin with the cheapest.";
  await run("codex", { title, objective });

  await openOnBoard(app, board, { stored: { "corvane.sandboxRepoPath": repository.top } });
  const { page } = app;
  await page.getByRole("button", { name: title }).last().press("Enter");
  await pressNext(page, "Run checks");
  await waitForNext(page, "Accept");
  // The picture must show the finished check, so the result is awaited before the changes are
  // opened.
  await page.getByText("1 check passed against the dispatch pin.").waitFor();
  await page.getByText("Show the changes").click();
  await page.getByText(".sort(").waitFor();
  await mkdir(FOLDER, { recursive: true });
  for (const [name, colorScheme] of [
    ["day", "light"],
    ["night", "dark"],
  ] as const) {
    // Reduced motion keeps a half-finished animation out of the picture.
    await page.emulateMedia({ colorScheme, reducedMotion: "reduce" });
    // These lie in folders of this machine. An operator's have names that he chose.
    for (const [folder, chosen] of [
      [board, "~/shop-board"],
      [repository.top, "~/shop"],
    ] as const) {
      // `evaluateAll` also accepts no match, as in the second round, when the names may be
      // replaced already.
      await page.getByText(folder).evaluateAll(
        (places, names) => {
          // Changes the child nodes one by one. Setting the text of the whole element would remove
          // the elements inside it.
          for (const part of places.flatMap(({ childNodes }) => [...childNodes])) {
            // With a string as its pattern, `replace` changes only the first occurrence in each
            // node.
            part.textContent = part.textContent?.replace(...names) ?? "";
          }
        },
        [folder, chosen] as [string, string],
      );
    }
    await page.screenshot({ path: join(FOLDER, `my-work-${name}.png`) });
  }
  await machine.close();
});
