/*
 * Runs shell commands in a real copy, first as the agent and then as its checks, and tests to whom
 * the uncommitted files are attributed. Each test gets a fresh repository and a prepared copy of
 * it. The helper for the checks looks at the copy before and after the commands, and its result
 * carries byChecks, which the next call needs to recognise what earlier checks left.
 */
import { execFileSync } from "node:child_process";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
  type TestRepository,
} from "../repository/testing/testRepository.js";
import { prepareWorkspace } from "./agentBridge.js";
import { readContentBeyond } from "./copyContent.js";
import { type CopyView, withCopyView } from "./copyView.js";
import type { ChecksOutput } from "./leftByChecks.js";
import { type LeftInCopy, sortByWriter, timesBeforeChecks, uncommittedIn } from "./uncommitted.js";

let folder: TestFolder;
let copy: TestRepository;
beforeEach(async () => {
  folder = makeTestFolder();
  const files = { "README.md": "hello\n", "src/a.js": "1\n", "lib/only.js": "1\n" };
  const shop = makeTestRepository(path.join(folder.path, "shop"), files);
  copy = repositoryAt((await prepareWorkspace(shop.top, "codex", "TASK-1")).workspace);
});
afterEach(() => folder.remove());

/**
 * execFileSync throws if the shell's exit code isn't zero, so a failing last command ends the test
 * here.
 */
const run = (commands: string) => execFileSync("sh", ["-c", commands], { cwd: copy.top });

/** What lies in the copy after a run of its checks. */
async function check(commands: string, earlier?: ChecksOutput): Promise<LeftInCopy> {
  // Reads HEAD anew for each look, since the commands that run between the looks may change the
  // copy.
  const look = async <T>(read: (view: CopyView) => Promise<T>) =>
    withCopyView({ folder: copy.top, commit: await copy.head(), origin: null }, read);
  // Files that are still as the earlier checks left them are missing from these times, so they
  // can't count as the agent's.
  const before = await look(async (view) => timesBeforeChecks(await uncommittedIn(view), earlier));
  run(commands);
  return await look(async (view) => sortByWriter(await uncommittedIn(view), before, view));
}

const BUILD = "mkdir -p dist; date >> dist/a.js";
/**
 * A second run leaves the existing file alone, so only the record of the first run can tell whose
 * it is.
 */
const BUILD_ONCE = "mkdir -p dist; [ -e dist/a.js ] || echo 1 > dist/a.js";
/**
 * The shell replaces $$ with its process number, so each run removes the last file and writes one
 * with another name.
 */
const REBUILD = "rm -rf dist; mkdir dist; echo 1 > dist/$$.js";
const COMMIT_MANY = "cd src; touch $(seq 501); git add .; git commit -qm Many";
/**
 * That is 501 new files, one more than the 500 names that a record holds, so noted falls back on
 * folders in which the agent left nothing.
 */
const BUILD_MANY_ONCE = "cd src; for i in $(seq 501); do [ -e $i.o ] || echo > $i.o; done";
const ADD_LOCK = "touch pnpm-lock.yaml; git add .; git commit -qm Lock";
/**
 * Git by default refuses to fetch a submodule from a local path, so the command allows it for
 * itself.
 */
const ADD_PART =
  "git -c protocol.file.allow=always submodule --quiet add ../../shop part; git commit -qm Part";

// Each row holds the commands of the agent, those of the checks, and the members expected in the
// result.
test.each<[what: string, before: string, checks: string, left: Partial<LeftInCopy>]>([
  ["a new file of the checks", "", BUILD, { written: ["dist/"] }],
  ["one that only their first run writes", "", BUILD_ONCE, { written: ["dist/"] }],
  ["one that gets another name each time", "", REBUILD, { written: ["dist/"] }],
  ["a committed file that they change", "", "date >> src/a.js", { rewritten: ["src/a.js"] }],
  ["a committed file that they delete", "", "rm -f README.md", { rewritten: ["README.md"] }],
  ["a committed file that they touch", "", "touch README.md", {}],
  ["a build that the agent has run too", BUILD, BUILD, { written: ["dist/"] }],
  ["the same with other names", REBUILD, REBUILD, { written: ["dist/"] }],
  [
    "a lock file that they complete",
    ADD_LOCK,
    "date > pnpm-lock.yaml",
    { agents: ["pnpm-lock.yaml"] },
  ],
  ["a new file of the agent", "echo > new.js", BUILD, { agents: ["new.js"], written: ["dist/"] }],
  [
    "one beside what the checks write",
    "mkdir dist; echo > dist/b.js",
    BUILD,
    { agents: ["dist/b.js"], written: ["dist/a.js"] },
  ],
  ["an edit of the agent", "echo >> README.md", BUILD, { agents: ["README.md"] }],
  [
    "work of the agent of which they change only the rights",
    "echo > new.js; echo >> README.md",
    "chmod -R go-rwx .",
    { agents: ["README.md", "new.js"] },
  ],
  ["more than a record names", COMMIT_MANY, BUILD_MANY_ONCE, { agents: [] }],
  ["a file that the agent deleted", "rm README.md", BUILD, { agents: ["README.md"] }],
  ["a repository of the agent", "git init -q own; echo > own/a", BUILD, { agents: ["own/"] }],
  ["what the checks write in a submodule", ADD_PART, "date > part/a.o", { rewritten: ["part"] }],
  ["an edit in a submodule", `${ADD_PART}; echo > part/b`, "date > part/a.o", { agents: ["part"] }],
])("finds %s, also in a second run", async (_, before, checks, expected) => {
  run(before);
  const first = await check(checks);
  expect(first).toMatchObject(expected);
  // toMatchObject ignores members that a row doesn't name, so this also fails if work is wrongly
  // put down to the agent.
  expect(first.agents).toEqual(expected.agents ?? []);
  // With BUILD_ONCE, dist/a.js has the same writing before and after this run. Without
  // first.byChecks it would go to agents.
  expect(await check(checks, first.byChecks)).toMatchObject(expected);
  // Until the next checks, nobody else takes their output for the agent's work.
  const origin = { commit: null, checkout: null, byChecks: first.byChecks };
  const work = { folder: copy.top, commit: await copy.head(), origin };
  expect((await readContentBeyond(work)).map(({ name }) => name)).toEqual(first.agents);
});

test("what the agent does with the output of earlier checks is its own", async () => {
  const { byChecks } = await check(BUILD_ONCE);
  run("echo 2 > dist/a.js");
  // The edit no longer matches the record, so the file is among the times before the checks. They
  // don't touch it, its writing stays the same, and it counts as the agent's.
  expect(await check(BUILD_ONCE, byChecks)).toMatchObject({ agents: ["dist/a.js"], written: [] });
  const rewritten = await check("date >> src/a.js");
  run("rm src/a.js");
  // The command true changes nothing, so the deletion was there before these checks.
  expect((await check("true", rewritten.byChecks)).agents).toContain("src/a.js");
});

test("work that the checks delete or restore is named", async () => {
  run("echo > new.js; echo >> README.md");
  // Afterwards new.js is gone and README.md is as committed, so neither is in the second look. The
  // times from the first look still hold both names, and undone is made from these.
  const { agents, undone } = await check("rm new.js; git checkout -q README.md");
  expect({ agents, undone }).toEqual({ agents: [], undone: ["README.md", "new.js"] });
});
