/*
 * Exercises the board's append lock against real temporary boards, from taking it to giving it
 * back. Lock files are planted as text or made by real second processes, and the tests then look
 * at the refusal, the time spent waiting and the bytes left on disk. Where timing matters, a fake
 * clock replaces the real one, and hooks on file operations let another writer step in at an exact
 * moment of the release. A rule that runs through the cases is that a lock file belonging to
 * somebody else must survive unchanged.
 */
import { once } from "node:events";
import { readdir, readFile, rename, symlink, utimes, writeFile } from "node:fs/promises";
import os from "node:os";
import { dirname, join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import { fileError } from "../platform/testing/fileHook.js";
import { makeFolder } from "../platform/testing/folders.js";
import { withEventLogLock } from "./appendLock.js";
import { type BoardEffects, realEffects } from "./effects.js";
import { EventLockWedgedError, LeaseNotPutBackError } from "./errors.js";
import { eventPathOf, verifyEventChain } from "./headRecords.js";
import { judgeLockFile } from "./staleLock.js";
import { appendRecord, makeBoard } from "./testing/boards.js";
import { hookedEffects } from "./testing/fileHook.js";
import { runWriter, startHolder } from "./testing/secondWriter.js";

const lockOf = (board: string) => `${eventPathOf(board)}.append.lock`;
/**
 * The leases below are dated 08:30, between this boot and the fake clock's start at 09:00, so by
 * default their age alone doesn't prove the holder dead.
 */
const BOOT = Date.parse("2026-03-02T08:00:00.000Z");
/**
 * 4194305, one above the highest process id that Linux hands out, so probing it finds nobody.
 */
const NO_PROCESS = 2 ** 22 + 1;

/** A clock with which waits take no time. The computer started at `BOOT`, an hour ago. */
function fakeClock(changes: Partial<BoardEffects> = {}): BoardEffects & { waited: number[] } {
  const waited: number[] = [];
  let now = BOOT + 3_600_000;
  return {
    ...realEffects,
    bootTime: () => BOOT,
    now: () => now,
    elapsed: () => now,
    // Moves the same variable that now and elapsed read, so a loop with a 5000 ms budget runs out
    // of time without any real delay.
    pause: async (ms) => {
      waited.push(ms);
      now += ms;
    },
    waited,
    ...changes,
  };
}

// Lock files of other programs, with and without the computer's name.
const lease = (members: string) =>
  `{"version":1,"pid":${NO_PROCESS},"acquiredAt":"2026-03-02T08:30:00.000Z"${members}}\n`;
/**
 * Names no computer. The pid could belong to another machine, so even a failed probe isn't enough
 * for an immediate refusal.
 */
const bareLease = lease("");
const hostLease = lease(`,"host":"${os.hostname()}","platform":"${process.platform}"`);
const fullLease = lease(
  `,"host":"${os.hostname()}","platform":"${process.platform}","leaseVersion":1,"leasePurpose":"event-write","leaseToken":"00ff"`,
);
const early = "2026-03-02T07:00:00.000Z";

describe("a lock file that stands in the way", () => {
  const busy = /^event append lock is busy at .*\/events\.jsonl\.append\.lock; refusing to race/;
  const wedged = new RegExp(
    `no longer running \\(pid ${NO_PROCESS}, since 2026-03-02T08:30:00.000Z\\)`,
  );

  // Each row gives the lock file's text, the expected refusal, the expected reason and, if it
  // matters, the file's modification time. The row at 07:59:30 lies only 30 seconds before the
  // boot and is still decided by probing the pid, not by the boot time.
  it.each([
    ["a dead holder of this computer", fullLease, wedged, "probe_dead"],
    ["one that names host and platform only", hostLease, wedged, "probe_dead"],
    ["a dead holder of unknown provenance", bareLease, busy, "probe_dead"],
    ["a live holder", fullLease.replace(`${NO_PROCESS}`, `${process.pid}`), busy, "probe_alive"],
    ["another host", fullLease.replace(os.hostname(), "elsewhere"), busy, "foreign_host"],
    ["another platform", fullLease.replace(process.platform, "beos"), busy, "foreign_platform"],
    ["an object without members", "{}", busy, "no_pid"],
    ["a number", "17", busy, "no_pid"],
    [
      "a lease from before the boot that names no process",
      fullLease.replace(`"pid":${NO_PROCESS},`, "").replace("2026-03-02T08:30:00.000Z", early),
      `(pid unknown, since ${early})`,
      "predates_boot",
    ],
    [
      "a lease from before the boot whose number runs again",
      fullLease
        .replace(`${NO_PROCESS}`, `${process.pid}`)
        .replace("2026-03-02T08:30:00.000Z", early),
      busy,
      "predates_boot_pid_running",
    ],
    [
      "one written just before the boot",
      fullLease.replace("08:30:00", "07:59:30"),
      "no longer running",
      "probe_dead",
    ],
    ["an empty file from this session", "", busy, "unreadable"],
    ["an empty file from before the boot", "", "can't be read", "unreadable_predates_boot", early],
  ])("judges %s", async (_, text, refusal, reason, written = "2026-03-02T08:30:00.000Z") => {
    const board = await makeBoard();
    await writeFile(lockOf(board), text);
    // An empty file has no acquiredAt, so its modification time is the only evidence of its age.
    // The two empty rows differ in nothing else.
    await utimes(lockOf(board), new Date(written), new Date(written));
    const effects = fakeClock();
    expect(await judgeLockFile(lockOf(board), effects)).toMatchObject({ reason });

    const action = vi.fn();
    await expect(withEventLogLock(eventPathOf(board), action, { effects })).rejects.toThrow(
      refusal,
    );
    expect(action).not.toHaveBeenCalled();
    expect(await readFile(lockOf(board), "utf8")).toBe(text);
    const waitedMs = effects.waited.reduce((sum, ms) => sum + ms, 0);
    // A busy refusal comes after 250 pauses of 20 ms, which use up the 5000 ms budget. A dead
    // holder is refused on the first pass of the loop, before any pause. The comparison works by
    // identity, so busy rows must use the shared expression itself.
    expect(waitedMs).toBe(refusal === busy ? 5000 : 0);
  });
});

describe("taking the lock", () => {
  it("says why its file can't be made", async () => {
    const board = await makeBoard();
    // Fails the opening of any file whose path contains the lock's name. If a code counts as a
    // held handle on some platform, the lock is retried until the budget ends, but the refusal
    // reads the same.
    const failing = (code: string) =>
      fakeClock({
        files: hookedEffects(({ name, file }) => {
          if (name === "open" && file.includes(".append.lock")) throw fileError(code);
        }).files,
      });
    const take = (code: string) =>
      withEventLogLock(eventPathOf(board), async () => {}, { effects: failing(code) });
    for (const [code, why] of [
      ["EACCES", "this account may not write there"],
      ["ENOSPC", "the disk is full"],
    ] as const) {
      const refusal = { message: `the board's record can't be written: ${why}`, detail: code };
      await expect(take(code)).rejects.toMatchObject(refusal);
    }
  });

  it("never starts a board", async () => {
    const folder = await makeFolder();
    const take = (board: string) => withEventLogLock(eventPathOf(board), async () => {});
    await expect(take(folder)).rejects.toThrow("isn't a board any more");
    await expect(take(join(folder, "gone"))).rejects.toThrow("doesn't exist");
    // The board is checked before any folder is made, so neither attempt may leave something
    // behind, not even the missing folder.
    expect(await readdir(folder)).toEqual([]);
  });

  it("refuses a killed process's lock at once, and waits for a live one", async () => {
    const board = await makeBoard();
    const holder = await startHolder(board);
    let released = false;
    const append = appendRecord(board, "e-1").then(() => expect(released).toBe(true));
    setTimeout(() => {
      // Set before the holder is told to finish, so an append that got through too early would
      // still see false. The 300 ms are well within the 5000 ms budget.
      released = true;
      holder.stdin.end();
    }, 300);
    await append;

    const killed = await startHolder(board);
    killed.kill("SIGKILL");
    // Until the process has fully ended, its pid could still answer the probe and the lock would
    // look alive.
    await once(killed, "close");
    const left = await readFile(lockOf(board), "utf8");
    const refusal = await appendRecord(board, "e-2").catch((error) => error);
    expect(refusal).toBeInstanceOf(EventLockWedgedError);
    expect(refusal.holderPid).toBe(killed.pid);
    expect(await readFile(lockOf(board), "utf8")).toBe(left);
  });

  it("lets two programs write at once, one of them through a link", async () => {
    const board = await makeBoard();
    const link = join(await makeFolder(), "link");
    await symlink(board, link);
    // Both paths must resolve to the same real log and so to one lock file. With separate locks
    // the writers would break each other's chain, and the check wouldn't count 2 × 150 = 300 valid
    // records.
    const ends = await Promise.all([
      runWriter("append", board, { count: 150, name: "a" }),
      runWriter("append", link, { count: 150, name: "b" }),
    ]);
    for (const end of ends) expect(end).toMatchObject({ answer: { warnings: [] } });
    const check = await verifyEventChain(eventPathOf(board), { fresh: true });
    expect(check).toMatchObject({ valid: true, checked: 300 });
  });
});

describe("giving the lock back", () => {
  /** Runs `act` immediately before the release moves its own lock file. */
  const atRelease = (act: () => Promise<void>) =>
    hookedEffects(async ({ name, file }) => {
      // The release first moves the lock file to a temporary name and then checks whose it is.
      // Acting just before that move makes it pick up a file that it didn't create.
      if (name === "rename" && file.includes(".append.lock.tmp-")) await act();
    });

  it("puts another writer's lease back, byte for byte", async () => {
    const board = await makeBoard();
    const effects = atRelease(async () => {
      await writeFile(join(board, "other"), fullLease);
      await rename(join(board, "other"), lockOf(board));
    });
    const work = withEventLogLock(eventPathOf(board), async () => {}, { effects });
    // The action succeeded, yet the call rejects: two writers may have held the lock, so the error
    // replaces the result.
    await expect(work).rejects.toThrow("ownership changed");
    expect(await readFile(lockOf(board), "utf8")).toBe(fullLease);
    expect(await readdir(dirname(lockOf(board)))).toEqual(["events.jsonl.append.lock"]);
  });

  it("keeps another writer's lease when a third one took the lock meanwhile", async () => {
    const board = await makeBoard();
    // Two steps in sequence: the move picks up fullLease, and while that is being read, hostLease
    // takes the empty place. Putting the first back would overwrite the second, so it stays aside
    // and the error says where.
    const effects = hookedEffects(async ({ name, file }) => {
      if (!file.includes(".append.lock.tmp-")) return;
      if (name === "rename") await writeFile(lockOf(board), fullLease);
      if (name === "readFile") await writeFile(lockOf(board), hostLease);
    });
    const work = withEventLogLock(eventPathOf(board), async () => {}, { effects });
    const failure = await work.catch((error) => error);
    expect(failure).toBeInstanceOf(LeaseNotPutBackError);
    expect(await readFile(failure.aside, "utf8")).toBe(fullLease);
    expect(await readFile(lockOf(board), "utf8")).toBe(hostLease);
  });

  it("leaves a file that it can't read as a lease", async () => {
    const board = await makeBoard();
    // The action overwrites its own lock file. Without a readable token the release can't prove
    // ownership, so it must not delete the file.
    const work = withEventLogLock(eventPathOf(board), () => writeFile(lockOf(board), "?"));
    await expect(work).rejects.toThrow("ownership cannot be verified");
    expect(await readFile(lockOf(board), "utf8")).toBe("?");
  });

  it("continues in the background while another program has the file open", async () => {
    expectMessages("still had the board's lock file open (EBUSY)");
    const board = await makeBoard();
    let held = true;
    const effects = fakeClock({
      files: hookedEffects(({ name, file }) => {
        if (held && name === "rename" && file.includes(".append.lock.tmp-"))
          throw fileError("EBUSY");
      }).files,
    });
    const pause = effects.pause;
    effects.pause = async (ms, options) => {
      // Only the background retries pause with ref set to false. The other program lets go during
      // the 2000 ms pause, so the attempt after it succeeds.
      if (options?.ref === false && ms === 2000) held = false;
      await pause(ms);
    };
    const onReleaseBlocked = vi.fn();
    const work = withEventLogLock(eventPathOf(board), async () => "done", {
      effects,
      onReleaseBlocked,
    });
    expect(await work).toBe("done");
    expect(onReleaseBlocked).toHaveBeenCalledWith(
      expect.stringMatching(/^Saved, but another program .*\(EBUSY\)/),
    );
    // The result arrives before the file is gone, so the removal has to be awaited separately.
    await vi.waitFor(async () => expect(await readdir(dirname(lockOf(board)))).toEqual([]));
    expect(effects.waited.filter((ms) => ms >= 250)).toEqual([250, 500, 1000, 2000]);
  });
});

it.each([
  ["whose disk was away", async (board: string) => board],
  ["that was renamed", async () => join(await makeFolder("renamed-"), "board")],
])("frees the lock of a board %s when its writer finished", async (_, placeLater) => {
  const board = await makeBoard();
  const away = `${board}-away`;
  // The folder moves away while the lock is held, so the release finds no file at the old path and
  // remembers the lease as missed.
  await withEventLogLock(eventPathOf(board), () => rename(board, away));
  const later = await placeLater(board);
  await rename(away, later);
  expect(await readdir(dirname(lockOf(later)))).toContain("events.jsonl.append.lock");
  // An append to an unrelated board also retries missed leases, but finds no such file there. It
  // must not make the process forget the lease.
  await appendRecord(await makeBoard(), "elsewhere");
  // The lock file names this living process, so it would count as held. The append succeeds only
  // because the missed lease is tried again at the board's present path, matched by its token.
  await appendRecord(later, "later");
  expect(await readdir(dirname(lockOf(later)))).not.toContain("events.jsonl.append.lock");
});
