/*
 * Lets several starts compete for one temporary folder, within this process or against a child
 * process that can be killed. A claim lasts until its process ends, and the tests here never
 * release their own, so a new folder for each test, and with it a new address, keeps them apart.
 * The tests of `instanceAddress` pass the platform as an argument and claim nothing.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { claimInstance, instanceAddress } from "./singleInstance.js";

let folder = "";
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ostrand-instance-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Claims the folder in a separate process, which prints the result and keeps running. */
function startHolder({
  isEnding = false,
} = {}): Promise<{ claimed: boolean; kill(): Promise<void> }> {
  const module = JSON.stringify(new URL("./singleInstance.ts", import.meta.url).href);
  // The callback's result is what a later start learns: false makes it wait for this process to
  // end. The timer keeps the process alive, which the claim alone doesn't do.
  const script = `import(${module}).then(async ({ claimInstance }) => {
    console.log(await claimInstance(${JSON.stringify(folder)}, [], () => ${!isEnding}));
    setInterval(() => {}, 1000);
  })`;
  const child = spawn(process.execPath, ["--import", "tsx", "-e", script], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const exited = new Promise<void>((resolve) => child.on("exit", () => resolve()));
  // The first output is the claim's result, so the holder is handed over only once its claim is
  // decided.
  return new Promise((resolve) =>
    child.stdout.once("data", (text) =>
      resolve({
        claimed: String(text).trim() === "true",
        async kill() {
          // SIGKILL leaves the process no chance to clean up. Waiting for its exit matters, since
          // the claim is released only then.
          child.kill("SIGKILL");
          await exited;
        },
      }),
    ),
  );
}

test("one of several starts in the same instant holds the folder, the others reach it", async () => {
  const heard: string[][] = [];
  const starts = ["a", "b", "c", "d"].map((name) =>
    claimInstance(folder, [name], (theirArguments) => {
      // One signal may deliver the arguments of two starts, so that the other delivers none.
      if (theirArguments.length > 0) heard.push([name, ...theirArguments]);
      return true;
    }),
  );
  const answers = await Promise.all(starts);

  expect(answers.filter(Boolean)).toHaveLength(1);
  // The answers stand in the order of the names, so the position of true gives the holder.
  const holder = ["a", "b", "c", "d"][answers.indexOf(true)];
  const others = ["a", "b", "c", "d"].filter((name) => name !== holder);
  // Letters have random names and arrive in no fixed order, hence the sorting. If b holds the
  // folder, this expects b,a then b,c then b,d.
  expect(heard.sort()).toEqual(others.map((name) => [holder, name]));
});

test("a holder that was killed leaves nothing in the way", async () => {
  const holder = await startHolder();
  expect(holder.claimed).toBe(true);
  expect(await claimInstance(folder, [], () => true)).toBe(false);

  await holder.kill();
  expect(await claimInstance(folder, [], () => true)).toBe(true);
});

test("a start waits for an owner that is ending, and then holds the folder", async () => {
  const log = vi.spyOn(console, "log").mockImplementation(() => {});
  const owner = await startHolder({ isEnding: true });
  // Not awaited, because it can't settle while the owner lives.
  const start = claimInstance(folder, ["--new-task"], () => true);
  // The message appears only after the owner has put the letter aside, so the kill comes when the
  // start is already waiting.
  await vi.waitFor(() => expect(log).toHaveBeenCalledTimes(1));
  await owner.kill();
  expect(await start).toBe(true);
  expect(readdirSync(join(folder, "second-starts"))).toEqual([]);
  log.mockRestore();
});

test.runIf(process.platform === "linux")(
  "another account that knocks and never hangs up neither stops the application nor shows it",
  async () => {
    const shown = vi.fn(() => true);
    expect(await claimInstance(folder, [], shown)).toBe(true);
    const handles = () => readdirSync("/proc/self/fd").length;
    const before = handles();
    // Far more than the 10 connections the server keeps at once. `allowHalfOpen` keeps a
    // stranger's end open after the server has closed its own.
    const strangers = Array.from({ length: 300 }, () => {
      const socket = connect({ path: instanceAddress(realpathSync(folder)), allowHalfOpen: true });
      // Without a listener an error would be thrown, and without `resume` the end of the stream
      // would never be reached.
      socket.on("error", () => {}).resume();
      return socket;
    });
    onTestFinished(() => strangers.forEach((socket) => void socket.destroy()));
    await vi.waitFor(() => expect(strangers.every((socket) => socket.readableEnded)).toBe(true));
    // Each of them still has its own end, and the application none.
    expect(handles() - before).toBeLessThanOrEqual(strangers.length);
    // The strangers left no letter, so their knocks don't count as starts.
    expect(shown).not.toHaveBeenCalled();

    expect(await claimInstance(folder, ["--new-task"], () => true)).toBe(false);
    expect(shown.mock.calls).toEqual([[["--new-task"]]]);
  },
);

test("on Linux, no version of Node.js has to fill up the address", () => {
  // After the leading zero come 8 + 32 + 67 = 107 characters, the full length.
  expect(instanceAddress("/home/ada/.config/Ostrand", "linux")).toMatch(/^\0ostrand-\w{32}-{67}$/);
});

test("on a Mac, a running application can still be reached after days", () => {
  const settings = "/Users/ada/Library/Application Support/Ostrand";
  expect(instanceAddress(settings, "darwin")).toBe(`${settings}/instance.sock`);
  // Each "ä" takes two bytes, so the socket's path would have 69 characters but 109 bytes, more
  // than the 103 that fit. The address moves to the temporary folder.
  const long = `/Users/${"ä".repeat(40)}/Ostrand`;
  expect(instanceAddress(long, "darwin")).toMatch(/\/ostrand-\w{32}\.sock$/);
});

test("a folder that can't be written is named", async () => {
  const file = join(folder, "file");
  // Nothing can be created below a regular file, whatever rights the account has.
  writeFileSync(file, "");
  await expect(claimInstance(join(file, "Ostrand"), [], () => true)).rejects.toThrow(
    `Ostrand keeps its settings in ${join(file, "Ostrand")}, and can't write there (ENOTDIR).`,
  );
});
