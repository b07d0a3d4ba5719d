/*
 * Checks how requirements from task packets become decisions of a project, and how the canon's
 * functions edit, order and delete decisions. Most tests build a project record in memory and pass
 * it with packet texts to `withSeededDecisions`, feeding each result into the next call. One test
 * goes the whole way: it writes packets to a board, parses them, puts them in the board client and
 * lets the hook change the stored project. Where nothing should change, `toBe` demands the very
 * same object and not an equal copy.
 */
import { readFile } from "node:fs/promises";
import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { createTaskPacket } from "../../../main/board/packets/createTask.js";
import { makeBoard } from "../../../main/record/testing/boards.js";
import { parsePacket } from "../../board/packetParser.js";
import { boardClient } from "../../board/useBoard.js";
import { freshOps } from "../../dispatch/testing/startBridge.js";
import {
  appendCanonDecisionRecord,
  deleteCanonDecision,
  editCanonDecisionText,
  emptyContinuityCanon,
  reorderCanonDecisions,
} from "../../project/canonChanges.js";
import { newProjectRecord } from "../../project/newProject.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { withSeededDecisions } from "./seededDecisions.js";
import { useSeededDecisions } from "./useSeededDecisions.js";

const packet = (items: readonly string[]) =>
  `# TASK-1\n\n## Acceptance criteria\n\n${items.map((item) => `- ${item}`).join("\n")}\n`;
const items = (count: number, name = "item") =>
  Array.from({ length: count }, (_, at) => `${name} ${at + 1}`);

/**
 * Appends through the canon's own function, so the decisions get ids and limits as in use. The
 * record isn't put in the store.
 */
function projectWith(decisions: readonly string[]): ProjectRecord {
  const project = newProjectRecord({ ask: "Sort", workflow: "build" }, "x");
  const canon = decisions.reduce(
    (grown, decisionText) =>
      appendCanonDecisionRecord(grown, { decisionText, alternatives: [], origin: "authored" })
        .canon,
    emptyContinuityCanon(project.id),
  );
  return { ...project, canon };
}
const textsOf = ({ canon }: ProjectRecord) =>
  canon?.decisions.map(({ decisionText }) => decisionText) ?? [];

test("uses only free places for the tasks' decisions, and keeps the operator's", () => {
  const full = projectWith(items(50, "own"));
  // With 50 decisions no place is free, so the limit is zero and the project comes back untouched.
  expect(withSeededDecisions(full, [packet(items(3))])).toBe(full);
  const almost = withSeededDecisions(projectWith(items(48, "own")), [packet(items(3))]);
  // 48 decisions leave two places, so the third requirement is left out and none of the operator's
  // decisions is pushed out.
  expect(textsOf(almost)).toEqual([...items(48, "own"), "item 1", "item 2"]);
  expect(withSeededDecisions(almost, [packet(items(3))])).toBe(almost);
});

test("adds 25 decisions at a time, and never again what was removed", () => {
  const first = withSeededDecisions(projectWith([]), [packet(items(30))]);
  expect(textsOf(first)).toEqual(items(25));
  // Deletes "item 1" from the canon but leaves its key in `seededDecisions`, which is what stops
  // it from coming back.
  const removed = {
    ...first,
    canon: first.canon && deleteCanonDecision(first.canon, first.canon.decisions[0]?.id ?? ""),
  };
  const second = withSeededDecisions(removed, [packet(items(30))]);
  // The second call skips the 25 known keys and adds items 26 to 30, which makes 29 decisions
  // without the removed one.
  expect(textsOf(second)).toEqual(items(30).slice(1));
  expect(withSeededDecisions(second, [packet(items(30))])).toBe(second);
});

test("adds only a task's requirements, each text once", () => {
  // The second text repeats a requirement in capitals. The runs of 500 and 600 letters are equal
  // once shortened to 399 and an ellipsis, so they count as one decision.
  const texts = [
    packet(["Keep it sorted", "Don't do: add a cache", "Attach evidence links before review."]),
    `**Scope**\n- KEEP IT SORTED\n- ${"x".repeat(500)}\n## Notes\n- not this`,
    `**Scope**\n- ${"x".repeat(600)}`,
  ];
  const project = withSeededDecisions(projectWith(["Known"]), texts);
  expect(textsOf(project)).toEqual(["Known", "Keep it sorted", `${"x".repeat(399)}…`]);
});

test("what an agent demands in a task that it proposed isn't the operator's decision", async () => {
  const folderPath = await makeBoard();
  const people = { owner: "operator", reviewer: "operator", governor: "operator" };
  const packets = [];
  // The order of the tasks matters: a text first met in an agent's task is marked as known there,
  // and the later task can't add it.
  for (const [by, ...acceptance] of [
    [{}, "By the operator"],
    [{ author: "codex" }, "By the operator", "By Codex"],
    // The next task repeats what the last one required.
    [{}, "By Codex", "By the operator later"],
  ] as const) {
    // The fields in `by` are spread last, so that an author given there takes effect.
    const asked = { title: "Sort", objective: "Sort it.", acceptance, ...people, ...by };
    const { filePath, filename } = await createTaskPacket({ folderPath, ...asked });
    packets.push(parsePacket(await readFile(filePath, "utf8"), filename, filePath) ?? []);
  }
  const project = projectsStore.getState().create({ ask: "Sort", workflow: "build" });
  // Has to be set before the hook renders, because its effect does nothing without a folder and an
  // operations snapshot.
  boardClient.setState({ folderPath, opsSnapshot: freshOps(), packets: packets.flat() });
  renderHook(() => useSeededDecisions(project));
  // The hook changes the store, so the record from `create` wouldn't show the new decisions.
  const seeded = projectsStore.getState().get(project.id);
  expect(seeded && textsOf(seeded)).toEqual(["By the operator", "By the operator later"]);
});

test("changes and reorders decisions, and ignores changes without effect", () => {
  const canon = projectWith(["a", "b", "c"]).canon ?? emptyContinuityCanon("p");
  const ids = canon.decisions.map(({ id }) => id);
  const [a = "", b = "", c = ""] = ids;
  const orderOf = (order: readonly string[]) =>
    reorderCanonDecisions(canon, order).decisions.map(({ decisionText }) => decisionText);
  // The unknown id and the second "c" are ignored, and "b", which the order leaves out, goes to
  // the end.
  expect(orderOf([c, "gone", c, a])).toEqual(["c", "a", "b"]);
  // Leaving out "c" puts it last, where it already was, so this is no change.
  expect(reorderCanonDecisions(canon, [a, b])).toBe(canon);
  expect(editCanonDecisionText(canon, b, "b")).toBe(canon);
  expect(editCanonDecisionText(canon, "gone", "x")).toBe(canon);
  // 401 letters are one too many: 399 remain, and the ellipsis makes 400.
  expect(editCanonDecisionText(canon, b, "y".repeat(401)).decisions[1]?.decisionText).toBe(
    `${"y".repeat(399)}…`,
  );
  expect(deleteCanonDecision(canon, "gone")).toBe(canon);
});
