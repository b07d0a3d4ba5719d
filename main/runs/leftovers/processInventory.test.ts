/*
 * Checks the reading of the process table from two sides. The first tests run the real `ps`, or a
 * script that takes its place, and compare the result with facts known about this process and its
 * children. The others pass in a fake runner or fixed text, so the failure messages and the
 * Windows and `ps` parsers can be tested on each system.
 */
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { startProgram } from "../../platform/processes.js";
import { isProcessAlive } from "../../platform/processFacts.js";
import { makeFolder } from "../../platform/testing/folders.js";
import {
  parsePosixDuration,
  parsePosixInventory,
  parseWindowsInventory,
  readProcessInventory,
} from "./processInventory.js";

test.runIf(process.platform === "linux" || process.platform === "darwin")(
  "the real process table names this process and when it started",
  async () => {
    const { ok, samples, unavailableFields } = await readProcessInventory();
    // The two fields are listed because `ps` isn't asked for them, so their null values don't mean
    // that reading failed.
    expect([ok, unavailableFields]).toEqual([true, ["handles", "commandLine"]]);
    const own = samples.find(({ pid }) => pid === process.pid);
    expect(own?.ppid).toBe(process.ppid);
    // `ps` gives the age in whole seconds, so the computed start can be off by about a second. The
    // limit of 2000 ms leaves room for that.
    const started = Date.now() - process.uptime() * 1000;
    expect(Math.abs(Date.parse(own?.startedAt ?? "") - started)).toBeLessThan(2000);
  },
);

test.runIf(process.platform === "linux")(
  "a process that has ended counts as gone, also while its parent hasn't noticed",
  async () => {
    // The shell prints the id of its background child and then becomes a `sleep` itself, under the
    // same id.
    const parent = startProgram("sh", ["-c", "sleep 60 & echo $!; exec sleep 60"]);
    onTestFinished(() => void parent.kill());
    const [line] = await once(parent.stdout, "data");
    const ended = Number(line);
    // A shell would notice the end of its child, but the program that replaces it doesn't.
    const command = () => readFileSync(`/proc/${parent.pid}/cmdline`, "utf8");
    // The signal has to wait until the shell has been replaced. Otherwise the shell could collect
    // its ended child, and the entry under test would vanish.
    await vi.waitUntil(() => command().startsWith("sleep"));
    process.kill(ended);
    await vi.waitUntil(() => !isProcessAlive(ended));
    // The system still lists the ended process, so its absence from the samples below must come
    // from the inventory's own filter.
    expect(existsSync(`/proc/${ended}`)).toBe(true);
    const { samples } = await readProcessInventory();
    const pids = samples.map(({ pid }) => pid);
    expect([pids.includes(ended), pids.includes(parent.pid ?? 0)]).toEqual([false, true]);
  },
);

test.runIf(process.platform !== "win32")(
  "times are read whatever the operator's language",
  async () => {
    const folder = await makeFolder();
    const line = `echo "1 0 01:00 0:01$([ "$LC_ALL" = C ] && echo . || echo ,)50 12 /sbin/init"`;
    await writeFile(path.join(folder, "ps"), `#!/bin/sh\n${line}\n`, { mode: 0o755 });
    // The folder comes first in PATH, so the script is found before the real `ps`.
    vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
    vi.stubEnv("LC_ALL", "de_DE.UTF-8");
    onTestFinished(() => void vi.unstubAllEnvs());
    expect((await readProcessInventory()).samples).toMatchObject([{ cpuSeconds: 1.5 }]);
  },
);

test("a table that can't be read gives the reason", async () => {
  const broken = async () => Promise.reject(new Error("no ps here"));
  expect(await readProcessInventory({ runner: broken, platform: "linux" })).toMatchObject({
    ok: false,
    samples: [],
    error: "process probe failed: no ps here",
  });
  // An empty list is valid JSON, but it is still reported as a failure.
  expect(await readProcessInventory({ runner: async () => "[]", platform: "win32" })).toMatchObject(
    { ok: false, error: "the process probe returned no processes" },
  );
  // No runner is needed, because an unknown platform is turned down before any program is started.
  expect((await readProcessInventory({ platform: "beos" })).limits).toMatch(
    /^Unknown platform beos/,
  );
});

test("Windows' unreadable values stay unknown, and entries without an id are dropped", () => {
  // A single object instead of a list is accepted too. The id 0 is valid, while the empty start
  // time and the handle count given as text become null.
  const entry = { pid: 0, name: "Idle", startedAt: "", cpuSeconds: null, handles: "5", cmd: "" };
  const nothing = { startedAt: null, cpuSeconds: null, handles: null, commandLine: null };
  expect(parseWindowsInventory(JSON.stringify(entry))).toEqual({
    samples: [{ pid: 0, ppid: null, name: "Idle", rssBytes: null, ...nothing }],
    deniedCount: 1,
  });
  const bad = [{ pid: -1 }, { pid: 1.5 }, { pid: "7" }, {}, null, 4];
  expect(parseWindowsInventory(JSON.stringify(bad)).samples).toEqual([]);
  expect(parseWindowsInventory("Get-CimInstance : Access denied").samples).toEqual([]);
});

test("ps lines are read whole, with spaces in names", () => {
  // The second line has no age and the third has one beyond the range of a date, so both keep
  // their process but lose the start time. The fourth has text where the memory column needs
  // digits and is dropped.
  const text = [
    "  12  1 01:00 0:01.50 1234 /usr/sbin/my daemon\r",
    "13 1 - 00:00 1 x",
    "14 1 213503982334601-07:00:15 00:00 1 y",
    "15 1 00:01 a line cut short",
    "",
  ].join("\n");
  // The clock stands at one hour after the epoch, so an age of 01:00, one minute, gives 00:59:00.
  // The memory is 1234 KiB * 1024 = 1,263,616 bytes.
  const { samples, deniedCount } = parsePosixInventory(text, 3_600_000);
  expect(samples).toMatchObject([
    {
      pid: 12,
      ppid: 1,
      name: "my daemon",
      startedAt: "1970-01-01T00:59:00.000Z",
      cpuSeconds: 1.5,
      rssBytes: 1_263_616,
    },
    { pid: 13, startedAt: null },
    { pid: 14, startedAt: null },
  ]);
  expect(deniedCount).toBe(2);
});

// The first case adds up to 86,400 + 2 * 3600 + 3 * 60 + 4 = 93,784. A number without a colon is
// refused, since its unit would be unclear.
test.each([
  ["1-02:03:04", 93784],
  ["05:06", 306],
  ["0:01.50", 1.5],
  ["1:2:3:4", null],
  ["a:b", null],
  ["12", null],
  ["1-2-03:04", null],
])("%s lasts %s seconds", (text, seconds) => expect(parsePosixDuration(text)).toBe(seconds));
