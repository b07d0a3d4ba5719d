/*
 * Checks which events the log functions hand to `missionAppendEvent`, and what they return if
 * nothing can be written. Only the bridge is replaced, as a global, and the board folder is read
 * from `localStorage`, so the event builders really run.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { ChatMessage, ProjectRecord } from "../../project/projectRecord.js";
import {
  appendBroadcastForMessage,
  appendOperatorActionEvent,
  startMissionLog,
} from "./missionLog.js";

const message = (role: ChatMessage["role"]) => ({ id: role, role, label: "", body: "Go" });
/**
 * Two of the three messages are the operator's, so that counting all messages and counting only
 * the operator's give different numbers.
 */
const project = {
  id: "p-a1",
  missionId: "mission-a1",
  title: "Shop",
  chat: [message("operator"), message("system"), message("operator")],
} as unknown as ProjectRecord;

// The last test must start without a folder and a bridge, which the others set.
afterEach(() => {
  localStorage.clear();
  vi.unstubAllGlobals();
});

test("numbers a message by its position in the thread, and an action by the last message", async () => {
  localStorage.setItem("tavrin-desktop.boardFolderPath", "/board");
  const missionAppendEvent = vi.fn(async () => ({ ok: true }));
  vi.stubGlobal("tavrin", { missionAppendEvent });
  await appendBroadcastForMessage(project, { body: "More" });
  await appendOperatorActionEvent(project, "Launch");
  const init = expect.objectContaining({ type: "mission_init", missionId: "mission-a1" });
  // Three messages make the new one number 4, hence `tx-a1-4`. The action is also number 4, as
  // `project` hasn't changed, but it points to the operator's second message, `tx-a1-2`.
  expect(missionAppendEvent.mock.calls).toEqual([
    [
      {
        boardFolderPath: "/board",
        event: expect.objectContaining({ text: "More", transmissionId: "tx-a1-4" }),
        init,
      },
    ],
    [
      {
        boardFolderPath: "/board",
        event: expect.objectContaining({
          actionId: "act-a1-4-launch",
          transmissionId: "tx-a1-2",
        }),
        init,
      },
    ],
  ]);
});

test("begins with the time of the request, even if the thread is made later", async () => {
  localStorage.setItem("tavrin-desktop.boardFolderPath", "/board");
  const missionAppendEvent = vi.fn(async (_request: object) => ({ ok: true }));
  vi.stubGlobal("tavrin", { missionAppendEvent });
  const at = "2026-12-24T22:43:00.000Z";
  await startMissionLog({ ...project, chat: [{ ...message("operator"), at }] });
  // If nothing was sent, `request` is undefined and the next line fails with a clear mismatch.
  const [request] = missionAppendEvent.mock.calls[0] ?? [];
  expect(request).toMatchObject({ event: { text: "Go", dispatchedAt: at } });
});

test("returns the reason if an event can't be written, and doesn't throw", async () => {
  // A function, because each call reads the folder and the bridge again.
  const post = () => appendBroadcastForMessage(project, { body: "More" });
  // The folder is checked before the bridge, so each step below supplies what the last one lacked
  // and reaches the next reason.
  expect(await post()).toMatchObject({ reason: "no_board_folder" });
  localStorage.setItem("tavrin-desktop.boardFolderPath", "/board");
  expect(await post()).toMatchObject({ reason: "no_bridge" });
  const refused = () => Promise.reject(new Error("The board folder is missing."));
  vi.stubGlobal("tavrin", { missionAppendEvent: refused });
  expect(await post()).toEqual({
    ok: false,
    reason: "write_failed",
    message: "The board folder is missing.",
  });
});
