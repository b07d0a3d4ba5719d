/*
 * Checks the rules for reading and changing a packet's Markdown on plain strings, without touching
 * a board folder. The State tests follow one path: a header line is found and normalized, the
 * State read from it decides which transitions are allowed, and a rewritten packet must read back
 * as the State just written. Evidence counting has its own tests because accepting a packet
 * depends on it.
 */
import { describe, expect, it } from "vitest";
import { evidenceCountFromMarkdown } from "./evidence.js";
import {
  assertTransition,
  currentStateFromMarkdown,
  normalizeStateForWrite,
  packetFieldFromMarkdown,
  packetHeading,
  packetTaskId,
  replaceOrInsertState,
  sanitizeSlug,
} from "./packet.js";
import {
  arrivalPacketState,
  isAllowedTransition,
  normalizeStateForRead,
  TRANSITION_MAP,
  VALID_STATES,
} from "./states.js";

/**
 * The blank line between title and State matters: the header right below the title is empty here,
 * so a State written later goes above this one.
 */
const created =
  "# TASK-0042 - Mend the map\n\nState: READY\nOwner: codex\n\n## Objective\n\nDo it.\n";

describe("the State that is read", () => {
  // Spacing is strict, so two blanks or a tab make a State unreadable, but a known phrase inside a
  // longer value is found. `NEEDS_OPERATOR` belongs to withheld returns and is no packet State.
  it.each([
    ["", "UNKNOWN"],
    ["in  progress", "UNKNOWN"],
    ["in\tprogress", "UNKNOWN"],
    ["in-progress", "IN_PROGRESS"],
    ["blocked until review ready", "REVIEW_READY"],
    ["audited / mergeable", "AUDITED_MERGEABLE"],
    ["partial audit", "AUDITED_PARTIAL"],
    ["shipped", "DONE"],
    ["NEEDS_OPERATOR", "UNKNOWN"],
    ["alreadyready", "UNKNOWN"],
  ])("reads %j as %s", (value, state) => {
    expect(normalizeStateForRead(value)).toBe(state);
  });

  it("reads every State as itself", () => {
    expect(VALID_STATES.map(normalizeStateForRead)).toEqual(VALID_STATES);
  });

  // White space after the colon may span lines, so an empty State takes the next line with text.
  // Here that is the Owner line, and its word "ready" gives `READY`.
  it.each([
    ["no State line", "# TASK-1 - x\n\nstates: READY\n", "UNKNOWN"],
    ["a value on the next line", "State:\n\nOwner: the ready team\n", "READY"],
    ["the first of two", "state : blocked\r\n# TASK-1 - x\nState: READY\n", "BLOCKED"],
  ])("takes %s from a packet", (_, text, state) => {
    expect(currentStateFromMarkdown(text)).toBe(state);
  });
});

describe("changing the State line", () => {
  // Without a title, each write puts a new State line on top, which works because the first one
  // counts. With a State line above the title, that line must change as well, or readers would
  // keep seeing the old State.
  it.each([
    ["a packet as created", created],
    ["a header right under the title", "# TASK-1 - x\nOwner: me\nState: READY\n\nText"],
    ["Windows line ends", created.replaceAll("\n", "\r\n")],
    ["a State line above the title", "state: READY\n\n# TASK-1 - x\n\nText"],
    ["no title", "Just a note."],
    ["a byte order mark", `\ufeff${created}`],
  ])("the changed line is the one that readers use: %s", (_, text) => {
    const changed = replaceOrInsertState(text, "BLOCKED");
    expect(currentStateFromMarkdown(changed)).toBe("BLOCKED");
    expect(currentStateFromMarkdown(replaceOrInsertState(changed, "READY"))).toBe("READY");
  });

  it("leaves a byte order mark where it is, and the line below the title", () => {
    const marked = replaceOrInsertState(`\ufeff${created}`, "BLOCKED");
    // The mark is cut off before the edit and put back after it, so the rest must equal the result
    // for the unmarked text.
    expect(marked).toBe(`\ufeff${replaceOrInsertState(created, "BLOCKED")}`);
  });

  it("puts the line under the title and replaces it from then on", () => {
    const started = replaceOrInsertState(created, "IN_PROGRESS");
    // The blank line at index 1 ends the header, so the new line goes in there and the old State
    // line stays further down, no longer read.
    expect(started.split("\n").slice(0, 4)).toEqual([
      "# TASK-0042 - Mend the map",
      "State: IN_PROGRESS",
      "",
      "State: READY",
    ]);
    // Now index 1 holds a State line, so it is replaced and repeated writes don't pile up lines.
    expect(replaceOrInsertState(started, "BLOCKED")).toBe(
      started.replace("IN_PROGRESS", "BLOCKED"),
    );
  });
});

describe("transitions", () => {
  it("there are 44 transitions", () => {
    // Counts pairs of a State and a verb, so a verb allowed in two States counts twice.
    const edges = Object.values(TRANSITION_MAP).flatMap((verbs) => Object.keys(verbs));
    expect(edges).toHaveLength(44);
  });

  // A verb must lead to exactly the given State. `constructor` is a property that plain objects
  // inherit, and it must not pass for a verb.
  it.each([
    ["CLOSED", "operator_parked", "DEFERRED", true],
    ["DEFERRED", "operator_parked", "DEFERRED", false],
    ["DEFERRED", "start", "IN_PROGRESS", true],
    ["AUDITED", "accept", "AUDITED", false],
    ["READY", "constructor", "IN_PROGRESS", false],
    ["READY", "start", "BLOCKED", false],
  ] as const)("%s --%s--> %s: %s", (from, verb, to, allowed) => {
    expect(isAllowedTransition(from, verb, to)).toBe(allowed);
  });

  const returned = "# TASK-1 - x\nState: RETURNED\n";
  // The rows follow the order of the checks: action, State last seen, transition, evidence.
  // `Accept` fails because verbs are compared with their letter case.
  it.each([
    [{ action: " " }, "AUDITED", "action must be a non-empty string"],
    [
      { action: "accept", fromState: "ready" },
      "AUDITED",
      "Packet state changed on disk (READY -> RETURNED). Refresh before writing.",
    ],
    [{ action: "Accept" }, "AUDITED", "Illegal transition: RETURNED --Accept--> AUDITED"],
    [
      { action: "accept" },
      "AUDITED",
      "accept requires at least one evidence reference in the packet before writing.",
    ],
  ] as const)("refuses %j", (request, to, message) => {
    expect(() => assertTransition(returned, request, to)).toThrow(message);
  });

  it("accepts with one reference, in the packet or vouched for", () => {
    // The quoted path counts as one reference. In the next call the text has none, so the caller's
    // count of 1 alone lifts the sum above zero.
    assertTransition(`${returned}See \`docs/audit.md\`.`, { action: "accept" }, "AUDITED");
    assertTransition(returned, { action: "accept", evidenceCount: 1 }, "AUDITED");
  });

  it("writes only the States that exist", () => {
    expect(normalizeStateForWrite(" review ready ")).toBe("REVIEW_READY");
    // Each blank becomes its own underscore, so two blanks give a name that matches no State.
    expect(() => normalizeStateForWrite("in  progress")).toThrow("Unsupported state: IN__PROGRESS");
    expect(() => normalizeStateForWrite("UNKNOWN")).toThrow("Unsupported state: UNKNOWN");
  });
});

describe("the State after a return", () => {
  // The last two columns are the new State for a return taken from a file and for one the operator
  // pasted; undefined means no new State. A `BLOCKED` task moves to `RETURNED` only by a paste,
  // while an `AUDITED` one doesn't move either way.
  it.each([
    ["IN_PROGRESS", "AUDITED", "RETURNED_UNREVIEWED", "RETURNED_UNREVIEWED"],
    ["RETURNED", "IN_PROGRESS", undefined, undefined],
    ["READY", "BLOCKED", "BLOCKED", "BLOCKED"],
    ["BLOCKED", "RETURNED", undefined, "RETURNED"],
    ["DEFERRED", "DEFERRED", undefined, undefined],
    ["AUDITED", "RETURNED", undefined, undefined],
    ["", "RETURNED", undefined, undefined],
    ["READY", "NEEDS_OPERATOR", undefined, undefined],
  ])("on %s claiming %s: %s, pasted: %s", (current, claimed, returned, pasted) => {
    expect(arrivalPacketState(current, claimed)).toBe(returned);
    expect(arrivalPacketState(current, claimed, { operatorPaste: true })).toBe(pasted);
  });
});

describe("the heading", () => {
  // `TASK-0007` comes from the file's name and is used only if a heading exists but names no task.
  // A comma doesn't separate id and title, so that whole heading is the title.
  it.each([
    [created, "TASK-0042", "Mend the map"],
    [`Note\n${created}`, "TASK-0042", "Mend the map"],
    [`\ufeff${created}`, "TASK-0042", "Mend the map"],
    [`\ufeff\ufeff${created}`, "TASK-0042", "Mend the map"],
    [`State: READY\n\n\ufeff${created}`, "TASK-0042", "Mend the map"],
    ["# task-7-b — x", "TASK-7-B", "x"],
    ["# TASK-0042: Mend list\r\n", "TASK-0042", "Mend list"],
    ["# TASK-0042 Mend list", "TASK-0042", "Mend list"],
    ["# TASK-0042\n", "TASK-0042", "TASK-0042"],
    ["#\n# Mend list", "TASK-0007", "Mend list"],
    ["# TASK-0042, again", "TASK-0007", "TASK-0042, again"],
    ["#\nState: READY", undefined, undefined],
    ["## TASK-0042 - A section", undefined, undefined],
    ["x\ufeff# TASK-0042 - Mend", undefined, undefined],
  ])("of %j names %s and %j", (text, taskId, title) => {
    expect(packetTaskId(text, "TASK-0007-mend-list.md")).toBe(taskId);
    expect(packetHeading(text)?.title).toBe(title);
  });
});

it("reads header fields, and names files after titles", () => {
  expect(packetFieldFromMarkdown(created, "owner")).toBe("codex");
  // The field name is taken literally, so the dot must not match the "w" of "Owner".
  expect(packetFieldFromMarkdown(created, "O.ner")).toBeUndefined();
  expect(packetFieldFromMarkdown("\ufeffState: READY", "state")).toBe("READY");
  expect(sanitizeSlug("  Mend: the map!!")).toBe("mend-the-map");
  expect(sanitizeSlug("!!!")).toBe("task");
});

describe("evidence", () => {
  // The same path counts once, quoted or bare. `Report =` has no value on its own line and adds
  // nothing, and a folder counts only with a file in it.
  it.each([
    ["a quoted path and the same path bare", "`docs/a.md`, docs/a.md.", 1],
    ["an address and a path in its brackets", "(https://example.org/x) tools/b.sh", 2],
    ["a report line", "report=whatever\nReport =\nnext=more", 1],
    ["a drive path", "at d:\\work\\notes.txt today", 1],
    ["a folder without a file", "docs/ and packages/core", 0],
  ])("counts %s", (_, text, count) => {
    expect(evidenceCountFromMarkdown(text)).toBe(count);
  });
});
