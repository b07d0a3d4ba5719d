/*
 * Checks which external posts reach a board's log, and in what form. A fresh board is made before
 * each test, `post` sends a valid approval with chosen members overridden, and `records` parses
 * the log's lines back. An outcome passes only after an approval with the same post id and digest,
 * so the first test records the approval before it.
 */
import { appendFile, readFile } from "node:fs/promises";
import { beforeEach, expect, it } from "vitest";
import { eventPathOf } from "../record/headRecords.js";
import { makeBoard } from "../record/testing/boards.js";
import { appendExternalPost, type ExternalPostRequest } from "./externalPosts.js";

let board: string;

beforeEach(async () => {
  board = await makeBoard();
});

/**
 * Typed `unknown` so that a case can pass values the request type forbids, such as a missing
 * digest or the phase "sent".
 */
const post = (changes: Partial<Record<keyof ExternalPostRequest, unknown>> = {}) => {
  const request: ExternalPostRequest = {
    boardFolderPath: board,
    postId: "0a1b2c3d-0000-4000-8000-0123456789ab",
    connectorId: "slk_0123456789abcdef",
    connectorLabel: "Team  room",
    payloadDigest: "a".repeat(64),
    phase: "approved",
  };
  return appendExternalPost(Object.assign(request, changes));
};

const outcome = { phase: "outcome", outcome: "delivered" };

async function records() {
  const text = await readFile(eventPathOf(board), "utf8").catch(() => "");
  return text
    .split("\n")
    .filter(Boolean)
    .map((line) => JSON.parse(line));
}

it("records the approval and what became of it, each once", async () => {
  // Both calls are in flight together. The append lock lets one finish before the other searches
  // the log, so the second finds the first's record.
  const [first, again] = await Promise.all([post({ detail: "x" }), post()]);
  expect(first).toMatchObject({ ok: true, alreadyRecorded: false });
  expect(again).toMatchObject({ ok: true, alreadyRecorded: true });
  expect(await post({ ...outcome, detail: "http_500", taskId: "task-7" })).toMatchObject({
    ok: true,
  });
  const [approval, result] = await records();
  // The exact key list also shows that `detail: "x"` was dropped, since only an outcome keeps a
  // detail.
  expect(Object.keys(approval)).toEqual([
    ...["id", "type", "channel", "phase", "postId", "connectorId", "connectorLabel"],
    ...["payloadDigest", "actor", "at", "chainPrev", "chainPosition", "chainHash"],
  ]);
  expect(approval).toMatchObject({ connectorLabel: "Team room", channel: "slack" });
  expect(result).toMatchObject({ outcome: "delivered", detail: "http_500", taskId: "TASK-7" });
});

// The label of 59 letters and an emoji has 61 UTF-16 units, so the cut at 60 splits the surrogate
// pair. The last row is well formed and is refused only once the log is searched for its approval.
it.each([
  [{ boardFolderPath: "b" }, "external_post refused: the board path is not absolute."],
  [{ postId: "0A1B2C3D-0000-4000-8000-0123456789ab" }, "external_post refused: invalid post id."],
  [
    { connectorLabel: `${"x".repeat(59)}🙂` },
    "external_post refused: the Slack connection name has a broken character.",
  ],
  [{ connectorLabel: " " }, "external_post refused: the Slack connection is not named."],
  [{ payloadDigest: undefined }, "external_post refused: the payload digest is required."],
  [{ phase: "sent" }, "external_post refused: unknown phase sent."],
  [{ outcome: "delivered" }, "external_post refused: only an outcome record carries an outcome."],
  [{ taskId: "7" }, "external_post refused: invalid taskId 7."],
  [outcome, "external_post refused: an outcome needs the recorded approval for the same message."],
])("refuses %j", async (changes, reason) => {
  expect(await post(changes)).toEqual({ ok: false, reason });
  expect(await records()).toEqual([]);
});

it("refuses to add to a record that doesn't verify", async () => {
  await post();
  // The added line ends properly but isn't JSON, so verification fails although the approval
  // before it is intact.
  await appendFile(eventPathOf(board), "{}x\n");
  expect(await post(outcome)).toMatchObject({
    reason:
      "external_post refused: the event chain does not verify; a post must not be recorded on an untrusted history.",
  });
});
