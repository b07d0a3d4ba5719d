/*
 * Checks how the app deals with coding agents: the board's list of them, the approval and start of
 * their commands, the search for installed ones, and the settings it writes for them. Each test
 * gets a new board folder on the shared machine, and reads the board's files directly to see what
 * was really saved and recorded. Agents are small shell programs in the machine's bin folder.
 * Tests that depend on which programs are found, or on untouched settings in the home folder, open
 * a machine of their own.
 */
import { once } from "node:events";
import { mkdir, mkdtemp, readFile, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { makeProgram, makeStandIn } from "../main/agents/testing/standIn.js";
import { startHolder } from "../main/record/testing/secondWriter.js";
import {
  type Machine,
  openMachine,
  openOnBoard,
  type RunningApp,
  sharedMachine,
} from "./machine.js";
import { createTask } from "./workshop.js";

let machine: Machine;
let board: string;

const binOf = ({ home }: Machine) => join(home, "bin");

/** Opens a machine without any other programs. */
async function openBareMachine(): Promise<Machine> {
  const bare = await openMachine();
  // The machine's own folder is searched first, and the computer's programs stay available behind
  // it.
  const PATH = `${binOf(bare)}:${process.env.PATH}`;
  bare.environment.PATH = PATH;
  return bare;
}

beforeEach(async () => {
  machine = await sharedMachine();
  // The machine and its app outlast a test, but the records must not: several tests expect an
  // exact list of them.
  board = await mkdtemp(join(machine.home, "board-"));
});

async function startWithBoard(): Promise<RunningApp> {
  const app = await machine.running();
  await openOnBoard(app, board);
  return app;
}

const onBoard = (file: string) => join(board, ".tavrin", file);
/**
 * Gives the types in the order of the file. A board without a record file yet counts as one
 * without records.
 */
const recordTypes = async () =>
  (await readFile(onBoard("events.jsonl"), "utf8").catch(() => ""))
    .split("\n")
    .filter(Boolean)
    .map((line) => JSON.parse(line).type);

test("leaves all tasks as they are if the list of agents is damaged, and repairs it with one click", async () => {
  const app = await machine.running();
  await createTask(app, board, "codex");
  await app.ask("readOpsSnapshot", board);
  // The cut leaves JSON without its end, which can't be parsed. The text is kept to compare it
  // with the copy that the repair puts aside.
  const half = (await readFile(onBoard("agents.json"), "utf8")).slice(0, 1000);
  await writeFile(onBoard("agents.json"), half);
  await openOnBoard(app, board);
  const { page } = app;
  const notice = page.getByText("The board’s list of agents can’t be read.").first();
  for (const place of ["#/board", "#/agents", "#/settings", "#/"]) {
    await page.evaluate((hash) => {
      location.hash = hash;
    }, place);
    await notice.waitFor();
  }
  await page.getByText("Nothing needs you. 1 in the backlog.").waitFor();
  await page.keyboard.press("Control+n");
  const sheet = page.getByRole("dialog", { name: "New task" });
  await sheet.getByRole("button", { name: "Repair agent list" }).click();
  await sheet.getByRole("combobox", { name: "Which agent?" }).waitFor();
  const told = await page.getByText(/The damaged list was kept as /).textContent();
  // The name of the copy is known only from the message. Without a match it would be empty, and
  // reading the folder itself would fail the test.
  const [kept = ""] = /agents\.damaged\S*\.json/.exec(told ?? "") ?? [];
  expect(await readFile(onBoard(kept), "utf8")).toBe(half);
  expect(await recordTypes()).toEqual(["agent_registry_repair"]);
});

test("lets the operator change the list of agents, and records each change", async () => {
  const app = await startWithBoard();
  const { agents } = await app.ask("readOpsSnapshot", board);
  expect(agents.map(({ id }) => id)).toEqual(["codex", "claude", "cursor", "kimi"]);

  const agent = { name: "Vendor", role: "Reviewer" };
  const added = await app.ask("saveAgentProfile", { boardFolderPath: board, agent });
  const declare = (declaration: { role: string; modelVendors: string[] }) =>
    app.ask("setAgentDeclaration", { boardFolderPath: board, agentId: "vendor", ...declaration });
  // The vendor is given as "Mistral Large" and comes back as "mistral", so the list holds a
  // uniform name and not what was typed.
  const declared = await declare({ role: "Auditor", modelVendors: ["Mistral Large"] });
  expect(declared.agent).toMatchObject({ role: "Auditor", modelVendors: ["mistral"] });
  // Declaring the first values again has to give exactly the first profile, which shows that a
  // declaration leaves its other fields alone.
  expect(await declare({ role: "Reviewer", modelVendors: [] })).toEqual(added);
  // One record for the added agent and one for each of the two declarations, although the second
  // only went back to the old values.
  expect(await recordTypes()).toEqual(["agent_config", "agent_config", "agent_config"]);
  expect(await app.ask("verifyEventChain", board)).toMatchObject({ valid: true });

  const before = await readFile(onBoard("agents.json"));
  // Another process now holds the board's lock. The refused change must leave both the list and
  // the record as they were, so that the two can't disagree.
  const holder = await startHolder(board);
  await expect(declare({ role: "Auditor", modelVendors: [] })).rejects.toThrow(
    "is locked by another writer, so the change was not saved. Nothing was changed. Try again in a moment.",
  );
  expect(await readFile(onBoard("agents.json"))).toEqual(before);
  expect(await recordTypes()).toHaveLength(3);
  holder.stdin.end();
  await once(holder, "close");
});

test("opens an agent only with the approved command, and leaves it running after quitting", async () => {
  const app = await startWithBoard();
  const vendor = await makeStandIn(
    binOf(machine),
    "vendor",
    `while kill -0 ${app.pid}; do sleep 0.1; done`,
  );
  const named = { boardFolderPath: board, agentId: "vendor" };
  const configure = (launchCommand: string) =>
    app.ask("saveAgentProfile", {
      boardFolderPath: board,
      agent: { name: "Vendor", launchCommand },
    });
  const look = async () =>
    (await app.ask("launchCommandApprovalState", named)).fingerprint ?? "none";
  // Pasted into the command as it is, this title would give --task "x" --yolo "y" and so add an
  // option that nobody approved.
  const title = 'x" --yolo "y';

  await configure('vendor --task "{title}"');
  const shown = await look();
  const agents = await readFile(onBoard("agents.json"), "utf8");
  // The command changes in the file after its fingerprint was read. An approval with the old
  // fingerprint must then fail, because it was given for a different text.
  await writeFile(onBoard("agents.json"), agents.replace("vendor --task", "vendor --yolo --task"));
  expect(await app.ask("approveLaunchCommand", { ...named, fingerprint: shown })).toEqual({
    approved: false,
    reason: "The launch command changed. Review the current command before approving it.",
  });
  await expect(app.ask("launchAgent", { ...named, title })).rejects.toThrow(
    "is not operator-approved, so Ostrand will not run it. Approve the exact command in Settings first.",
  );
  await expect(app.ask("launchAgent", { ...named, agentId: "codex" })).rejects.toThrow(
    "Codex was not started, because powershell was not found on this machine.",
  );
  // Neither refusal may leave a record of a start.
  expect(await recordTypes()).not.toContain("agent_wake");

  await configure('vendor --task "{title}"');
  const approval = { ...named, fingerprint: await look() };
  expect(await app.ask("approveLaunchCommand", approval)).toMatchObject({ approved: true });
  await app.ask("launchAgent", { ...named, title });
  expect(await recordTypes()).toContain("agent_wake");
  await app.quit();
  // Exactly two arguments: the quotes and the --yolo stay inside the title.
  expect((await vendor.seen()).args).toEqual(["--task", title]);
});

test("finds installed agents, and asks them only whether they are signed in", async () => {
  const own = await openBareMachine();
  onTestFinished(own.close);
  const bin = binOf(own);
  // The real computer may have agents installed, so its search path isn't used.
  own.environment.PATH = bin;
  const app = await own.start();
  const states = async () =>
    (await app.ask("probeAgentAuth")).map(({ id, state }) => `${id} ${state}`);
  const questions = join(own.home, "questions");
  // Each program first writes its name and arguments as one line into a common file, which later
  // shows what the app has asked. Then it runs the given answer.
  const install = (name: string, answer = "") =>
    makeProgram(join(bin, name), `echo "${name} $*" >> '${questions}'\n${answer}`);
  expect(await app.ask("detectAgents")).toEqual([]);
  expect(await states()).toEqual([
    "claude unknown",
    "codex unknown",
    "cursor unknown",
    "kimi unknown",
  ]);

  const signIn = join(own.home, "signed-in");
  // Until the file exists, codex reports a missing login and ends with 1. Afterwards it prints a
  // secret word and ends with 0.
  await install("codex", `test -f '${signIn}' || { echo Not logged in; exit 1; }; echo s3cret`);
  for (const name of ["claude", "cursor", "kimi"]) await install(name);
  expect(await app.ask("detectAgents")).toEqual(["claude", "codex", "cursor", "kimi"]);
  expect((await states())[1]).toBe("codex needs_login");
  await writeFile(signIn, "");
  expect((await states())[1]).toBe("codex ready");
  // What an agent prints about its login may reach neither the page nor the app's output.
  expect(JSON.stringify(await app.ask("probeAgentAuth")) + app.output()).not.toContain("s3cret");
  const asked = (await readFile(questions, "utf8")).trim().split("\n");
  // The states were read several times, so repeated questions are dropped. Cursor and kimi were
  // installed as well, and would have left lines if they had been run.
  expect([...new Set(asked)].sort()).toEqual(["claude auth status --json", "codex login status"]);
  await app.quit();
});

test("connects the coding tools and the guard with one click, and changes no other settings", async () => {
  const own = await openBareMachine();
  onTestFinished(own.close);
  for (const name of ["claude", "codex"]) await makeProgram(join(binOf(own), name), "exit 0");
  const inHome = (...names: string[]) => join(own.home, ...names);
  // The tabs, the 12.0 and the remarks would not survive parsing a file and writing it anew: 12.0,
  // for instance, would become 12.
  const written = {
    "linked.json":
      '{\n\t"numStartups": 12.0,\n\t"mcpServers": {\n\t\t"mine": {"command": "x"}\n\t}\n}\n',
    ".claude/settings.json": '{\n\t"model": "opus",\n\t"hooks": {\n\t\t"PreToolUse": []\n\t}\n}\n',
    ".codex/config.toml": '# mine\nmodel = "x" # yes\n\n[mcp_servers.mine]\ncommand = "y"\n',
  };
  const files = Object.keys(written);
  await Promise.all([".claude", ".codex"].map((name) => mkdir(inHome(name))));
  for (const [name, text] of Object.entries(written)) await writeFile(inHome(name), text);
  // The settings are read back through linked.json. If the app replaced the link by a file of its
  // own, the new entries would be missing there.
  await symlink(inHome("linked.json"), inHome(".claude.json"));
  const settings = () => Promise.all(files.map((name) => readFile(inHome(name), "utf8")));

  const app = await own.start();
  await app.page.getByRole("button", { name: "Connect 2 agents" }).click();
  await app.page.getByText("Ostrand is wired into 2 of 4 coding tools.").waitFor();
  await app.page.getByRole("button", { name: "Try it" }).click();
  await app.page.getByText("The guard refused it.").waitFor();
  const first = await settings();
  // Collects each old line that no longer occurs in its file. Only the empty hook list may be
  // among them, since the guard's hook goes into it.
  const kept = Object.values(written).flatMap((text, index) =>
    text.split("\n").filter((line) => !first[index]?.includes(line)),
  );
  expect(kept).toEqual(['\t\t"PreToolUse": []']);

  // A second run finds everything in place. It must not add the entries twice.
  expect(await app.ask("provisionAgents")).toMatchObject({ ok: true, chainRecorded: null });
  expect(await settings()).toEqual(first);

  await openOnBoard(app, board);
  // With a board open, the entries made before no longer fit. Without force they are reported and
  // left alone; with it they are replaced, and the change goes into the board's record.
  const other = await app.ask("provisionAgents");
  expect(other).toMatchObject({ ok: false, source: "dev" });
  expect(await settings()).toEqual(first);
  expect(await app.ask("guardStatus")).toMatchObject({ state: "other-record" });
  const replaced = await app.ask("provisionAgents", { targets: ["claude", "codex"], force: true });
  expect(replaced).toMatchObject({ ok: true, chainRecorded: "record #1" });
  expect(await app.ask("guardStatus")).toMatchObject({ state: "installed", board });
  for (const text of await settings()) expect(text).toContain(board);
  await app.quit();
});
