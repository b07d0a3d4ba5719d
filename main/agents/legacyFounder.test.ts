/*
 * Checks when reading the agent registry drops one old seeded entry, and that the file on disk is
 * corrected along with the result. Each test writes a registry into a temporary board, reads it,
 * and compares the ids returned with those stored. The entry goes only if it is unmodified and
 * nothing examined on the board refers to its id.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { agentRegistryPathOf, readAgentRegistryFile } from "./agentRegistry.js";
import { LEGACY_FOUNDER_AGENT as SEEDED } from "./legacyFounder.js";
import { folderWakeCommand } from "./wakeCommands.js";

let board: string;
let registryPath: string;

// A new folder per test is needed: a board found to refer to the id is remembered by its path for
// the life of the process.
beforeEach(async () => {
  board = await mkdtemp(path.join(tmpdir(), "ostrand-founder-"));
  registryPath = agentRegistryPathOf(board);
  await mkdir(path.join(board, "queue"));
  await mkdir(path.join(board, ".tavrin", "runs"), { recursive: true });
});
afterEach(() => rm(board, { recursive: true, force: true }));

async function idsAfterRead(...entries: object[]): Promise<{ read: string[]; stored: string[] }> {
  // The extra fields show that a rewrite changes nothing but the list of agents.
  const file = { owner: "me", agents: [{ id: "reviewer", extra: 1 }, ...entries], version: 3 };
  await writeFile(registryPath, JSON.stringify(file));
  const read = await readAgentRegistryFile(registryPath, board);
  const stored = JSON.parse(await readFile(registryPath, "utf8"));
  expect(stored).toMatchObject({ owner: "me", version: 3 });
  expect(stored.agents[0]).toEqual({ id: "reviewer", extra: 1 });
  const ids = (list: { id: string }[]) => list.map(({ id }) => id);
  return { read: ids(read), stored: ids(stored.agents) };
}

const old = "/old/o'board";
const GONE = { read: ["reviewer"], stored: ["reviewer"] };
const STAYS = { read: ["reviewer", "bostel"], stored: ["reviewer", "bostel"] };

it("removes an unchanged entry, also from the file", async () => {
  // Neither file counts as a reference: here more letters follow the id, and of run logs only the
  // names are examined.
  await writeFile(path.join(board, "queue", "TASK-1.md"), "Owner: Bostelmann");
  await writeFile(path.join(board, ".tavrin", "runs", "run.log"), "says bostel");
  const woken = { ...SEEDED, launchCwd: old, launchCommand: folderWakeCommand(old) };
  expect(await idsAfterRead(SEEDED, woken)).toEqual(GONE);
});

it.each([
  ["a changed role", { ...SEEDED, role: "Owner" }],
  ["one more capability", { ...SEEDED, capabilities: [...SEEDED.capabilities, "x"] }],
  ["a field of its own", { ...SEEDED, notes: "" }],
  ["a folder without its command", { ...SEEDED, launchCwd: old }],
  [
    "another folder's command",
    { ...SEEDED, launchCwd: old, launchCommand: folderWakeCommand("/") },
  ],
])("keeps an entry with %s", async (_, entry) => {
  expect(await idsAfterRead(entry)).toEqual(STAYS);
});

// The id may stand in a file name, in upper or lower case, or in examined content. The empty run
// log counts by its name alone.
it.each([
  ["queue/TASK-1-Bostel-notes.md", ""],
  ["queue/TASK-1.md", "Owner: bostel"],
  [".tavrin/events.jsonl", '{"branch":"cv/bostel/TASK-1"}'],
  [".tavrin/runs/bostel.log", ""],
])("keeps the entry of a board that refers to it in %s", async (file, content) => {
  await writeFile(path.join(board, file), content);
  expect(await idsAfterRead(SEEDED)).toEqual(STAYS);
});
