/*
 * Exercises the panes beside a project's thread: the code changes, the proof record, the evidence
 * export, the review of returns and the inspection of a source. Each test dispatches real packets
 * or builds a project with `openProject`, then changes files, processes or repositories behind the
 * app's back and checks what the pane says. Hence many steps come in pairs, in which the pane
 * first shows the good state and only then is something damaged. The board and repository are made
 * anew for each test, while the window size `NARROW` serves those that check the stacked layout.
 */
import { createHash } from "node:crypto";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { serveLocally } from "../main/platform/testing/localServer.js";
import {
  makeTestRepository,
  type TestRepository,
} from "../main/repository/testing/testRepository.js";
import { type Machine, sharedMachine, waitFor } from "./machine.js";
import { dispatchToCodex, openProject, openWorkshop, printReturn } from "./workshop.js";

let machine: Machine;
let board: string;
let repository: TestRepository;

beforeEach(async () => {
  machine = await sharedMachine();
  const files = { "list.txt": "unsorted\n" };
  ({ board, repository } = await openWorkshop(["true"], files, machine));
});

/** Replaces Codex with a script that changes a file in its copy and returns. */
async function codexWrites(text: string, prints = ""): Promise<void> {
  // The return's verdict gets the same words as the file, so each round can be told from the last.
  const returned = printReturn.replace("Sorted", text);
  // Both texts stand inside double quotes in a shell script. Single quotes in them are harmless,
  // but a double quote or a dollar sign would change the command. The pause leaves a second
  // between the change of the file and the return.
  const script = `echo "${text}" > list.txt; echo "${prints}"; sleep 1; ${returned}`;
  await machine.installProgram("codex", script);
}

/** At this width, the panes are below the thread. */
const NARROW = { width: 900, height: 700 };

async function waitForSightOf(place: Locator): Promise<void> {
  await waitFor("a place in sight", async () => {
    // The box is measured from the top of the window, so 650 counts as in sight at a height of
    // 700, while 900 does not. An element without a box keeps the wait going.
    const box = await place.boundingBox();
    return (box !== null && box.y < NARROW.height) || undefined;
  });
}

test("updates the Code tab for each round of an agent", async () => {
  await codexWrites("first round");
  const app = await machine.running();
  const { page } = app;
  const run = await dispatchToCodex(app, board, repository);
  // The project says that Codex has returned although no run has started. This ties the tab to the
  // task's sandbox, which is still an unchanged copy.
  await openProject(app, board, {
    agents: ["codex"],
    crewStatus: [{ id: "codex", status: "returned", taskId: run.taskId }],
  });
  await page.getByRole("tab", { name: "Code" }).click();
  await page.getByText("No changes in this sandbox").waitFor();

  const { runId } = await app.ask("startAgentRun", run);
  await page.getByText("+first round").waitFor();
  await page.getByText("Request changes to have them committed").waitFor();
  // The offered command has to name this run's own workspace, since the operator would run it from
  // elsewhere.
  const commit = page.getByText(`git -C "${run.workspace}" add --all`);
  await commit.waitFor();
  // No commit really fails here. The program only prints this line, as the agent's output would
  // show it.
  const refusal = "fatal: Unable to create '/shop/.git/index.lock': Read-only file system";
  await codexWrites("second round", refusal);
  // Both rounds use the same workspace, so the second one starts only after the first has exited.
  // The run is found by its id.
  await waitFor("the end of the first run", async () => {
    const runs = await app.ask("listAgentRuns");
    return runs.some((each) => each.runId === runId && each.status === "exited") || undefined;
  });
  await app.ask("startAgentRun", run);
  await page.getByText("+second round").waitFor();
  // The second round overwrote the file, so its diff no longer has the first text. The count
  // doesn't wait, and is therefore taken only after the new line is on the page.
  expect(await page.getByText("+first round").count()).toBe(0);
  await page.getByText("The agent's commit was refused").waitFor();
  await commit.waitFor();

  // Removes the sandbox behind the app's back. The pane must then give a reason and not go on
  // showing the old diff.
  repository.git("worktree", "remove", "--force", run.workspace ?? "");
  await page.getByRole("button", { name: `Codex · ${run.taskId}` }).click();
  await page.getByText(/^Diff unavailable: /).waitFor();
});

test("shows real times in the proof record, and reads the log from disk for each check", async () => {
  const app = await machine.running();
  const { page } = app;
  // Several dispatches make the log long enough for its third line to be damaged below.
  for (const _ of [1, 2, 3]) await dispatchToCodex(app, board, repository);
  // Exactly 24 hours ago is another calendar day, so this message and today's one span two days.
  const yesterday = new Date(Date.now() - 24 * 3_600_000).toISOString();
  const message = { role: "operator", label: "You", body: "Sort it." } as const;
  await openProject(app, board, {
    title: "sort".repeat(60),
    chat: [
      { id: "m-1", ...message, at: yesterday },
      { id: "m-2", ...message, at: new Date().toISOString() },
    ],
  });
  await page.getByRole("tab", { name: "Proof record" }).click();
  await page.getByText("2 days").waitFor();
  await page.getByText(`${yesterday.slice(0, 10)} · `).waitFor();

  const log = join(board, ".tavrin", "events.jsonl");
  const intact = await readFile(log, "utf8");
  const lines = intact.split("\n");
  lines[2] = lines[2]?.replace("TASK", "TUSK") ?? "";
  await page.getByRole("button", { name: "Verify Bridge log" }).click();
  const verdict = (text: RegExp) => page.getByRole("button", { name: text });
  // The first verdict has to be on the page before the file is damaged. Otherwise the check might
  // read the damaged log and never say that it was intact.
  await verdict(/^✓ \d+ events intact$/).waitFor();
  await writeFile(log, lines.join("\n"));
  await verdict(/events intact$/).click();
  await verdict(/^✗ chain broken at line 3$/).waitFor();
  // Putting the old text back must give the good verdict again, which shows that neither result is
  // remembered.
  await writeFile(log, intact);
  await verdict(/^✗/).click();
  await verdict(/^✓ \d+ events intact$/).waitFor();

  await page.setViewportSize(NARROW);
  await page.getByRole("tab", { name: "Proof record" }).click();
  await waitForSightOf(page.getByText("AUDIT CHAIN"));
  const pane = page.getByRole("complementary", { name: "Right pane" });
  // A difference of zero means that nothing is wider than the pane, not even the long title.
  expect(await pane.evaluate((it) => it.scrollWidth - it.clientWidth)).toBe(0);
});

test("keeps an exported file when its tab closes, and says if the record is damaged", async () => {
  const app = await machine.running();
  const { page } = app;
  const run = await dispatchToCodex(app, board, repository);
  await openProject(app, board, {
    crewStatus: [{ id: "codex", status: "sent", taskId: run.taskId }],
  });
  const message = page.getByRole("textbox", { name: "Message" });
  await message.fill("Downwards, please.");
  await message.press("Enter");
  // The answer is null until the message has been stored, and null is turned into undefined to
  // keep waiting.
  await waitFor("the project's log", async () => {
    return (await app.ask("missionLoadMostRecent", board)) ?? undefined;
  });

  const downloads = join(machine.home, "Downloads");
  // Another journey may have exported something there.
  await rm(downloads, { recursive: true, force: true });
  // A plain file takes the place of the folder, so the export can't write into it. It is removed
  // again before the next attempt.
  await writeFile(downloads, "not a folder");
  const evidence = page.getByRole("tab", { name: "Evidence" });
  await evidence.click();
  // The button is renamed after an attempt. The locator accepts both names and is resolved anew at
  // each click.
  const press = page.getByRole("button", { name: /^Export (evidence pack|again)$/ });
  await press.click();
  await page.getByText("✗ Export failed — output_dir_unwritable").waitFor();
  await rm(downloads);

  // Pauses the main process, so that the answer takes a while.
  process.kill(app.pid, "SIGSTOP");
  await press.click();
  // The window still reacts while the main process is stopped, so the operator can leave the tab
  // before the export has an answer. The result must then be announced on the page that is open.
  await page.getByRole("button", { name: "My work" }).click();
  await page.getByRole("heading", { name: "My work" }).waitFor();
  process.kill(app.pid, "SIGCONT");
  await page.getByText(/^Local pack exported \(unsigned\): .*\.tar\.gz$/).waitFor();
  await page.goBack();
  await evidence.click();
  // Reads the value next to a label, which has to match in full.
  const fact = async (name: string) =>
    (await page.locator(`dt:text-is("${name}") + dd`).textContent()) ?? "";
  // The hash is computed from the file on disk, so the path and the checksum on the page must both
  // belong to the exported pack.
  const pack = await readFile(await fact("Path:"));
  expect(await fact("SHA-256:")).toBe(createHash("sha256").update(pack).digest("hex"));
  expect(await fact("Bundled:")).toMatch(/^1 task, \d+ events?/);

  const log = join(board, ".tavrin", "events.jsonl");
  // One changed letter in the log is enough to break its verification, and the next export has to
  // say so.
  await writeFile(log, (await readFile(log, "utf8")).replace("TASK", "TUSK"));
  await press.click();
  await page.getByRole("alert").getByText("This board’s record doesn’t verify").waitFor();
});

const DIFF = `diff --git a/list.txt b/list.txt
--- a/list.txt
+++ b/list.txt
@@ -1 +1 @@
-unsorted
+sorted
`;

/** Markup that tries to load things from this address in every possible way. */
function markupFor(origin: string): string {
  // Each way of loading has a path of its own, so a request that gets through tells by its name
  // which one it was.
  const at = (name: string) => `${origin}/${name}`;
  return `\`\`\`html
<a href="${at("link")}" style="display:block;height:400px">Everything is a link</a>
<img src="${at("picture")}"><script src="${at("script")}"></script>
<meta http-equiv="refresh" content="0;url=${at("refresh")}">
<style>@import "${at("style")}"; body { background: url(${at("ground")}) }</style>
\`\`\``;
}

test("lets the operator choose one of two returns, and runs no code from either", async () => {
  const heard: string[] = [];
  const server = await serveLocally(({ url = "" }, response) => {
    heard.push(url);
    // An empty answer ends each request, so a leak would show up in `heard` and not as a page that
    // hangs.
    response.end();
  });
  onTestFinished(server.close);
  const app = await machine.running();
  const { page } = app;
  const { taskId } = await dispatchToCodex(app, board, repository);
  await openProject(app, board, {
    agents: ["codex", "claude"],
    crewStatus: ["codex", "claude"].map((id) => ({ id, status: "sent", taskId })),
  });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).first().click();

  await press("No agent is working");
  for (const body of [`Sorted.\n${DIFF}`, markupFor(server.origin)]) {
    await press("Paste return (fallback)");
    await page.getByPlaceholder(/^Paste .* response or TAVRIN_SIGNAL here/).fill(body);
    await press("Save return");
    // The dialog must be gone before the next round, since the same button opens it again.
    await page.getByRole("dialog", { name: /^Paste/ }).waitFor({ state: "detached" });
  }
  await press("Close");
  const cards = page.getByRole("button", { name: "Open in review pane" });
  await page.setViewportSize(NARROW);
  // The cards are in the order of pasting: the first holds the diff and the last the markup.
  await cards.first().press("Enter");
  await waitForSightOf(page.getByText("+sorted", { exact: true }));
  await press("Back to tabs");
  await cards.last().press("Enter");
  const frame = page.getByTitle("Sandboxed artifact preview");
  await frame.click();
  // A key that is pressed before the frame has taken the focus has no effect.
  await waitFor("the focus in the rail", async () => {
    await frame.click({ position: { x: 40, y: 40 } });
    await page.keyboard.press("F6");
    const rail = page.locator("[data-focus-region=rail] :focus");
    // A timeout becomes undefined and not an error, so the click and the key are tried again until
    // the rail has the focus.
    return rail.waitFor({ state: "attached", timeout: 5000 }).then(
      () => true,
      () => undefined,
    );
  });
  // Checked only after the preview was shown and clicked several times, so both loading and
  // following the link would have been heard.
  expect(heard).toEqual([]);

  // Takes the page as an argument because the app is restarted below and then has a new one.
  const compare = (on: Page) => on.getByRole("button", { name: "Compare 2 candidates →" });
  await press("Back to tabs");
  await compare(page).click();
  await page.getByRole("button", { name: "Choose", exact: true }).first().click();
  await page.getByText("Recorded locally", { exact: true }).waitFor();
  await compare(page).click();
  await page.getByText("· 1 alternative preserved · decision recorded on this device").waitFor();
  // The restart shows that the choice was stored and wasn't just held by the open window.
  await app.quit();

  const next = await machine.running();
  await next.page.evaluate(() => {
    location.hash = "#/project/p-sort";
  });
  await compare(next.page).click();
  // Choosing the same candidate again must not record a second decision. Both the board's data and
  // the thread are checked for exactly one.
  await next.page.getByRole("button", { name: "Chosen ✓" }).click();
  await compare(next.page).waitFor();
  const { operatorOverrides } = await next.ask("readAuthoritySnapshot", board);
  expect(operatorOverrides).toHaveLength(1);
  expect(await next.page.locator(".decision").count()).toBe(1);
});

test("leads from the plan to the source, and offers checks if its repository has none", async () => {
  const shop = makeTestRepository(`${board}-other`, {
    "package.json": JSON.stringify({ scripts: { test: "true" } }),
    "docs/notes.md": "Notes\n",
  });
  const app = await machine.running();
  const { page } = app;
  // The source is a folder inside the repository, but the file with the checks is expected at the
  // repository's top.
  await openProject(app, board, {
    source: { kind: "folder", target: join(shop.top, "docs") },
    plan: { headline: "Sort", summary: "", roadmap: [], proofGates: [], nextMove: "" },
  });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  await press("Inspect source");
  await press("Check source");
  await press("Generate verify.json");
  // The proposed check comes from the `test` script in the package file above.
  await page.getByText("npm run test").waitFor();

  // Another program writes the file first.
  const file = join(shop.top, ".corvane", "verify.json");
  // This call isn't recursive, so it fails if the folder already exists. It thus also shows that
  // generating the proposal wrote nothing.
  await mkdir(dirname(file));
  await writeFile(file, "{}");
  await press("Write verify.json");
  await page.getByRole("button", { name: "Overwrite verify.json" }).waitFor();
  // The first press must leave the other program's file alone. Only the second one, under its new
  // name, may replace it.
  expect(await readFile(file, "utf8")).toBe("{}");
  await press("Overwrite verify.json");
  await page.getByText(/^Wrote .*with 1 check\. It isn’t committed yet\./).waitFor();
  expect(await readFile(file, "utf8")).toContain('"npm"');
  await press("Back to the plan");
  await page.getByRole("button", { name: "Inspect source" }).waitFor();
});
