/*
 * Checks an agent's name on the page against its name in a notice. The board's label appears only
 * on the page, and only for ids that aren't built in.
 */
import { expect, it } from "vitest";
import { agentShortName } from "../drift/driftNotifications.js";
import { agentDisplayName } from "./agentNames.js";

it.each([
  ["claude", "Claude", "Claude"],
  ["codex", "Codex", "Codex"],
  ["cursor", "Cursor", "cursor"],
  ["kimi", "The board’s name", "Kimi"],
  ["reviewer", "The board’s name", "reviewer"],
])("%s is %j on the page and %j in a notice", (id, onPage, inNotice) => {
  expect(agentDisplayName(id, "The board’s name")).toBe(onPage);
  expect(agentShortName(id)).toBe(inNotice);
});
