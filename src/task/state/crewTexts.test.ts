/*
 * Checks the texts that describe an agent's progress: the block it is asked to return, the label
 * of a returned lane, and the messages in a task's thread. Most cases build a lane with `lane()`,
 * change one or two fields and compare the exact text. The last test goes through the real
 * `projectsStore`, because reporting a step only once depends on what the thread already contains.
 */
import { expect, test } from "vitest";
import { STARTED_WITHOUT_CHECKS } from "../../../common/verify/verifyPass.js";
import type { VerifyState } from "../../lanes/verifyState.js";
import type { CrewLaneStatus } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { missingReturnInstructions, returnContractText } from "../crew/returnContract.js";
import { crewThreadMessage, tellCrew } from "./crewMessage.js";
import { returnedLaneLabel } from "./crewTexts.js";

/**
 * An opened Codex lane unless `changes` says otherwise. The fixed `lastEventAt` matters, since it
 * becomes part of the message id that a later test compares.
 */
const lane = (changes: Partial<CrewLaneStatus> = {}): CrewLaneStatus => ({
  id: "codex",
  status: "opened",
  bridgeCapability: "cli-return",
  taskId: "TASK-0007",
  lastEventAt: "2025-03-04T10:20:30.000Z",
  ...changes,
});

test("asks an agent for the block that the board can read", () => {
  const lines = returnContractText({ id: "codex", status: "selected" }).split("\n");
  expect(lines[0]).toBe(
    "Read the Ostrand handoff file first, then return this exact fenced block in your report or packet:",
  );
  // A lane without a `taskId` gets the placeholder TASK-XXXX, while the agent's name is already
  // filled in.
  expect(lines.slice(2, 6)).toEqual(["```text", "TAVRIN_SIGNAL:", "task=TASK-XXXX", "agent=Codex"]);
  // With both paths set, the report line has to carry `reportPath` and not `sourcePath`.
  expect(
    returnContractText(lane({ reportPath: "/shop/a.md", sourcePath: "/docs/queue/TASK-1.md" })),
  ).toContain("report=/shop/a.md");

  const crew = [lane(), lane({ id: "claude" }), lane({ id: "cursor", status: "returned" })];
  const text = missingReturnInstructions(crew);
  // Three lanes go in and one has returned, so two blocks remain with a single separator between
  // them.
  expect(text.split("\n---\n")).toHaveLength(2);
  expect(text.split("\n").filter((line) => line === "")).toHaveLength(2);
  expect(missingReturnInstructions([lane({ status: "returned" })])).toBe("");
});

test("says what the checks of a return said", () => {
  const failed = { kind: "failed", failCount: 1, checkCount: 2 } as VerifyState;
  const none: VerifyState = { kind: "no_exam", details: [], reason: STARTED_WITHOUT_CHECKS };
  // The order matters: no checks known, failed, started without checks, passed. The third gives
  // the plain "Result received", because no checks are left to wait for.
  const labels = [undefined, failed, none, { kind: "passed" } as VerifyState].map(
    (checks) => returnedLaneLabel("codex", checks, undefined).label,
  );
  expect(labels).toEqual([
    "Result received — not checked yet",
    "Result received — checks failed",
    "Result received",
    "Result received — checks passed",
  ]);
  const accepted = { taskId: "TASK-7", chainPosition: 1, fate: { kind: "merged" } } as const;
  const labelAfter = (agent: string, choosesNothing?: true) =>
    returnedLaneLabel("codex", undefined, { ...accepted, agent, choosesNothing }).label;
  // Claude's work was accepted, so Codex's lane is settled without being checked. With
  // `choosesNothing` the acceptance settles nothing, and the lane still reads as not checked.
  expect([labelAfter("claude"), labelAfter("claude", true)]).toEqual([
    "Result received",
    "Result received — not checked yet",
  ]);
});

test("reports each step of an agent once in the thread", () => {
  const message = crewThreadMessage("p-1", lane());
  // Project, agent, status, task and time form the id, in lower case and with dashes in place of
  // the colons and the dot of the time.
  expect(message.id).toBe("m-crew-p-1-codex-opened-task-0007-2025-03-04t10-20-30-000z");
  expect(message.body.split("\n")[1]).toBe("Lane: CLI return lane");
  expect(message.at).toBe("2025-03-04T10:20:30.000Z");
  // A time that can't be parsed is left out of the label instead of being shown as it is.
  expect(crewThreadMessage("p-1", lane({ lastEventAt: "soon" })).label).toBe(
    "Codex · Opened / needs return",
  );

  const { create, get } = projectsStore.getState();
  const { id } = create({ ask: "Sort", workflow: "build", agents: ["codex"] });
  // The second look brings the same three lanes again and must add nothing.
  for (let look = 0; look < 2; look += 1) {
    tellCrew(id, [lane(), lane({ status: "returned" }), lane({ status: "ready-to-brief" })]);
  }
  // An array in `toMatchObject` must also match in length, so a repeated message or one for the
  // "ready-to-brief" lane would fail here.
  expect(get(id)?.chat.slice(1)).toMatchObject([
    { label: expect.stringMatching(/^Codex · Opened/) },
    { label: expect.stringMatching(/^Codex · Result received — not checked yet · /) },
  ]);
});
