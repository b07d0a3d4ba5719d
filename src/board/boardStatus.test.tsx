import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { CrashDiagnosis, EventLockDiagnosis } from "../../common/board/boardRecord.js";
import { QUEUE_TRUNCATED } from "../../common/board/packet/queueScan.js";
import { REMOTE_ERROR_PREFIX, type TavrinBridge } from "../../common/bridge.js";
import { walkRecordChain } from "../record/recordChainWalk.js";
import { BoardWriteBlockedBanner } from "./BoardWriteBlockedBanner.js";
import { boardReadProblems, boardStatusLine, errorWhyText } from "./boardStatus.js";

describe("the status line", () => {
  // The base has a `QUEUE_TRUNCATED` entry, so the rows that keep it also prove that it isn't
  // counted as a read error.
  const board = {
    folderPath: "/b",
    packetCount: 2,
    unparseableCount: 0,
    scanErrors: [{ filename: QUEUE_TRUNCATED, message: "1 older packet file(s) were not read" }],
    error: null,
    opsError: null,
    lastScannedAt: new Date(0),
  };
  // 95,000 ms is 95 s, which is past the limit of 90 s, and 95 / 60 rounds to 2 minutes. At 91
  // minutes the age is left out. In the last row the error suppresses "queue is empty", and
  // `scanFailureShownInBody` keeps the same error out of `problems`.
  it.each([
    [{ packetCount: 0 }, 3_000, "/b · 0 tasks · queue is empty · scanned 3s ago"],
    [
      { unparseableCount: 1, scanErrors: [{ filename: "a.md", message: "EACCES" }] },
      95_000,
      "/b · 2 tasks · 1 unparseable · 1 read error · scanned 2m ago",
    ],
    [{ packetCount: 1 }, 91 * 60_000, "/b · 1 task"],
    [
      { packetCount: 0, error: "no", scanFailureShownInBody: true },
      0,
      "/b · 0 tasks · scanned 0s ago",
    ],
  ])("with %j after %i ms", (facts, nowMs, line) => {
    // The base was scanned at time 0, so `nowMs` is also the age of the scan.
    expect(boardStatusLine({ ...board, ...facts }, nowMs)).toEqual({ line, problems: [] });
  });
});

it("shows each failed read once, with the reason", () => {
  // The chain is unreadable in both calls of `headlines`. Its own message appears only in the
  // second, because a failed read of the log takes its place.
  const eventChain = { status: "unreadable", reason: "busy" } as const;
  const headlines = (reads: { error: string | null; opsError: string | null }) =>
    boardReadProblems({ ...reads, eventChain }).map(({ headline }) => headline);
  expect(headlines({ error: "a", opsError: "b" })).toEqual([
    "Couldn't read your tasks.",
    "Couldn't read the board's event log.",
  ]);
  expect(headlines({ error: null, opsError: null })).toEqual([
    "Couldn't check the board's record.",
  ]);
  // Without an `eventChain` the board counts as unwritable, not as broken, so the reason is shown
  // and gets its capital letter and full stop.
  const unwritable = { error: null, opsError: null, notTakenIn: "the disk is full" };
  expect(boardReadProblems(unwritable)).toMatchObject([{ why: "The disk is full." }]);
});

// Only `Error:` with a capital is removed. In the second row a colon follows the first word, so it
// stays lower case. In the third, `scanFolder` is a name in mixed case and must not become
// `ScanFolder`.
it.each([
  ["Error: queue unreadable", "Queue unreadable"],
  ["error: queue unreadable", "error: queue unreadable"],
  [
    `${REMOTE_ERROR_PREFIX} 'board:scanFolder': Error: scanFolder: cannot read`,
    "scanFolder: cannot read",
  ],
])("shows the error %j as: %s", (text, why) => {
  expect(errorWhyText(text)).toBe(why);
});

// The entries run from newest to oldest: each `prevHash` names the hash of the entry after it. In
// the second record the oldest entry names a predecessor that isn't there, and nothing is
// verified. In the third the hash `a` occurs twice, and the walk must still end, with two entries
// verified.
it.each([
  [[{ hash: "b", prevHash: "a" }, { hash: "a" }], 2, null],
  [
    [
      { hash: "b", prevHash: "a" },
      { hash: "a", prevHash: "x" },
    ],
    0,
    0,
  ],
  [[{ hash: "a", prevHash: "b" }, { hash: "b", prevHash: "a" }, { hash: "a" }], 2, 2],
  [[], 0, null],
])("describes the record %j with %i entries", (entries, verifiedCount, brokenAt) => {
  // Each entry counts either as verified or as tampered, so the third record gives 3 - 2 = 1.
  const tamperedCount = entries.length - verifiedCount;
  expect(walkRecordChain(entries)).toEqual({ verifiedCount, tamperedCount, brokenAt });
});

describe("the banner of a board that can't be written", () => {
  let lock: EventLockDiagnosis;
  let crash: Partial<CrashDiagnosis>;
  const boardClearStaleLock = vi.fn<TavrinBridge["boardClearStaleLock"]>();
  const boardRepairCrashLeftovers = vi.fn<TavrinBridge["boardRepairCrashLeftovers"]>();
  const onCleared = vi.fn();
  const onDamaged = vi.fn();

  beforeEach(() => {
    // A lock whose holder has ended and that can be cleared without a question. Tests copy it and
    // change single fields.
    lock = {
      locked: true,
      pid: 7,
      acquiredAt: null,
      holderAlive: false,
      unreadable: false,
      needsConfirmation: false,
      note: "holder process is not running here (it ended)",
    };
    crash = { state: "clean" };
    const bridge: Partial<TavrinBridge> = {
      // These are functions rather than fixed results, so that a test can replace `lock` or
      // `crash` while the banner is on screen.
      boardLockDiagnosis: async () => lock,
      boardCrashDiagnosis: async () => crash as CrashDiagnosis,
      boardClearStaleLock,
      boardRepairCrashLeftovers,
    };
    window.tavrin = bridge as Window["tavrin"];
  });
  afterEach(() => {
    cleanup();
    // The mocks are shared by the tests, and calls left from an earlier one would spoil the counts
    // below.
    vi.clearAllMocks();
    delete window.tavrin;
  });

  const show = () =>
    render(
      <BoardWriteBlockedBanner folderPath="/b" trigger={null} {...{ onCleared, onDamaged }} />,
    );
  // Waits for the button, because the banner draws it only after the diagnoses have arrived.
  const press = async (name: string) =>
    fireEvent.click(await screen.findByRole("button", { name }));

  it("names the program that has ended, and shows why removing its lock was refused", async () => {
    show();
    await screen.findByText(/\(pid 7\)\. Checked on this computer only\. It ended\.$/);
    // The first attempt is refused: the reason appears, `onCleared` isn't called, and the button
    // stays for another attempt.
    boardClearStaleLock.mockResolvedValueOnce({ ok: false, reason: "somebody writes" });
    await press("Clear stale lock");
    await screen.findByText("somebody writes");
    expect(onCleared).not.toHaveBeenCalled();
    boardClearStaleLock.mockResolvedValueOnce({ ok: true });
    // Must be set before the click, since clearing the lock is what leads the banner on to the
    // crash and its "Repair" button.
    crash = { state: "repairable", findings: [], summary: "A line was cut off." };
    await press("Clear stale lock");
    await vi.waitFor(() => expect(onCleared).toHaveBeenCalledTimes(1));
    await screen.findByRole("button", { name: "Repair" });
    expect(screen.queryByText(/\(pid 7\)/)).toBeNull();
  });

  it("asks before it clears a lock that can't be read", async () => {
    // The first click now only opens a question. Neither that click nor "Cancel" may reach the
    // bridge; only "Yes, clear it" does, and it passes `confirmUnreadable`.
    lock = { ...lock, unreadable: true, needsConfirmation: true };
    show();
    await press("Clear stale lock");
    await press("Cancel");
    await press("Clear stale lock");
    expect(boardClearStaleLock).not.toHaveBeenCalled();
    boardClearStaleLock.mockResolvedValueOnce({ ok: true });
    await press("Yes, clear it");
    expect(boardClearStaleLock).toHaveBeenCalledWith("/b", { confirmUnreadable: true });
  });

  it("shows nothing while a program is writing, and offers to repair the record after a crash", async () => {
    // The lock is still held, but it isn't known whether its holder runs. It gets no alert, so the
    // one alert found is that of the crash.
    lock = { ...lock, holderAlive: null };
    crash = { state: "repairable", findings: [], summary: "The last line was cut off." };
    show();
    await screen.findByText("The last line was cut off.");
    expect(screen.getAllByRole("alert")).toHaveLength(1);
    expect(onDamaged).toHaveBeenCalledTimes(1);
    // A rejected call must end as text too, just like an answer with `ok: false`.
    boardRepairCrashLeftovers.mockRejectedValueOnce(new Error("disk full"));
    await press("Repair");
    await screen.findByText("disk full.");
  });
});
