/*
 * Runs `provisionAgents` with small shell scripts in the helper's place, from the search for the
 * programs to the finished report. The later tests call the functions that need no helper
 * directly: those that read a report, look for the guard's parts, and decide whether a connection
 * may be replaced. The paths in `resources`, `helper` and `server` are set anew before a test, and
 * an installed build needs files at both program paths before anything is started.
 */
import { chmod, mkdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { nextNeedingReplace, provisionRequestProblem } from "../../common/agents/connectStatus.js";
import { makeFolder } from "../platform/testing/folders.js";
import { hookFolderMissing, parseProvisionReport } from "./connectProvision.js";
import { nodeHookProbe, provisionAgents } from "./connectRunner.js";
import { makeProgram } from "./testing/standIn.js";

let resources: string;
let helper: string;
let server: string;

beforeEach(async () => {
  resources = await makeFolder();
  helper = path.join(resources, "connect", "corvane-connect.exe");
  server = path.join(resources, "connect", "tavrin-mcp.exe");
});
// A changed search path would otherwise reach the tests that follow.
afterEach(() => vi.unstubAllEnvs());

/**
 * A function, because `resources` has no value yet when this line runs.
 */
const installed = () => ({ isPackaged: true, resourcesPath: resources });
const development = { isPackaged: false, resourcesPath: "" };

describe("an installed build", () => {
  // The tool server is never started here. It has to exist, since the helper isn't run without it.
  beforeEach(() => makeProgram(server, ""));

  it("reports what its helper says of each tool", async () => {
    // The script returns its own arguments as the status of codex, with `_` after each one.
    // `--repo /repo` becomes `--repo_/repo_`, so the expected text fixes both the arguments and
    // their order.
    await makeProgram(
      helper,
      `printf '{"results":{"claude":"connected","codex":"%s"},"chain_recorded":"e-1"}' "$(printf '%s_' "$@")"`,
    );
    const job = { board: "/board", repo: "/repo", targets: ["claude", "codex"], force: true };
    expect(await provisionAgents(installed(), job)).toEqual({
      ok: true,
      source: "bundled",
      perAgent: [
        { agent: "claude", status: "connected" },
        {
          agent: "codex",
          status: `--repo_/repo_--board_/board_--profile_agent_--server-command_${server}_--force_--targets_claude,codex_`,
        },
      ],
      chainRecorded: "e-1",
    });
  });

  // A row has the script's text and the fields expected in the report. In the first, the message
  // is trimmed but `raw` isn't: "out\n", a joining line break and " went wrong\n" give "out\n\n
  // went wrong\n". The 9437184 bytes are 9 MiB, above the limit of 8 MiB.
  it.each([
    [
      "exits with 1",
      "echo out; echo ' went wrong' >&2; exit 1",
      { error: "went wrong", raw: "out\n\n went wrong\n" },
    ],
    ["exits without a word", "exit 3", { error: "connect provisioner failed with exit code 3" }],
    [
      "never ends",
      "exec sleep 30",
      { error: "connect provisioner did not finish in time and was stopped" },
    ],
    [
      "prints 9 MiB",
      "exec head -c 9437184 /dev/zero",
      { error: "connect provisioner printed too much and was stopped" },
    ],
    [
      "prints no JSON",
      "echo not json",
      { error: "could not parse connect report as JSON", raw: "not json\n" },
    ],
    [
      "prints a list",
      `echo '{"results":[]}'`,
      { error: "connect report missing a results object" },
    ],
  ])("recognises a helper that %s", async (_, script, expected) => {
    await makeProgram(helper, script);
    // The short limit ends the script that sleeps for 30 seconds after one second.
    const report = await provisionAgents(installed(), { board: "/b" }, { timeLimitMs: 1000 });
    expect(report).toMatchObject({ ok: false, source: "bundled", perAgent: [], ...expected });
    // `raw` is cut to 4000 characters, and is absent if nothing was printed.
    expect(report.raw?.length ?? 0).toBeLessThanOrEqual(4000);
    // These helpers did start, so no program is reported as missing or blocked.
    expect(report).not.toHaveProperty("connectorProblem");
  });

  it("names a helper that may not run, and every program that isn't there", async () => {
    await makeProgram(helper, "");
    // The file still exists, so it passes the search, and the system refuses it only at the start.
    await chmod(helper, 0o644);
    expect(await provisionAgents(installed(), { board: "/b" })).toMatchObject({
      source: "bundled",
      error: `connection helper could not be run (EACCES): ${helper}`,
      connectorProblem: { kind: "blocked", files: ["corvane-connect.exe"] },
    });
    // With both gone, the search already ends the call. The message has the full paths, `files`
    // just the names.
    await rm(helper);
    await rm(server);
    // A program on the search path is never used in its place.
    await makeProgram(path.join(resources, "corvane-connect"), `echo '{"results":{}}'`);
    vi.stubEnv("PATH", `${resources}:${process.env.PATH}`);
    expect(await provisionAgents(installed(), { board: "/b" })).toMatchObject({
      source: "unavailable",
      error: `connection helper not found: ${helper}, ${server}`,
      connectorProblem: { kind: "missing", files: ["corvane-connect.exe", "tavrin-mcp.exe"] },
    });
  });
});

it("uses the search path in a development build alone", async () => {
  // With no search path there is nothing to find. A development build reports this as "absent",
  // where an installed one says "missing".
  vi.stubEnv("PATH", "");
  expect(await provisionAgents(development, { board: "/b" })).toMatchObject({
    source: "unavailable",
    error: "connection helper not found: corvane-connect is not on PATH",
    connectorProblem: { kind: "absent", files: ["corvane-connect"] },
  });
  // Answers only to exactly these arguments. An added `--server-command` would make the script
  // fail, and `ok` would be false.
  await makeProgram(
    path.join(resources, "corvane-connect"),
    `[ "$*" = "--board /b --profile agent" ] && echo '{"results":{"kimi":"already-connected"}}'`,
  );
  vi.stubEnv("PATH", `.:${resources}:/bin`);
  expect(await provisionAgents(development, { board: "/b" })).toMatchObject({
    ok: true,
    source: "dev",
  });
});

it("reads what the helper says of the guard only in its exact form", () => {
  // `toString` is a number here, so `String()` would throw on this status. It has to be reported
  // as JSON text instead, and doesn't count as connected.
  const read = (more: object) =>
    parseProvisionReport(JSON.stringify({ results: { claude: { toString: 7 } }, ...more }), "dev");
  const plain = {
    ok: false,
    source: "dev",
    perAgent: [{ agent: "claude", status: '{"toString":7}' }],
    chainRecorded: null,
  };
  const guard = { program: "p", detail: "d" };
  expect(read({ guard_via_helper: ["a"], guard_did_not_start: guard })).toEqual({
    ...plain,
    hookMissing: ["a"],
    guardDidNotStart: guard,
  });
  // One item that isn't text discards the whole list, rather than leaving "a" alone. A number as
  // the chain's id becomes null, and a list isn't taken for a guard problem.
  expect(
    read({ chain_recorded: 1, guard_via_helper: ["a", 1], guard_did_not_start: [guard] }),
  ).toEqual(plain);
  // An empty list or an empty detail says nothing, so the fields are left out.
  expect(read({ guard_via_helper: [], guard_did_not_start: { ...guard, detail: "" } })).toEqual(
    plain,
  );
});

it("names the missing parts of the guard's own program", async () => {
  const program = path.join(resources, "corvane-hook.exe");
  const contents = path.join(resources, "_internal");
  const missing = () => hookFolderMissing(program, nodeHookProbe);
  // While `_internal` itself is missing, its parts aren't named one by one. The names start at the
  // connect folder, wherever the program lies.
  expect(missing()).toEqual(["corvane-hook/corvane-hook.exe", "corvane-hook/_internal"]);
  await writeFile(program, "");
  await mkdir(contents);
  // Neither counts as the runtime: `python3.dll` has no further digits, and `python312.dll` is a
  // folder.
  await writeFile(path.join(contents, "python3.dll"), "");
  await mkdir(path.join(contents, "python312.dll"));
  expect(missing()).toEqual([
    "corvane-hook/_internal/python3*.dll",
    "corvane-hook/_internal/base_library.zip",
  ]);
  // The case of the letters doesn't matter in the runtime's name.
  await writeFile(path.join(contents, "Python314.DLL"), "");
  await writeFile(path.join(contents, "base_library.zip"), "");
  expect(missing()).toEqual([]);
});

it("replaces a connection only if an earlier report said so", () => {
  const unconfirmed = "already-connected (codex mcp get corvane — use --force to replace)";
  // Codex is added because its status asks for `--force`. Kimi stays although this report doesn't
  // mention it.
  const needing = nextNeedingReplace(new Set(["kimi"]), [
    { agent: "codex", status: unconfirmed },
    { agent: "claude", status: "connected" },
  ]);
  expect(needing).toEqual(new Set(["kimi", "codex"]));
  // A confirmed connection takes codex off again.
  expect(nextNeedingReplace(needing, [{ agent: "codex", status: "connected" }])).toEqual(
    new Set(["kimi"]),
  );
  // Undefined means that the request may go ahead.
  const problem = (targets?: string[], force = true) =>
    provisionRequestProblem({ targets, force }, needing);
  expect(problem(["codex", "kimi"])).toBeUndefined();
  expect(problem(undefined, false)).toBeUndefined();
  // The names are joined with commas for the helper, so this one name would reach it as two tools.
  expect(problem(["claude,codex"], false)).toBe("Name each tool on its own, like claude or codex.");
  expect(problem()).toBe("Replacing a connection needs the tools to replace named.");
  expect(problem(["gemini"])).toContain("(not gemini).");
  // Codex may be replaced, so the message names claude alone.
  expect(problem(["claude", "codex"])).toBe(
    "claude doesn’t currently need a replace — connect normally instead.",
  );
  expect(problem(["claude", "cursor"])).toContain("claude, cursor don’t currently need a replace");
});
