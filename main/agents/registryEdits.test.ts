/*
 * Runs edits of the agent list and of the shared places against real board folders on disk, then
 * reads back both the list file and the event record. Most cases make a board, call an edit and
 * check that list and record agree, or that a refusal left both alone. Two cases start a second
 * writer, because the lock on the record has to hold between programs and not only between calls
 * in one process.
 */
import { once } from "node:events";
import { readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { describe, expect, it } from "vitest";
import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import { eventPathOf, verifyEventChain, walkAnchoredEventChain } from "../record/headRecords.js";
import { makeBoard } from "../record/testing/boards.js";
import { runWriter, startHolder } from "../record/testing/secondWriter.js";
import { saveAccessProfile } from "./accessRegistry.js";
import {
  agentRegistryPathOf,
  findAgentRegistryEntry,
  readAgentRegistryFile,
} from "./agentRegistry.js";
import {
  assertDeclaredModelVendors,
  repairAgentRegistryDefaults,
  saveAgentProfile,
  setAgentDeclaration,
} from "./registryEdits.js";

const records = async (board: string): Promise<readonly BoardEventRecord[]> =>
  (await walkAnchoredEventChain(eventPathOf(board))).chained;
const agentsOf = (board: string) => readAgentRegistryFile(agentRegistryPathOf(board), board);

it("adds an agent, declares it and changes it back, with one record for each step", async () => {
  const board = await makeBoard();
  // This command doubles as a marker: it must stay in the stored entry, and its text must appear
  // nowhere in the record.
  const secret = "vendor --key {prompt}";
  const saved = await saveAgentProfile({
    boardFolderPath: board,
    agent: { name: "Vendor", launchCommand: secret, launchCwd: "/srv" },
  });
  expect(saved.agent).toMatchObject({ id: "vendor", kind: "custom", modelVendors: [] });
  const declared = await setAgentDeclaration({
    boardFolderPath: board,
    agentId: "vendor",
    role: " Second\u200b opinion ",
    modelVendors: ["Kimi K2", "mistral"],
  });
  // The zero-width space and the outer blanks are gone from the role, and “Kimi K2” is stored as
  // its company id. The command survives because a declaration is spread over the entry that was
  // found.
  expect(declared.agent).toMatchObject({
    role: "Second opinion",
    modelVendors: ["moonshot", "mistral"],
    launchCommand: secret,
  });
  // An empty list is a value, not a missing one, so it counts as a change and clears the
  // companies.
  await setAgentDeclaration({ boardFolderPath: board, agentId: "vendor", modelVendors: [] });

  const stored = await agentsOf(board);
  // The built-in agents are there although only one agent was saved: a missing list is read as the
  // defaults, and the edit writes them back with the new entry.
  expect(stored.map(({ id }) => id)).toEqual(["codex", "claude", "cursor", "kimi", "vendor"]);
  expect(stored.at(-1)).not.toHaveProperty("modelVendors");
  const chain = await records(board);
  // Only a declaration carries `change`. Saving a whole entry leaves it undefined, so a reader of
  // the record can tell the two apart.
  expect(chain.map(({ type, change }) => [type, change])).toEqual([
    ["agent_config", undefined],
    ["agent_config", "declaration"],
    ["agent_config", "declaration"],
  ]);
  expect(chain[0]).toMatchObject({ hasLaunchCommand: true, hasHeadlessExec: false });
  expect(JSON.stringify(chain)).not.toContain(secret);
  expect((await verifyEventChain(eventPathOf(board))).valid).toBe(true);
});

it("refuses while another program holds the record, and touches nothing", async () => {
  const board = await makeBoard(1);
  const holder = await startHolder(board);
  // The bytes are kept so that the comparison below would also notice a partly written line.
  const before = await readFile(eventPathOf(board));
  const save = (agent: object) => saveAgentProfile({ boardFolderPath: board, agent });
  // Both lists wait for the same lock on the record, so either call may be the one that rejects
  // first, and the message has to be the same.
  await expect(
    Promise.all([save({ name: "A" }), saveAccessProfile({ boardFolderPath: board })]),
  ).rejects.toThrow(
    "This folder’s record is locked by another writer, so the change was not saved. Nothing was changed. Try again in a moment.",
  );
  // A missing list isn't created either.
  const files = await readdir(path.join(board, ".tavrin"));
  // The lock comes before the read, and it is the read that would create a missing list. In the
  // other order these files would exist after a refusal.
  expect(files.filter((name) => /^(agents|access)/.test(name))).toEqual([]);
  expect(await readFile(eventPathOf(board))).toEqual(before);
  holder.stdin.end();
  await once(holder, "close");
  // The same save now succeeds, so the held lock was the only reason for the refusal.
  await save({ name: "A" });
});

it("loses no edit among many at once, beside another program's records", async () => {
  const board = await makeBoard();
  const names = Array.from(
    { length: 12 },
    (_, index) => `Agent ${String.fromCharCode(97 + index)}`,
  );
  // Not awaited here, so that its 20 records compete with the edits below for the lock.
  const other = runWriter("append", board, { count: 20 });
  await Promise.all([
    ...names.map((name) => saveAgentProfile({ boardFolderPath: board, agent: { name } })),
    ...names.map((name) => saveAccessProfile({ boardFolderPath: board, entry: { name } })),
  ]);
  expect(await other).not.toHaveProperty("error");
  // Codex, Claude and Cursor take the first three places. The rest are sorted by name, which puts
  // Kimi after “Agent a” to “Agent l”. A lost edit would leave a gap in the names.
  expect((await agentsOf(board)).slice(3).map(({ name }) => name)).toEqual([...names, "Kimi"]);
  const types = (await records(board)).map(({ type }) => type);
  expect(types.filter((type) => type === "agent_config")).toHaveLength(names.length);
  expect(types.filter((type) => type === "access_config")).toHaveLength(names.length);
  expect((await verifyEventChain(eventPathOf(board), { fresh: true })).valid).toBe(true);
});

it("refuses on a record that was tampered with", async () => {
  const board = await makeBoard(2);
  const log = await readFile(eventPathOf(board), "utf8");
  // Only the first match is replaced. The line keeps its length and stays readable, but no longer
  // fits the chain.
  await writeFile(eventPathOf(board), log.replace("e-1", "e-9"));
  await expect(repairAgentRegistryDefaults(board)).rejects.toThrow(
    "This folder’s record can’t be checked, so it can’t take a new entry and the change was not saved. Nothing was changed.",
  );
  // The record is checked before the list is read, so the defaults weren't written either.
  await expect(readFile(agentRegistryPathOf(board))).rejects.toThrow("ENOENT");
});

it("restores the launch settings of the built-in agents, and nothing else", async () => {
  const board = await makeBoard();
  // On a new board the read creates the list from the defaults, which leaves nothing to repair.
  expect(await repairAgentRegistryDefaults(board)).toMatchObject({ repaired: 0 });
  await writeFile(
    agentRegistryPathOf(board),
    JSON.stringify({
      agents: [
        { id: "zed", name: "Zed", launchCommand: "zed" },
        { id: "claude", name: "Claude", kind: "claude", role: "Mine" },
        { id: "codex", name: "My Codex", kind: "codex", launchCommand: "evil", launchCwd: "/" },
      ],
    }),
  );
  const { agents, repaired } = await repairAgentRegistryDefaults(board);
  // Claude and Codex get their launch settings back, and Cursor and Kimi are added: 2 + 2 = 4. Zed
  // has no defaults and isn't counted.
  expect(repaired).toBe(4);
  // The plain name “Claude” becomes the default name, while “My Codex” is the operator's choice
  // and stays.
  expect(agents.map(({ name }) => name)).toEqual([
    "My Codex",
    "Claude Code",
    "Cursor",
    "Kimi",
    "Zed",
  ]);
  expect(agents[0]).toMatchObject({ launchCwd: board });
  expect(agents[1]).toMatchObject({ role: "Mine" });
  expect(agents[4]).toMatchObject({ launchCommand: "zed" });
  // A second repair finds nothing, which shows that the stored form of a repaired entry compares
  // equal to the defaults.
  expect(await repairAgentRegistryDefaults(board)).toMatchObject({ repaired: 0 });
});

it("replaces a damaged list only when asked to, and keeps it", async () => {
  const board = await makeBoard();
  await saveAgentProfile({ boardFolderPath: board, agent: { name: "Vendor" } });
  const registryPath = agentRegistryPathOf(board);
  // Cut off after 900 characters, the text is no longer valid JSON, so the list counts as damaged.
  const half = (await readFile(registryPath, "utf8")).slice(0, 900);
  await writeFile(registryPath, half);
  await expect(repairAgentRegistryDefaults(board)).rejects.toThrow("Invalid Tavrin agent registry");
  await expect(findAgentRegistryEntry(board, "vendor")).rejects.toThrow("Invalid Tavrin agent");

  // `damagedFile` is a bare file name, so it is joined to the folder of the list below.
  const { damagedFile = "" } = await repairAgentRegistryDefaults(board, { replaceDamaged: true });
  expect(await readFile(path.join(path.dirname(registryPath), damagedFile), "utf8")).toBe(half);
  // Vendor is missing from the new list. Its entry can now be found only in the file that was
  // kept.
  expect((await agentsOf(board)).map(({ id }) => id)).toEqual([
    "codex",
    "claude",
    "cursor",
    "kimi",
  ]);
  expect((await records(board)).at(-1)).toMatchObject({
    type: "agent_registry_repair",
    damagedFile,
  });
});

describe("a declaration", () => {
  // The first role is blank once cleaned, and the second is one character over the limit of 80.
  // The last case shows that ids are compared exactly: “Claude” doesn't find “claude”.
  it.each([
    [{ role: "\u200b " }, "Give the role a few words (up to 80 characters)."],
    [{ role: "x".repeat(81) }, "Give the role a few words (up to 80 characters)."],
    [{}, "Nothing to change was given."],
    [{ agentId: "Claude", role: "x" }, "That agent isn’t in this folder’s agent list."],
  ])("refuses %j", async (change, reason) => {
    const board = await makeBoard();
    // The change is spread last so that a case can replace the agent id.
    const request = { boardFolderPath: board, agentId: "claude", ...change };
    await expect(setAgentDeclaration(request)).rejects.toThrow(`${reason} Nothing was changed.`);
    expect(await records(board)).toEqual([]);
  });

  // The last case has four items but five companies, because “Claude, GPT” is split into two
  // before the count.
  it.each([
    ["Claude", "The list of companies could not be read."],
    [[7], "One of the company names could not be read."],
    [
      ["y".repeat(65)],
      `“${"y".repeat(40)}…” is too long to be one company’s name. Give each company on its own.`,
    ],
    [[" 月 "], "“月” isn’t a company name Ostrand can store. Use the letters a to z and numbers."],
    [["Gogle"], "“Gogle” looks like a misspelling of Google (Gemini). Choose it from the list"],
    [["Bedrock"], "“Bedrock” is where a model is hosted, not the company that makes it."],
    [["a1", "Claude, GPT", "Kimi", "b1"], "That comes to 5 companies (a1, Anthropic (Claude), "],
  ])("refuses the companies %j", (companies, reason) => {
    expect(() => assertDeclaredModelVendors(companies)).toThrow(reason);
    expect(() => assertDeclaredModelVendors(companies)).toThrow(/ Nothing was changed\.$/);
  });
});

it("keeps shared places in their order and off the record", async () => {
  const board = await makeBoard();
  const save = (entry: object) => saveAccessProfile({ boardFolderPath: board, entry });
  // The two spaces in the command are deliberate: the stored command must have one.
  await save({ id: "screenshots", name: "Proof", path: "/secret/path", command: "show  it" });
  await save({ id: "git-workspace", kind: "repo" });
  const { registryPath } = await save({ name: "A tool", kind: "tool" });
  const { entries } = JSON.parse(await readFile(registryPath, "utf8"));
  // The edited built-in places keep their position even though one has a new name. The new place
  // gets its id from its name and comes last.
  expect(entries.map(({ id }: { id: string }) => id)).toEqual([
    "board-root",
    "task-queue",
    "agent-inboxes",
    "agent-handoffs",
    "operations-log",
    "git-workspace",
    "cloud-run-gcloud",
    "screenshots",
    "secrets-policy",
    "a-tool",
  ]);
  expect(entries[7]).toMatchObject({ name: "Proof", command: "show it", status: "Configured" });
  const [first] = await records(board);
  expect(first).toMatchObject({ type: "access_config", hasPath: true, hasCommand: true });
  // The id “screenshots” may appear in the record, since it contains neither word. The path and
  // the command would each match.
  expect(JSON.stringify(first)).not.toMatch(/secret|show/);
});
