import { describe, expect, it } from "vitest";
import { evidenceCountFromMarkdown } from "./evidence.js";
import {
  assertTransition,
  currentStateFromMarkdown,
  normalizeStateForWrite,
  packetFieldFromMarkdown,
  packetTaskIdFromMarkdown,
  packetTitleFromMarkdown,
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

const created =
  "# TASK-0042 - Mend the map\n\nState: READY\nOwner: codex\n\n## Objective\n\nDo it.\n";

describe("the State that is read", () => {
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

  it.each([
    ["no State line", "# TASK-1 - x\n\nstates: READY\n", "UNKNOWN"],
    ["a value on the next line", "State:\n\nOwner: the ready team\n", "READY"],
    ["the first of two", "state : blocked\r\n# TASK-1 - x\nState: READY\n", "BLOCKED"],
  ])("takes %s from a packet", (_, text, state) => {
    expect(currentStateFromMarkdown(text)).toBe(state);
  });
});

describe("changing the State line", () => {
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

  it("puts the line under the title and replaces it from then on", () => {
    const started = replaceOrInsertState(created, "IN_PROGRESS");
    expect(started.split("\n").slice(0, 4)).toEqual([
      "# TASK-0042 - Mend the map",
      "State: IN_PROGRESS",
      "",
      "State: READY",
    ]);
    expect(replaceOrInsertState(started, "BLOCKED")).toBe(
      started.replace("IN_PROGRESS", "BLOCKED"),
    );
  });
});

describe("transitions", () => {
  it("there are 44 transitions", () => {
    const edges = Object.values(TRANSITION_MAP).flatMap((verbs) => Object.keys(verbs));
    expect(edges).toHaveLength(44);
  });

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
    assertTransition(`${returned}See \`docs/audit.md\`.`, { action: "accept" }, "AUDITED");
    assertTransition(returned, { action: "accept", evidenceCount: 1 }, "AUDITED");
  });

  it("writes only the States that exist", () => {
    expect(normalizeStateForWrite(" review ready ")).toBe("REVIEW_READY");
    expect(() => normalizeStateForWrite("in  progress")).toThrow("Unsupported state: IN__PROGRESS");
    expect(() => normalizeStateForWrite("UNKNOWN")).toThrow("Unsupported state: UNKNOWN");
  });
});

describe("the State after a return", () => {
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

it("reads the task, the title and header fields of a packet", () => {
  expect(packetTaskIdFromMarkdown(`Note\n${created}`)).toBe("TASK-0042");
  expect(packetTaskIdFromMarkdown("# task-7-b — x")).toBe("TASK-7-B");
  expect(packetTaskIdFromMarkdown("# TASK-0042: x")).toBeUndefined();
  expect(packetTaskIdFromMarkdown(`\ufeff${created}`)).toBeUndefined();
  expect(packetTitleFromMarkdown(created, "TASK-0042")).toBe("Mend the map");
  expect(packetTitleFromMarkdown("# TASK-0042\n", "TASK-0042")).toBe("TASK-0042");
  expect(packetTitleFromMarkdown("no heading", "TASK-0042")).toBe("TASK-0042");
  expect(packetFieldFromMarkdown(created, "owner")).toBe("codex");
  expect(packetFieldFromMarkdown(created, "O.ner")).toBeUndefined();
  expect(sanitizeSlug("  Mend: the map!!")).toBe("mend-the-map");
  expect(sanitizeSlug("!!!")).toBe("task");
});

describe("evidence", () => {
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
