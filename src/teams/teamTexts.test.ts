/*
 * Checks that service answers are narrowed to well-formed workspaces and to page offsets that move
 * forward, and that failures and invitations become whole sentences even when their reason or date
 * is unusable.
 */
import { expect, test } from "vitest";
import {
  invitationStatusText,
  nextPageOffset,
  reviewQueueErrorText,
  validWorkspaces,
} from "./teamTexts.js";

test("lists only valid workspaces, and no page twice", () => {
  const good = { workspace_id: "w-1", role: "owner", name: null };
  const workspaces = [good, { ...good, workspace_id: "" }, { ...good, name: 7 }, null];
  expect(validWorkspaces({ workspaces })).toEqual([good]);
  expect(validWorkspaces({ workspaces: good })).toEqual([]);
  // The page just read began at 20, so 40 passes, 20 would repeat the page, 1.5 isn't an integer
  // and "40" is a string.
  const offsets = [40, 20, 1.5, "40"].map((next_offset) => nextPageOffset({ next_offset }, 20));
  expect(offsets).toEqual([40, null, null, null]);
});

test("describes failures and waiting work in sentences", () => {
  const error = new Error("Error invoking remote method 'team:request': Error: timeout. ..");
  expect(reviewQueueErrorText(error)).toBe(
    "Couldn't read the review queue: timeout. Refresh the queue to try again.",
  );
  expect(reviewQueueErrorText(" ")).toMatch(/: no reason was given\. /);
  expect(invitationStatusText({ status: "redeemed" })).toMatch(/^An account used this code/);
  expect(invitationStatusText({ status: "open", expires_at: "soon" })).toBe(
    "Not used yet. Expires an unknown time.",
  );
});
