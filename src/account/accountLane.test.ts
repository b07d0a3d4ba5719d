/*
 * Checks which answers a lane accepts, whom it tells about account changes, and which name stands
 * for the operator. Requests and account changes draw their numbers from one counter, so the order
 * of the calls in the first test decides each result. Fake timers let the second test reach the
 * 30-second limit at once.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createAccountLane } from "./accountLane.js";
import { operatorIdentity, webOperatorIdentity } from "./operatorIdentity.js";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("drops answers for another account, and answers older than the newest one", () => {
  const lane = createAccountLane();
  // These get the numbers 1 and 2. Landing 2 first makes it the newest, so 1 is overtaken and
  // receives the newer answer.
  const [older, newer] = [lane.begin(), lane.begin()];
  expect(lane.land(newer, "new")).toBeNull();
  expect(lane.land(older, "old")).toEqual({ confirmed: null, newerRead: { answer: "new" } });
  expect(lane.lane().land(older, "of another panel")).toBeNull();

  // Number 3. The change then takes 4, the request made meanwhile 5 and the end of the change 6,
  // so only request 7 is valid.
  const before = lane.begin();
  const finish = lane.beginAccountChange();
  expect(lane.land(lane.begin(), "meanwhile")).toEqual({ confirmed: null });
  finish();
  expect(lane.land(before, "before")).toEqual({ confirmed: null });
  expect(lane.land(lane.begin(), "after")).toBeNull();
});

it("notifies every panel of an account change, and when one takes too long", () => {
  const lane = createAccountLane();
  const other = lane.lane();
  const heard = vi.fn();
  const overdue = vi.fn();
  other.onAccountChange(heard);
  other.onAccountChangeOverdue(overdue);
  const finish = lane.beginAccountChange();
  vi.advanceTimersByTime(29_999);
  expect(other.accountChangeOverdue()).toBe(false);
  vi.advanceTimersByTime(1);
  expect(other.accountChangeOverdue()).toBe(true);
  finish();
  // The second call must do nothing, or the counts of running and overdue changes would fall below
  // zero.
  finish();
  expect(other.accountChangeOverdue()).toBe(false);
  expect(overdue).toHaveBeenCalledTimes(2);
  // `own` is false because `lane` made the change, not `other`. The count of changes is adjusted
  // before listeners run, so only the end is quiet.
  expect(heard.mock.calls).toEqual([[{ own: false, quiet: false }], [{ own: false, quiet: true }]]);
});

it("shows the operator's name, or the best that is known instead", () => {
  expect(operatorIdentity({ signedIn: true, email: "ada@x.test" })).toMatchObject({
    name: "ada",
    initials: "AD",
  });
  expect(operatorIdentity({ signedIn: true, email: null }).name).toBe("Signed in");
  expect(operatorIdentity(null).name).toBe("Local mode");
  expect(webOperatorIdentity(null, false)).toMatchObject({ name: "Preview", initials: "PR" });
});
