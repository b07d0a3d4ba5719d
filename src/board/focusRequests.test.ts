/*
 * Checks which fact focusRequestStep lets decide first, by changing at most two facts of a
 * settled, rescanned task request whose card wasn't found.
 */
import { expect, test } from "vitest";
import { type FocusRequestFacts, focusRequestStep } from "./focusRequests.js";

const asked: FocusRequestFacts = {
  kind: "task",
  consumed: false,
  cardFound: false,
  boardSettled: true,
  rescanned: true,
  onBoard: true,
};

// The empty change leaves the base request as it is, so onBoard decides and gives fallback_board.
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
