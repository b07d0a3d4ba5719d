/*
 * Exercises the board's agent registry from the file on disk to the profiles that are built from
 * it. Each test gets a new temporary folder, and `read` and `store` work on the registry file in
 * it. The folder starts without a `queue`, which a test adds when it needs a started board. The
 * tests cover creation of the defaults, refusal of broken files, cleaning of entries, lookup, and
 * the counting of dispatches.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  agentRegistryPathOf,
  defaultAgentRegistry,
  enrichAgentProfiles,
  findAgentRegistryEntry,
  normalizeAgentEntry,
  readAgentRegistryFile,
} from "./agentRegistry.js";
import { defaultWakeForAgent } from "./wakeCommands.js";

let board: string;
let registryPath: string;

beforeEach(async () => {
  board = await mkdtemp(path.join(tmpdir(), "ostrand-agents-"));
  registryPath = agentRegistryPathOf(board);
});
afterEach(() => rm(board, { recursive: true, force: true }));

const read = () => readAgentRegistryFile(registryPath, board);
const store = async (content: string) => {
  await mkdir(path.dirname(registryPath), { recursive: true });
  await writeFile(registryPath, content);
};

it("gives a started board its four agents at the first read", async () => {
  // The `queue` folder is what makes this a started board. Without it, the same read is refused,
  // as the next test shows.
  await mkdir(path.join(board, "queue"));
  // Many simultaneous first reads create only one file.
  const reads = await Promise.all(Array.from({ length: 8 }, read));
  const ids = reads.map((entries) => entries.map(({ id }) => id).join(" "));
  // Eight equal results shrink to one member, so a read that saw a missing or half-written file
  // would show up here.
  expect(new Set(ids)).toEqual(new Set(["codex claude cursor kimi"]));
  const stored = await readFile(registryPath, "utf8");
  expect(stored).toBe(`${JSON.stringify(defaultAgentRegistry(board), null, 2)}\n`);
  expect(JSON.parse(stored).agents[1]).toMatchObject(defaultWakeForAgent("claude", board));
  // The registry file must be alone in its folder, with no temporary or lock file left by the
  // eight reads.
  expect(await readdir(path.dirname(registryPath))).toEqual(["agents.json"]);
});

it("creates nothing in a folder that is no board", async () => {
  await expect(read()).rejects.toThrow(board);
  expect(await readdir(board)).toEqual([]);
});

it.each([
  ["{ broken", "JSON"],
  ['{"agents": {}}', "agents must be an array"],
  ["[]", "agents must be an array"],
])("refuses %j by name and leaves its bytes", async (content, reason) => {
  await store(content);
  const refusal = await read().catch(String);
  expect(refusal).toContain(`Invalid Tavrin agent registry at ${registryPath}: `);
  expect(refusal).toContain(reason);
  expect(await readFile(registryPath, "utf8")).toBe(content);
  // The lookup by name doesn't pass the error on. To its callers, an unreadable registry looks
  // like an unknown agent.
  expect(await findAgentRegistryEntry(board, "claude")).toBeNull();
});

it("reads an emptied list as the defaults and leaves the file empty", async () => {
  await store('{"agents":[]}');
  // `map` also passes the index, which `normalizeAgentEntry` takes as the entry's position.
  expect(await read()).toEqual(defaultAgentRegistry(board).agents.map(normalizeAgentEntry));
  expect(await readFile(registryPath, "utf8")).toBe('{"agents":[]}');
});

it("drops invalid members from an entry", () => {
  // Each member shows one rule. Text is trimmed, and control or invisible characters go, though
  // the name keeps its inner tab. `Claude` with a capital is no known kind and becomes `custom`.
  // Of the capabilities, the number and the blank are dropped. The shell in `headlessExec` and the
  // values for `bridgeCapability`, `modelVendors` and `status` leave no trace.
  const entry = normalizeAgentEntry(
    {
      id: " My Agent! ",
      name: " Rev\tiewer ",
      kind: "Claude",
      role: "\u202eowner\u200b \n reviewer",
      capabilities: ["a  b", 4, " "],
      launchCommand: "vendor\n--go",
      launchCwd: " /srv/x ",
      headlessExec: { cmd: "bash", args: [] },
      bridgeCapability: "auto",
      modelVendors: [],
      status: "owner",
    },
    0,
  );
  expect(entry).toEqual({
    id: "my-agent",
    name: "Rev\tiewer",
    kind: "custom",
    role: "owner reviewer",
    description: "Attached to this Tavrin board.",
    capabilities: ["a b"],
    launchHint: "Read FOR-MY-AGENT-NOW.md or the newest inbox packet before acting.",
    launchCommand: "vendor --go",
    launchCwd: "/srv/x",
  });
  // An entry that is no object still gets an identity from its position, counted from one: index 2
  // gives `agent-3`.
  expect(normalizeAgentEntry(7, 2)).toMatchObject({ id: "agent-3", name: "Agent 3" });
});

it("finds an agent by its id first, then by its name", async () => {
  await mkdir(path.join(board, "queue"));
  expect(await findAgentRegistryEntry(board, "Claude Code")).toMatchObject({ id: "claude" });
  // "Claude Code" fits the first entry by name and the second by id, as `claude-code`. The second
  // must win although it comes later in the list.
  const agents = [{ name: "Claude Code", id: "x" }, { id: "claude-code" }];
  await store(JSON.stringify({ agents }));
  expect(await findAgentRegistryEntry(board, "Claude Code")).toMatchObject({ id: "claude-code" });
  // A stored list that isn't empty stands by itself, so the default `codex` isn't added to it.
  expect(await findAgentRegistryEntry(board, "codex")).toBeNull();
});

it("counts an agent's own dispatches, newest first", () => {
  const entries = [
    { name: "Codex", kind: "codex" },
    { name: "Runner", headlessExec: { cmd: "runner", args: ["{prompt}"] } },
  ].map(normalizeAgentEntry);
  // An `agentId` outranks the name. The first dispatch counts for Codex although it names Runner,
  // and the third doesn't although it names Codex. The second has no id and is matched by name,
  // whatever the letter case. That leaves two for Codex, the newest from 2026-03-02, and none for
  // Runner.
  const [codex, runner] = enrichAgentProfiles(board, entries, [
    { agentId: "codex", agent: "Runner", at: "2026-03-02" },
    { agent: "CODEX", at: "2026-03-01" },
    { agentId: "other", agent: "Codex", at: "2026-03-03" },
  ]);
  expect(codex).toMatchObject({
    pendingDispatches: 2,
    lastDispatchAt: "2026-03-02",
    bridgeCapability: "cli-return",
    hasManagedRun: true,
    modelVendors: [],
    handoffPath: path.join(board, "handoffs", "FOR-CODEX-NOW.md"),
  });
  expect(runner).toMatchObject({
    pendingDispatches: 0,
    bridgeCapability: "manual",
    hasManagedRun: true,
  });
  // Without dispatches the property is absent, not set to null or an empty text.
  expect(runner).not.toHaveProperty("lastDispatchAt");
});
