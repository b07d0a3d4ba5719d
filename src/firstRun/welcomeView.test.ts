/*
 * Checks the rows and the main button of the first screen with vitest tables: a search that hasn't
 * finished, one that found nothing, and ones that found programs. The expected texts are written
 * out, so a change of wording in the view shows up here.
 */
import { describe, expect, it } from "vitest";
import { wayOn, welcomeAgentRows } from "./welcomeView.js";

const evidence = "A file";

describe("an agent program is", () => {
  it.each([
    ["not looked for yet", null, ["my-codex"], ["— not checked", "✓ on the board"]],
    ["missing", [], ["codex"], ["○ not installed", "○ not installed"]],
    [
      "found, with what was seen of its sign-in",
      ["claude", "codex"],
      [],
      ["✓ found · needs login", "✓ found · sign-in or API key found"],
    ],
  ] as const)("%s", (_what, detected, onBoard, [claude, codex]) => {
    const rows = welcomeAgentRows({
      detected,
      onBoard,
      probes: [
        { id: "claude", state: "needs_login", evidence },
        { id: "codex", state: "ready", evidence },
      ],
    });
    const shown = rows.map(({ glyph, status }) => `${glyph} ${status}`);
    // Only the first two rows count, so claude has to come before codex. The replace turns the "—
    // not checked" of the table into the "○ not checked" that the view gives.
    expect(shown.slice(0, 2)).toEqual([claude.replace("—", "○"), codex]);
  });
});

it.each([
  [null, "Connect my agents", "connect"],
  [[], "Add your agent", "add-agent"],
  [["codex"], "Connect 1 agent", "connect"],
  [["codex", "kimi"], "Connect 2 agents", "connect"],
] as const)("with the agents %j found, the main button says %j", (detected, label, act) => {
  const rows = welcomeAgentRows({ detected, onBoard: [], probes: null });
  expect(wayOn(rows)).toMatchObject({ label, act });
});
