/*
 * Checks that stored `never` rules stop a start in the main process and that other actions pass.
 * Each test puts rules into a fresh temporary folder, usually through `syncBoundaryRulesToStore`,
 * and then asks the enforcing functions about an action with that same folder. Only `console.warn`
 * is replaced, so the real file, its validation and the queue shared by syncs and checks take
 * part.
 */
import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ActionKind, BoundaryRule } from "../../common/guard/boundaryRules.js";
import {
  boundaryStorePath,
  enforceDispatchBoundary,
  enforceNeverOrThrow,
  syncBoundaryRulesToStore,
} from "./autonomyEnforce.js";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "boundaries-"));
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

const rule = (changes: Partial<BoundaryRule> = {}): BoundaryRule => ({
  id: "abr-1",
  agent: "*",
  kind: "*",
  projectId: "*",
  verb: "never",
  createdAt: "2026-03-02T09:05:03.000Z",
  ...changes,
});

/**
 * Turns both outcomes into a string, so that a table row can expect either `passes` or the exact
 * refusal. The project is null, which a rule for `p-1` doesn't match.
 */
const refusal = (kind: ActionKind, agent: string | null) =>
  enforceNeverOrThrow({ kind, agent, projectId: null }, folder).then(
    () => "passes",
    (error: Error) => error.message,
  );

// In the first row, `Claude Code` is compared as `claude`, but the message repeats the label as it
// was given. In the last row, the `ask-first` rule stands first and still loses to `never`, and a
// null agent leaves the target out of the message.
test.each<[string, BoundaryRule[], ActionKind, string | null, string]>([
  [
    "a label binds the rule of its agent",
    [rule({ agent: "claude", note: "on leave" })],
    "supervised-run",
    "Claude Code",
    "Held by your boundary (main process): Ostrand refused a supervised run start to Claude Code. Rule: never — agent: claude, lane: any lane, project: all projects, note: on leave.",
  ],
  ["another kind", [rule({ kind: "supervised-run" })], "local-dispatch", "codex", "passes"],
  ["another project", [rule({ projectId: "p-1" })], "local-dispatch", "codex", "passes"],
  ["asking is the page's work", [rule({ verb: "ask-first" })], "local-dispatch", "codex", "passes"],
  [
    "the most severe rule wins, then the earlier one",
    [
      rule({ verb: "ask-first" }),
      rule({ kind: "local-dispatch", note: "first" }),
      rule({ note: "second" }),
    ],
    "local-dispatch",
    null,
    "Held by your boundary (main process): Ostrand refused a local agent handoff. Rule: never — agent: any agent, lane: local-dispatch, project: all projects, note: first.",
  ],
])("%s", async (_name, rules, kind, agent, expected) => {
  await syncBoundaryRulesToStore(rules, folder);
  expect(await refusal(kind, agent)).toBe(expected);
});

// The label alone matches no rule here, so only the second check, with the id, refuses.
test("a dispatch is judged by its agent's id as well as by the label", async () => {
  await syncBoundaryRulesToStore([rule({ agent: "security-reviewer" })], folder);
  const byLabel = enforceDispatchBoundary({ agent: "Security Reviewer" }, folder);
  await expect(byLabel).resolves.toBeUndefined();
  const withId = { agent: "Security Reviewer", agentId: "security-reviewer" };
  await expect(enforceDispatchBoundary(withId, folder)).rejects.toThrow("security-reviewer");
});

test("the last sync is what counts, and a bad one changes nothing", async () => {
  // The calls aren't awaited one by one, so their order rests on the queue. The last two fail
  // validation before anything is written, which leaves the `codex` rule of the third in force.
  const answers = await Promise.all([
    syncBoundaryRulesToStore([], folder),
    syncBoundaryRulesToStore([rule({ agent: "kimi" }), rule()], folder),
    syncBoundaryRulesToStore([rule({ agent: "codex" })], folder),
    syncBoundaryRulesToStore([{ ...rule(), verb: "block" }], folder),
    syncBoundaryRulesToStore({}, folder),
  ]);
  expect(answers).toEqual([
    { ok: true, count: 0 },
    { ok: true, count: 2 },
    { ok: true, count: 1 },
    { ok: false, error: "a rule failed shape validation" },
    { ok: false, error: "rules payload must be an array" },
  ]);
  expect(await refusal("local-dispatch", "Codex")).toContain("Held by your boundary");
  // Would be refused if any rule of the second sync had survived.
  expect(await refusal("local-dispatch", "Kimi")).toBe("passes");

  // An empty list deletes the file instead of storing an empty array.
  await syncBoundaryRulesToStore([], folder);
  expect(await readdir(folder)).toEqual([]);
});

test("a store that can't be read lets the start pass and says so", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  // Written directly, because a sync always stores version 1.
  await writeFile(boundaryStorePath(folder), JSON.stringify({ version: 2, rules: [] }));
  expect(await refusal("fleet-call", "codex")).toBe("passes");
  expect(warn).toHaveBeenCalledWith(
    "[autonomy-enforce] boundary store unreadable (unsupported version or missing rules array) — passing fleet-call through; renderer guard remains the fail-closed gate",
  );
});
