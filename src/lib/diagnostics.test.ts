/*
 * Checks the page's error log against localStorage, which is emptied before each test. Entries go
 * in through appendDiagnosticEvent and come back through readDiagnosticEvents, which parses the
 * stored text again on each call. Two tests go around these functions: one plants broken data
 * under the key, the other makes the write fail.
 */
import { beforeEach, expect, test, vi } from "vitest";
import {
  appendDiagnosticEvent,
  clearDiagnosticEvents,
  readDiagnosticEvents,
} from "./diagnostics.js";

/**
 * Repeats the key that the module keeps to itself. The two must match, or the planted data is
 * never read.
 */
const KEY = "corvane.runtime.diagnostics.v1";
beforeEach(() => localStorage.clear());

test("keeps the newest 80 entries, with a copy of their details", () => {
  const detail = { route: "#/ledger" };
  // Appends 81 entries, 0 to 80, so exactly the oldest one has to go.
  for (let number = 0; number <= 80; number += 1) appendDiagnosticEvent(`event ${number}`, detail);
  detail.route = "changed later";
  const events = readDiagnosticEvents();
  expect(events.map(({ type }) => type)).toEqual(
    Array.from({ length: 80 }, (_, index) => `event ${index + 1}`),
  );
  expect(events[0]?.detail).toEqual({ route: "#/ledger" });
});

test("keeps no secrets, since the operator can copy the log", () => {
  const message = "Refused: password=hunter2hunter2";
  appendDiagnosticEvent("window.error", { message, password: "hunter2" });
  // Covers a secret within a message, where the words around it stay, and one that is the whole
  // value of a member.
  expect(readDiagnosticEvents()[0]?.detail).toEqual({
    message: "Refused: password=[REDACTED]",
    password: "[REDACTED]",
  });
});

test("handles details that are empty or can't be stored", () => {
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  appendDiagnosticEvent("empty", "");
  appendDiagnosticEvent("circular", circular);
  const [empty, unserializable] = readDiagnosticEvents();
  // Compares the keys because toEqual would also accept a `detail` that is present but undefined.
  expect(Object.keys(empty ?? {})).toEqual(["at", "type"]);
  expect(unserializable?.detail).toEqual({ unserializable: true });
});

// The last case is a valid list, but neither entry passes the check: one has a number as its time,
// the other is null.
test.each(["{}", "torn [", JSON.stringify([{ at: 1, type: "x" }, null])])(
  "a stored %s reads as empty and is replaced by the next entry",
  (stored) => {
    localStorage.setItem(KEY, stored);
    expect(readDiagnosticEvents()).toEqual([]);
    appendDiagnosticEvent("next");
    expect(JSON.parse(localStorage.getItem(KEY) ?? "")).toHaveLength(1);
  },
);

test("loses only the new entry if the storage is full", () => {
  appendDiagnosticEvent("kept");
  const full = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new Error("QuotaExceededError");
  });
  // Must not throw either, since an exception here would fail the test.
  appendDiagnosticEvent("lost");
  full.mockRestore();
  expect(readDiagnosticEvents().map(({ type }) => type)).toEqual(["kept"]);
  clearDiagnosticEvents();
  expect(readDiagnosticEvents()).toEqual([]);
});
