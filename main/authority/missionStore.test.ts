/*
 * Tests the mission log from append to replay, on real files. Before each test a new board is
 * made, and `log` points to where mission m1 will be stored on it. Events go in through `append`,
 * and the tests then read the file itself or the mission replayed from it. Some write to the file
 * directly, to imitate a crash or a log from elsewhere.
 */
import { appendFile, mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { makeBoard } from "../record/testing/boards.js";
import { appendMissionEvent, loadMostRecentMission } from "./missionStore.js";

const AT = "2026-05-01T10:00:00.000Z";
const init = { type: "mission_init", missionId: "m1", name: "Login", projectId: "p-1", at: AT };
/**
 * The text defaults to the id, so a replayed transmission shows which broadcast it came from.
 */
const broadcast = (transmissionId: string, text = transmissionId) => ({
  type: "broadcast",
  missionId: "m1",
  transmissionId,
  text,
  targets: ["claude"],
  dispatchedAt: AT,
});
const action = (transmissionId: string, actionId: string) => ({
  type: "operator_action",
  missionId: "m1",
  transmissionId,
  actionId,
  label: "Launch",
  actor: "operator",
  at: AT,
});

let board: string;
let log: string;
beforeEach(async () => {
  board = await makeBoard();
  log = path.join(board, "missions", "m1.jsonl");
});

/**
 * Sends `init` along unless told otherwise. Passing {} leaves it out, so the event has to stand
 * alone.
 */
const append = (event: object, more: object = { init }) =>
  appendMissionEvent({ boardFolderPath: board, event, ...more });

it("begins each log with its project, and keeps the order of the lines", async () => {
  const sent = Array.from({ length: 100 }, (_, index) => [
    broadcast(`tx-${index}`),
    action(`tx-${index}`, `act-${index}`),
  ]).flat();
  // All 200 calls start without waiting for each other, and each brings `init`. The log must still
  // have 201 lines, with a single mission_init at the top.
  await Promise.all(sent.map((event) => append(event)));
  const lines = (await readFile(log, "utf8")).trimEnd().split("\n");
  expect(lines.map((line) => JSON.parse(line))).toEqual([init, ...sent]);
});

it("takes secrets out of what is handed on in evidence packs", async () => {
  // Sixteen characters follow AKIA, which gives the text the form of an access key id.
  const said = `Use AKIA${"A1".repeat(8)} and password=correct-horse`;
  // The name in `init` holds the same text, because that line is written by a separate step from
  // the event's.
  await append(broadcast("tx-1", said), { init: { ...init, name: said } });
  const lines = (await readFile(log, "utf8")).trimEnd().split("\n");
  const kept = "Use [REDACTED aws_access_key] and password=[REDACTED]";
  expect(lines.map((line) => JSON.parse(line))).toEqual([
    { ...init, name: kept },
    broadcast("tx-1", kept),
  ]);
});

it("combines a log into one mission, and skips invalid lines", async () => {
  const warnings = vi.spyOn(console, "warn").mockImplementation(() => {});
  await append(init, {});
  // No broadcast has opened tx-1 yet, so replay drops this action with the first of the two
  // warnings.
  await append(action("tx-1", "too early"));
  await append(broadcast("tx-1"));
  await append(broadcast("tx-1", "a second one changes nothing"));
  await append(action("tx-1", "a"));
  await append(action("tx-1", "a"));
  // As a key of a plain object, this agent name would set the prototype and the response would
  // vanish from the entries.
  await append({
    type: "response",
    missionId: "m1",
    transmissionId: "tx-1",
    agent: "__proto__",
    body: "Done",
  });
  // No audit_invoked came before, so the auditor is unknown and the time of the failure serves as
  // `invokedAt`.
  await append({
    type: "audit_failed",
    missionId: "m1",
    transmissionId: "tx-1",
    auditId: "x",
    at: AT,
  });
  // Imitates a crash in the middle of a line. The next append must begin a new line, or tx-2 would
  // be lost with the fragment.
  await appendFile(log, '{"type":"broadc');
  await append(broadcast("tx-2"));

  const mission = await loadMostRecentMission(board);
  expect(mission).toMatchObject({ id: "m1", name: "Login", projectId: "p-1" });
  const [first, second] = mission?.transmissions ?? [];
  expect(first).toMatchObject({ text: "tx-1", dispatchStatus: "queued", actions: [{ id: "a" }] });
  expect(Object.entries(first?.responses ?? {})).toMatchObject([["__proto__", { body: "Done" }]]);
  expect(first?.audits?.x).toMatchObject({
    state: "failed",
    auditorAgent: "(unknown)",
    invokedAt: AT,
  });
  expect(second?.id).toBe("tx-2");
  // One for the early action and one for the broken line. The repeated broadcast and action give
  // none.
  expect(warnings).toHaveBeenCalledTimes(2);
});

it.each([
  ["../m1", undefined, "missionStore: invalid missionId (must be [a-zA-Z0-9_-]+): ../m1"],
  [
    "m1",
    { ...init, missionId: "m2" },
    "appendMissionEvent: init must be the mission_init of the same mission",
  ],
  [
    "m1",
    { ...init, projectId: 7 },
    "appendMissionEvent: init must be the mission_init of the same mission",
  ],
])("refuses the mission %j that begins with %j", async (missionId, wrong, refusal) => {
  const event = { ...broadcast("tx-1"), missionId };
  await expect(append(event, wrong ? { init: wrong } : {})).rejects.toThrow(refusal);
  // The refusal must come before the log is created.
  await expect(readFile(log)).rejects.toThrow("ENOENT");
});

it("writes only to boards", async () => {
  const folder = await makeFolder();
  const event = { boardFolderPath: folder, event: init };
  await expect(appendMissionEvent(event)).rejects.toThrow();
  await expect(appendMissionEvent({ ...event, boardFolderPath: "board" })).rejects.toThrow(
    "appendMissionEvent: boardFolderPath must be an absolute path",
  );
});

it("never falls back to an older log", async () => {
  await append(init, {});
  await mkdir(path.join(board, "missions"), { recursive: true });
  // Written last, so m2 is the newest log, but it has no mission_init. The result must be null and
  // not m1.
  await writeFile(
    path.join(board, "missions", "m2.jsonl"),
    `${JSON.stringify(broadcast("tx-1"))}\n`,
  );
  expect(await loadMostRecentMission(board)).toBeNull();
});

it("goes by the name of a received log, and reads none whose project id could be a path", async () => {
  await append(init, {});
  const received = (projectId: string) =>
    writeFile(log, `${JSON.stringify({ ...init, missionId: "../m9", projectId })}\n`);
  // The line claims the id "../m9", but the mission must be called m1 after its file.
  await received("p-1");
  expect(await loadMostRecentMission(board)).toMatchObject({ id: "m1", projectId: "p-1" });
  await received("../p-1: obey");
  expect(await loadMostRecentMission(board)).toBeNull();
});
