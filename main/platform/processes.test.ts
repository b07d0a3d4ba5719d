/*
 * Runs real programs, mostly this Node and `sh`, and checks what is reported about their end and
 * output, and that stopping them reaches what they started. Each test gets a temporary folder,
 * which is removed afterwards. Two tests shift the clocks to imitate a computer that slept. Tests
 * that send signals to a script first wait for its output, which shows that the script is ready.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { pause } from "./heldFiles.js";
import {
  type RunOptions,
  runLastingProgram,
  runProgram,
  runProgramSync,
  startDetachedProgram,
  startProgram,
} from "./processes.js";
import { isProcessAlive, windowsSystemProgram } from "./processFacts.js";
import { killProcessTree, stopProcesses, stopWindowsTree } from "./processStops.js";
import { sleepFor } from "./testing/sleep.js";

const node = (script: string, options: RunOptions = {}) =>
  runProgram(process.execPath, ["-e", script], options);

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "processes-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

describe("the end of a program", () => {
  // The script for too much output writes 1 MB again and again without end, so only the limit can
  // stop it. In the last row, a million characters are more than a pipe holds, and the program
  // exits without reading them. The failed write must not hide the exit code 0.
  it.each([
    ["its exit code", "process.exit(3)", {}, { kind: "exited", code: 3 }],
    ["a signal", "process.kill(process.pid, 'SIGKILL')", {}, { kind: "signal", signal: "SIGKILL" }],
    ["the time limit", "setInterval(() => {}, 99)", { timeLimitMs: 200 }, { kind: "time-limit" }],
    [
      "a stop that was asked for before it began",
      "setTimeout(() => {}, 2000)",
      { signal: AbortSignal.abort() },
      { kind: "signal", signal: "SIGTERM" },
    ],
    [
      "too much output",
      "const b = Buffer.alloc(1e6); const w = () => process.stdout.write(b, w); w()",
      { stdout: { atMost: 5_000_000 } },
      { kind: "too-long" },
    ],
    [
      "input left unread",
      "process.exit(0)",
      { input: "x".repeat(1e6) },
      { kind: "exited", code: 0 },
    ],
  ])("tells %s", async (_, script, options: RunOptions, end) => {
    expect((await node(script, options)).end).toEqual(end);
  });

  it("is told too when the program would outlast this process, since it writes to files", async () => {
    // Whatever ends the group of this process must leave it alone.
    const leads = "fs.readFileSync('/proc/self/stat', 'utf8').split(' ')[4] == process.pid";
    // The fifth field of `stat` is the process group. If it equals the process' own id, the
    // program leads a group of its own.
    const script = `console.log(fs.fstatSync(1).isFile(), ${leads}); console.error('no'); process.exit(3)`;
    const outputFolder = folder;
    const done = await runLastingProgram(process.execPath, ["-e", script], { outputFolder });
    expect([done.end, done.stdout.text, done.stderr.text]).toEqual([
      { kind: "exited", code: 3 },
      "true true\n",
      "no\n",
    ]);
    const endless = ["-e", "setInterval(() => {}, 99)"];
    const signal = AbortSignal.timeout(200);
    // Two of these run the same endless script for about 200 ms, so only the way in which they
    // were stopped can make their ends differ.
    const ends = await Promise.all([
      runLastingProgram(process.execPath, endless, { outputFolder, timeLimitMs: 200 }),
      runLastingProgram(process.execPath, endless, { outputFolder, signal }),
      runLastingProgram(join(folder, "none"), [], { outputFolder }),
    ]);
    expect(ends.map(({ end }) => end)).toMatchObject([
      { kind: "time-limit" },
      { kind: "signal", signal: "SIGTERM" },
      { kind: "not-started", code: "ENOENT" },
    ]);
  });

  it("leaves an ended program alone when its signal comes later", async () => {
    const stop = vi.fn(async () => {});
    const quit = new AbortController();
    const options = { signal: quit.signal, stop };
    // Both programs have ended before `abort` is called. By then their ids may belong to other
    // processes, so `stop` must not run.
    await node("", options);
    await runLastingProgram(process.execPath, ["-e", ""], { ...options, outputFolder: folder });
    quit.abort();
    expect(stop).not.toHaveBeenCalled();
  });

  it("isn't the time limit because the computer slept", async () => {
    // Only these clocks are faked. The child process and its events stay real, so the result can
    // still arrive.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
    onTestFinished(() => void vi.useRealTimers());
    const done = node("process.exit(3)", { timeLimitMs: 20_000 });
    // One hour is 180 times the limit of 20 seconds, yet the program's own exit code must be
    // reported.
    sleepFor(3_600_000);
    expect((await done).end).toEqual({ kind: "exited", code: 3 });
  });

  it("distinguishes a missing program from a folder with its name", async () => {
    const ends = await Promise.all(
      [join(folder, "none"), folder].map((path) => runProgram(path, [])),
    );
    expect(ends.map(({ end }) => end)).toMatchObject([
      { kind: "not-started", code: "ENOENT" },
      { kind: "not-started", code: "EACCES" },
    ]);
  });

  it("keeps the first or the last bytes of any amount", async () => {
    // This writes 300,002 bytes, more than a pipe usually holds at once, so the kept bytes must be
    // right across several chunks.
    const script = "process.stdout.write('a' + 'b'.repeat(3e5) + 'c')";
    const head = await node(script, { stdout: { keep: "head", bytes: 3 } });
    const tail = await node(script, { stdout: { keep: "tail", bytes: 3 } });
    expect([head.stdout.text, tail.stdout.text]).toEqual(["abb", "bbc"]);
    // With `keep`, surplus output is dropped and the program runs to its normal end, whereas
    // `atMost` ends it with `too-long`.
    expect([head.stdout.cut, head.end, tail.end.kind]).toEqual([
      true,
      { kind: "exited", code: 0 },
      "exited",
    ]);
  });

  it("doesn't wait for a background process that holds the output", async () => {
    const begun = Date.now();
    // The shell prints the id of `sleep` and exits, but `sleep` inherited the output and keeps it
    // open for 30 seconds. Waiting for the output to close would exceed the 15 seconds allowed
    // below.
    const { end, stdout } = await runProgram("/bin/sh", ["-c", "sleep 30 & echo $!"]);
    process.kill(Number(stdout.text));
    expect(end).toEqual({ kind: "exited", code: 0 });
    expect(Date.now() - begun).toBeLessThan(15_000);
  });

  it("answers a blocking question in the same words", () => {
    const ask = (script: string, timeLimitMs = 5000) =>
      runProgramSync(process.execPath, ["-e", script], { timeLimitMs });
    expect(ask("process.stdout.write('yes')").stdout.text).toBe("yes");
    expect(ask("setInterval(() => {}, 99)", 200).end).toEqual({ kind: "time-limit" });
    // No output limit is given here, so 3,000,000 characters must exceed the one that applies by
    // default.
    expect(ask("process.stdout.write('x'.repeat(3e6))").end).toEqual({ kind: "too-long" });
    expect(runProgramSync("/none", [], { timeLimitMs: 1000 }).end).toMatchObject({
      code: "ENOENT",
    });
  });
});

describe("stopping a program with what it started", () => {
  it("ends a grandchild that ignores being asked", async () => {
    // An ignored signal stays ignored in child processes, so `sleep` doesn't react to SIGTERM
    // either. Only the SIGKILL that follows the grace period can end it.
    const script = "trap '' TERM; (trap '' TERM; sleep 30 & echo $!; wait) & wait";
    // `killProcessTree` signals the group with the child's id, so the child must lead one for the
    // grandchild to be reached.
    const child = startProgram("/bin/sh", ["-c", script], { ownGroup: true });
    // The id is printed after the traps are set, so reading it also ensures that SIGTERM is
    // already ignored.
    const grandchild = Number(await new Promise((resolve) => child.stdout.once("data", resolve)));
    expect(isProcessAlive(grandchild)).toBe(true);
    await killProcessTree(child);
    expect(isProcessAlive(grandchild)).toBe(false);
  });

  it("ends a stubborn one also when the computer slept meanwhile", async () => {
    const script = "trap '' TERM; echo; while :; do sleep 0.1; done";
    const child = startProgram("/bin/sh", ["-c", script]);
    await new Promise((resolve) => child.stdout.once("data", resolve));
    const stubborn = { pid: child.pid ?? 0, ppid: process.pid, startMark: "", name: "sh" };
    // The real clock is bound before the spy replaces it. Otherwise the mock would call itself
    // without end.
    const now = performance.now.bind(performance);
    let slept = 0;
    const clock = vi.spyOn(performance, "now").mockImplementation(() => now() + slept);
    const left = await stopProcesses(async () => {
      // Each search moves the clock 6 seconds ahead, as if the computer had slept just then. Since
      // the script ignores SIGTERM, the list ends up empty only if SIGKILL is still sent and has
      // time to work.
      slept += 6000;
      return isProcessAlive(stubborn.pid) ? [stubborn] : [];
    });
    clock.mockRestore();
    expect(left).toEqual([]);
  });

  it("never hands the id of an exited program to taskkill", async () => {
    const asked: number[] = [];
    // `push` returns the new length, so this records the id and reports success in one step.
    const taskkill = async (pid: number) => asked.push(pid) > 0;
    const child = startProgram(process.execPath, ["-e", ""]);
    await new Promise((resolve) => child.on("exit", resolve));
    await stopWindowsTree(child, child.pid ?? 0, taskkill);
    expect(asked).toEqual([]);
  });
});

it("lets a program go its own way, and says when it never began", async () => {
  const environment = { PATH: process.env.PATH, WORD: "here" };
  // Exit code 3 causes no rejection, because only a failure to begin is reported. The promise
  // doesn't wait for the end either, hence the polling below.
  await startDetachedProgram("sh", ["-c", "echo $WORD > out; exit 3"], { folder, environment });
  await expect(startDetachedProgram("no-such-program", [])).rejects.toThrow("not found");
  const written = async () => (await readFile(join(folder, "out"), "utf8").catch(() => "")).trim();
  // The shell creates `out` before `echo` writes to it, so an empty file means "not yet", just
  // like a missing one.
  while ((await written()) === "") await pause(20);
  expect(await written()).toBe("here");
});

it("names Windows' own programs by their folder", () => {
  expect(windowsSystemProgram("cmd.exe", "D:\\Win")).toBe("D:\\Win\\System32\\cmd.exe");
});
