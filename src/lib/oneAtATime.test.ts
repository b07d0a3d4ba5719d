/*
 * Checks a wrapper that lets overlapping calls share a later run, and a comparison that hands back
 * held objects for equal data. The runs are numbered, so an answer tells which run served the
 * caller.
 */
import { expect, it } from "vitest";
import { keepUnchanged } from "./keepUnchanged.js";
import { oneAtATime } from "./oneAtATime.js";

it("runs once more for all calls made meanwhile, and never twice at once", async () => {
  let begun = 0;
  let running = 0;
  const run = oneAtATime(async () => {
    begun += 1;
    running += 1;
    expect(running).toBe(1);
    const mine = begun;
    await Promise.resolve();
    running -= 1;
    return mine;
  });
  const first = run();
  const waiting = [run(), run()];
  expect(await first).toBe(1);
  // The second run had already begun, so this caller needs a third one.
  waiting.push(run());
  // Both calls made during run 1 share run 2; the one made during run 2 gets run 3.
  expect(await Promise.all(waiting)).toEqual([2, 2, 3]);
});

it("reuses equal parts, even after a new entry", () => {
  const held = { list: [{ id: "a", more: [1] }, { id: "b" }], same: { x: null } };
  expect(keepUnchanged(held, structuredClone(held))).toBe(held);
  const next = keepUnchanged(held, {
    list: [{ id: "c" }, ...held.list.map((item) => structuredClone(item))],
    same: { x: null },
  } as typeof held);
  // The new entry moves `a` from index 0 to 1, so only matching by id finds its held object.
  expect(next.list[1]).toBe(held.list[0]);
  expect(next.same).toBe(held.same);
  expect(keepUnchanged<object>({ a: undefined }, { b: undefined })).toEqual({ b: undefined });
});
