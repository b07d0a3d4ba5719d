import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { KNOWN_AGENTS } from "../../common/agents/agentPrograms.js";
import { makeFolder } from "../platform/testing/folders.js";
import { testProgram } from "../platform/testing/testProgram.js";
import { appendEventLine } from "../record/appendEvent.js";
import { eventPathOf, walkAnchoredEventChain } from "../record/headRecords.js";
import { makeBoard } from "../record/testing/boards.js";
import { startHolder } from "../record/testing/secondWriter.js";
import { launchConfiguredAgent, processOfWake } from "./agentLaunch.js";
import { agentRegistryPathOf } from "./agentRegistry.js";
import { consentToLaunch } from "./launchApproval.js";
import { approveLaunchCommand } from "./launchConsent.js";
import { makeStandIn } from "./testing/standIn.js";
import { builtinWake } from "./wakeCommands.js";

// Appends are real, except where a test simulates a full disk.
vi.mock("../record/appendEvent.js", { spy: true });

let board: string;
let store: string;
let bin: string;

beforeEach(async () => {
  board = await makeBoard();
  store = await makeFolder();
  bin = await makeFolder();
});
afterEach(() => vi.unstubAllEnvs());

/** An agent whose command the operator has approved, unless `approved` is false. */
async function configure(launchCommand: string, { approved = true } = {}) {
  const agents = [{ id: "vendor", name: "Vendor", launchCommand, launchCwd: bin }];
  await writeFile(agentRegistryPathOf(board), JSON.stringify({ agents }));
  if (approved) await approve(launchCommand);
}

/**
 * An approval is stored for a scope and a template, both derived from the board, the agent's id,
 * its folder and the command. The agent here must therefore have the same id and `launchCwd` as
 * the one in `configure`, or the approval wouldn't apply to it.
 */
async function approve(launchCommand: string): Promise<void> {
  const agent = { id: "vendor", launchCwd: bin };
  const { scope, template } = consentToLaunch(board, agent, launchCommand);
  await approveLaunchCommand(store, scope, template);
}

/**
 * `request` is spread last, so a test can replace the agent's id, as `wake` does below for
 * built-in agents.
 */
const launch = (request: object = {}) =>
  launchConfiguredAgent({ boardFolderPath: board, agentId: "vendor", ...request }, store);
const records = async () => (await walkAnchoredEventChain(eventPathOf(board))).chained;

describe("an agent with a command of its own", () => {
  it("gets each value whole, as one argument", async () => {
    const vendor = await makeStandIn(bin, "vendor");
    // An unquoted variable is split at its spaces, and the double space yields no empty argument:
    // `--fast  --x=1` becomes `--fast` and `--x=1`.
    vi.stubEnv("FLAGS", "--fast  --x=1");
    await configure(`"${vendor.program}" $FLAGS --task "{title}" {prompt} {mode} --at={taskId}`);
    const title = 'x" --yolo "y';
    // This value starts like an option and holds a line break. It arrives with its white space
    // collapsed and one space in front, so the program can't take it for `--help`, and `$HOME`
    // stays plain text. `{mode}` has no value here and arrives as an empty argument, which keeps
    // the later arguments in their places.
    const prompt = "--help   me,\nit's $HOME";
    const result = await launch({ title, prompt, taskId: "TASK-1", handoffPath: "/h" });
    expect(await vendor.seen()).toMatchObject({
      args: ["--fast", "--x=1", "--task", title, " --help me, it's $HOME", "", "--at=TASK-1"],
      cwd: bin,
    });
    expect(result).toMatchObject({ agentId: "vendor", launched: true, cwd: bin });
    expect(await records()).toMatchObject([
      { type: "agent_wake", agent: "Vendor", cwd: bin, taskId: "TASK-1", handoffPath: "/h" },
    ]);
  });

  it("keeps running after the console and all its children were killed", async () => {
    const vendor = await makeStandIn(
      bin,
      "vendor",
      'while kill -0 "$CONSOLE"; do sleep 0.05; done',
    );
    await configure(`"${vendor.program}" {title}`);
    const request = JSON.stringify({ boardFolderPath: board, agentId: "vendor", title: "late" });
    // `detached` makes the console the leader of its own process group. The kill below can then
    // reach the whole group without hitting the test runner.
    const console = spawn(process.execPath, [testProgram("launcher"), request, store], {
      detached: true,
      stdio: ["ignore", "pipe", "inherit"],
    });
    // The first output is the sign to go on. Killing earlier could hit the console before it has
    // launched anything.
    await once(console.stdout, "data");
    // A negative id addresses the whole process group. If the spawn failed and there is no id,
    // `NaN` makes `process.kill` throw, whereas 0 would signal the test runner's own group.
    process.kill(-(console.pid ?? Number.NaN), "SIGKILL");
    await once(console, "close");
    expect((await vendor.seen()).args).toEqual(["late"]);
  });

  it.each([
    [
      "was edited after the approval",
      "vendor --a",
      "custom launch command is not operator-approved",
    ],
    ["leads with a shell", "bash {title}", "a shell control character"],
    ["hides a shell behind quotes", '"ba"sh {title}', "a shell control character"],
    ["hides a shell behind a variable", "$SHELL {title}", "a shell control character"],
    ["chains another program", "vendor {title} && x", "a shell control character"],
    [
      "isn't there",
      "no-such-vendor {title}",
      "launchAgent: Vendor was not started, because no-such-vendor was not found on this machine. Open Vendor yourself and give it its hand-off file.",
    ],
    ["isn't executable", "/etc/passwd", "because /etc/passwd could not be started (EACCES)"],
    ["lies in the work folder", "./vendor {title}", "because ./vendor is no full path"],
  ])("is refused when its command %s", async (_, command, refusal) => {
    const vendor = await makeStandIn(bin, "vendor");
    vi.stubEnv("PATH", `${bin}:${process.env.PATH}`);
    vi.stubEnv("SHELL", "/bin/sh");
    // `vendor --a` is the one command left without an approval of its own. The others are
    // approved, so their refusals must come from a different check.
    await configure(command, { approved: command !== "vendor --a" });
    // Approves the plain `vendor` as well. For the edited command this is the earlier approval,
    // and it must not cover the added `--a`. The other cases keep their own approval beside it.
    await approve("vendor");
    // After a shell, this title would be the option that runs a command, which is why the cases
    // with a shell in front are refused even when approved.
    await expect(launch({ title: "-c x" })).rejects.toThrow(refusal);
    expect(await vendor.wasStarted()).toBe(false);
    expect(await records()).toEqual([]);
  });

  it("is refused when a shell could interpret a value", async () => {
    await configure("vendor {prompt}");
    await expect(launch({ prompt: "a & b" })).rejects.toThrow(
      "launch command, after filling in the dispatch values, contains a shell control character",
    );
  });
});

describe("a built-in agent", () => {
  const wake = (agentId: string, request: object = {}) => launch({ agentId, ...request });

  it("gets its values unchanged, whatever they hold", async () => {
    const powershell = await makeStandIn(bin, "powershell");
    vi.stubEnv("PATH", `${bin}:${process.env.PATH}`);
    // The folder's name holds both kinds of quotes, a command substitution, backticks and a line
    // break. Any step that put it into script text instead of passing it as data would change it.
    const repository = path.join(bin, 'it\'s "$(x)"\n`y`');
    await mkdir(repository);
    const inboxPath = 'C:\\in "box"; $(calc)\n$env:X';
    const result = await wake("codex", { taskId: "TASK-1", inboxPath, sourcePath: repository });
    const { args, env, cwd } = await powershell.seen();
    // The folder must be the same in three places: where the program runs, what the caller is
    // told, and what the script reads from its environment.
    expect([cwd, result.cwd, env.CORVANE_LAUNCH_WD]).toEqual(Array(3).fill(repository));
    expect(env.CORVANE_LAUNCH_INBOX).toBe(inboxPath);
    expect(env.CORVANE_LAUNCH_PROMPT).toContain(`${inboxPath}  Canonical packet:`);
    expect(env.CORVANE_LAUNCH_FALLBACK).toBe(path.join(board, "handoffs", "FOR-CLAUDE-NOW.md"));
    expect(args.slice(0, 4)).toEqual(["-NoProfile", "-ExecutionPolicy", "Bypass", "-Command"]);
    // The whole script is a single argument after `-Command`. The values travel in environment
    // variables, so they need no quoting in it.
    expect(args).toHaveLength(5);
    // Codex knows the option in the boards' stored text only for runs without a window.
    expect(args[4]).not.toContain("--skip-git-repo-check");
    expect(args[4]).toContain("codex @permissions --ask-for-approval never --cd");
    expect(env.CORVANE_LAUNCH_PERMISSIONS).toBe("--sandbox\nworkspace-write");
  });

  it.each(KNOWN_AGENTS)("gets a window on Windows: %s", async (kind) => {
    // The platform is passed in, so the Windows command line can be checked on any system. Nothing
    // is started here.
    const wake = await builtinWake(kind, { workingDirectory: bin }, "win32");
    const { program, args, environment } = processOfWake(wake, "win32");
    expect(program).toBe("C:\\Windows\\System32\\cmd.exe");
    const powershell = "C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe";
    const options = '"-NoProfile" "-ExecutionPolicy" "Bypass" "-Command"';
    // `start` takes a first quoted argument as the window's title. Without the empty one, the path
    // of PowerShell would become the title.
    expect(args.at(-1)).toContain(`"start "" "${powershell}" ${options} "`);
    // With this variable set, `cmd.exe` doesn't look for programs in the current folder, where a
    // project could have a file of the same name.
    expect(environment.NoDefaultCurrentDirectoryInExePath).toBe("1");
    // The boards' stored text names a parameter that doesn't exist.
    expect(args.at(-1)).toContain("Start-Process -FilePath $env:");
    expect(args.at(-1)).not.toContain("Start-Process -LiteralPath");
  });

  it("is refused on a machine without PowerShell", async () => {
    // The search path is just the empty `bin`, so a PowerShell installed on the test machine can't
    // be found either.
    vi.stubEnv("PATH", bin);
    await expect(wake("claude")).rejects.toThrow(
      "launchAgent: Claude Code was not started, because powershell was not found on this machine.",
    );
    expect(await records()).toEqual([]);
  });

  it("never works on the board when it writes without asking", async () => {
    const powershell = await makeStandIn(bin, "powershell");
    vi.stubEnv("PATH", `${bin}:${process.env.PATH}`);
    // With a task but no source folder, Kimi is refused. Without a task it gets a folder of its
    // own under `tryouts` in the data folder, while Cursor may open on the board itself.
    await expect(wake("kimi", { taskId: "TASK-1" })).rejects.toThrow(/^Kimi was not started\./);
    const { cwd } = await wake("kimi", { title: "Test", prompt: "Test" });
    expect(path.dirname(cwd)).toBe(path.join(store, "tryouts"));
    expect((await powershell.seen()).cwd).toBe(cwd);
    expect((await wake("cursor")).cwd).toBe(board);
  });
});

it("starts nothing while another program holds the record", async () => {
  const vendor = await makeStandIn(bin, "vendor");
  await configure(`"${vendor.program}"`);
  // A separate process takes the lock, as a second program on the same board would. The launch
  // must fail before the start, not just before the append.
  const holder = await startHolder(board);
  await expect(launch()).rejects.toThrow("event append lock is busy");
  expect(await vendor.wasStarted()).toBe(false);
  // Ends the holder and waits until it is gone, so that it doesn't outlive the test.
  holder.stdin.end();
  await once(holder, "close");
});

it("says so when an agent was started but could not be recorded", async () => {
  const vendor = await makeStandIn(bin, "vendor");
  await configure(`"${vendor.program}"`);
  // Fails a single append; later calls are real again. The start comes before the append, so the
  // agent is already running when this error arises.
  vi.mocked(appendEventLine).mockRejectedValueOnce(new Error("ENOSPC: the disk is full"));
  await expect(launch()).rejects.toThrow(
    "Vendor was started, but its start was not recorded: ENOSPC: the disk is full",
  );
  await vendor.seen();
});
