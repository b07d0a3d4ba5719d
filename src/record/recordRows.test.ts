/*
 * Checks how missions and task files become rows of the record, and how those rows are hashed,
 * linked, sorted and grouped by day. Missions are built by hand through missionOf, while task
 * files go through the real parser first, so a change in parsing can fail these tests too.
 * Expected hashes are computed here from the exact text, which pins down the hashed format and not
 * just that a hash exists.
 */
import { createHash } from "node:crypto";
import { expect, it } from "vitest";
import type { MissionTransmission, ReplayedMission } from "../../common/authority/missions.js";
import { parsePacket } from "../board/packetParser.js";
import { missionToRecords } from "./missionRows.js";
import { groupRecordsByDay } from "./recordDays.js";
import { mergeRows } from "./recordRows.js";
import { taskFileToRecord } from "./taskFileRow.js";

const sha256 = (text: string) => createHash("sha256").update(text, "utf8").digest("hex");

const AT = "2024-05-01T09:30:00.000Z";

/**
 * Ids follow the position, so the first transmission is t1 and the second t2. The given fields are
 * spread last and therefore replace the defaults, which lets a test name only what matters to it.
 */
function missionOf(...transmissions: Partial<MissionTransmission>[]): ReplayedMission {
  const bundle = { hash: "b", recordCount: 2, scope: "repository", isPlaceholder: false };
  return {
    id: "m",
    name: "Retry webhooks",
    tenantId: "q",
    projectId: "p",
    chainHead: "x",
    transmissions: transmissions.map((each, at) => ({
      id: `t${at + 1}`,
      kind: "broadcast",
      text: "Go on.",
      targets: ["claude"],
      bundle,
      responses: {},
      dispatchedAt: AT,
      from: "operator",
      dispatchStatus: "queued",
      ...each,
    })),
  };
}

const responseOf = (agent: string, body = "Done.") => ({
  id: `of-${agent}`,
  agent,
  state: "responded" as const,
  body,
  findings: [],
  respondedAt: AT,
});

it("gives a message the same hash for any order of its targets", async () => {
  // The quotes, the accented letter and the control character show that the text is hashed as JSON
  // escapes it and as UTF-8. The ten characters before the x's, 59 x's and the ellipsis make the
  // 70 that the row shows of it.
  const text = `Say “é” \u0007 ${"x".repeat(80)}`;
  const [row] = await missionToRecords(missionOf({ text, targets: ["codex", "claude"] }));
  // Written out by hand because the order of the keys is part of the hash. The targets appear
  // sorted, although the mission lists codex first.
  const hashText = `{"type":"broadcast","id":"t1","text":${JSON.stringify(text)},"targets":["claude","codex"],"bundle":"b","dispatchedAt":"${AT}","from":"operator"}`;
  expect(row).toMatchObject({
    id: "cr-bx-t1",
    hash: sha256(hashText),
    text: `Broadcast · Say “é” \u0007 ${"x".repeat(59)}…`,
    bundle: { hash: "b", recordCount: 2, scope: "repository" },
  });
  expect(row?.bundle).not.toHaveProperty("isPlaceholder");
  const [turned] = await missionToRecords(missionOf({ text, targets: ["claude", "codex"] }));
  expect(turned?.hash).toBe(row?.hash);
});

it("links rows with the same time in their original order, and rows without a time first", async () => {
  const rows = await missionToRecords(
    missionOf(
      {
        targets: ["codex", "claude", "nobody"],
        responses: { claude: responseOf("claude"), codex: responseOf("codex") },
        synthesized: {
          id: "s",
          body: "Both agree.",
          respondedAt: AT,
          score: { overall: 0.824 },
          findings: [1],
        },
      },
      { dispatchedAt: "" },
    ),
  );
  // The rows come newest first, so reversing them gives the order in which they are linked. The
  // replies follow the order of the targets, codex before claude, and not that of the responses
  // object. The target "nobody" didn't answer and gets no row.
  expect(rows.toReversed().map(({ id }) => id)).toEqual([
    "cr-bx-t2",
    "cr-bx-t1",
    "cr-resp-of-codex",
    "cr-resp-of-claude",
    "cr-synth-s",
  ]);
  // The score 0.824 is shown as 82%. Each row points back to the older one, which is the next in
  // this list.
  expect(rows[0]).toMatchObject({
    text: "Synthesized · TOLVEN-A 82% · 1 finding",
    prevHash: rows[1]?.hash,
  });
});

const creation = (at: string) =>
  `\n## TAVRIN_SIGNAL\n\n\`\`\`text\naction=create_packet\nat=${at}\n\`\`\`\n`;

// The last two columns are the expected time, or null where the file's own time must stand in, and
// the number of entries. An entry with an impossible date, 30 February, still counts as one but
// gives no time. Without the heading every entry in the file counts, yet none may date the task.
it.each([
  ["its own entry", `## Acceptance Criteria\n${creation(AT)}`, AT, 1],
  ["no entry above the criteria", `${creation(AT)}\n## Acceptance Criteria\n`, null, 0],
  [
    "no time that doesn't exist",
    `## Acceptance Criteria\n${creation("2024-02-30T09:30:00Z")}`,
    null,
    1,
  ],
  ["nothing without criteria", creation(AT), null, 1],
] as const)("takes the time of a task's creation from %s", async (_, text, at, entries) => {
  const content = `# TASK-1 - Mend\n\nState: READY\n\n${text}`;
  const packet = parsePacket(content, "TASK-1-`x`.md", "/q/TASK-1.md", { mtimeMs: 5 });
  const row = packet && (await taskFileToRecord(packet));
  // With no usable entry the time comes from mtimeMs, so 5 becomes five milliseconds after the
  // start of 1970. The single quote also shows that a missing objective and Created line leave
  // nothing behind, since the arrays must have equal length.
  expect(row).toMatchObject({
    at: at ?? "1970-01-01T00:00:00.005Z",
    text: at ? "Task file · Mend" : "Task file · Mend (no usable time recorded)",
    hash: sha256(content),
    quotes: [{ label: "The task file's State line says", text: "READY" }],
  });
  // A backtick in the file's name would end the code span in the body early, so it becomes an
  // apostrophe.
  expect(row?.body).toContain("`TASK-1-'x'.md`");
  expect(row?.body).toContain(entries === 0 ? "No entries in" : "1 entry in");
});

it("cuts a long title between characters, and removes characters that change the reading direction", async () => {
  const titleOf = async (title: string) => {
    const packet = parsePacket(`# TASK-1 - ${title}\n`, "TASK-1.md", "/q/TASK-1.md");
    return packet && (await taskFileToRecord(packet)).text;
  };
  // An emoji takes two UTF-16 units but counts as one character here. So 72 fit whole, while 73
  // are cut to 69 and an ellipsis.
  expect(await titleOf("😀".repeat(72))).toContain(`· ${"😀".repeat(72)} (`);
  expect(await titleOf("😀".repeat(73))).toContain(`· ${"😀".repeat(69)}… (`);
  expect(await titleOf("a\u200fb")).toContain("· ab (");
});

it("lists the newest first, and rows without a time last", async () => {
  const [row] = await missionToRecords(missionOf({}));
  if (!row) throw new Error("There is no row.");
  // The first time is 08:00 in UTC and thus older than 09:00Z, although its text would sort later.
  // "soon" can't be parsed and goes last.
  const ats = ["2024-05-01T10:00:00+02:00", "soon", "2024-05-01T09:00:00Z", "2024-05-02"];
  const rows = mergeRows(ats.map((at) => ({ ...row, at })));
  expect(groupRecordsByDay(rows).map(({ day }) => day)).toEqual([
    "2024-05-02",
    "2024-05-01",
    "soon",
  ]);
  expect(rows.map(({ at }) => at)).toEqual([
    "2024-05-02",
    "2024-05-01T09:00:00Z",
    "2024-05-01T10:00:00+02:00",
    "soon",
  ]);
});
