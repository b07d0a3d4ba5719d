import { expect, test } from "vitest";
import { type FocusRequestFacts, focusRequestStep } from "./focusRequests.js";
import { taskIdsInText } from "./taskIds.js";

const asked: FocusRequestFacts = {
  kind: "task",
  consumed: false,
  cardFound: false,
  boardSettled: true,
  rescanned: true,
  onBoard: true,
};

test.each<[Partial<FocusRequestFacts>, string]>([
  [{ consumed: true, cardFound: true }, "none"],
  [{ cardFound: true, boardSettled: false }, "select"],
  [{ boardSettled: false }, "wait"],
  [{ rescanned: false }, "rescan"],
  [{}, "fallback_board"],
  [{ onBoard: false }, "absent"],
  [{ kind: "job" }, "none"],
])("a request with %o: %s", (facts, step) => {
  expect(focusRequestStep({ ...asked, ...facts })).toBe(step);
});

test("the tasks that a text names", () => {
  expect(taskIdsInText("task-7 after TASK-0012, not TASK-7")).toEqual(["TASK-7", "TASK-0012"]);
  expect(taskIdsInText(null)).toEqual([]);
});
