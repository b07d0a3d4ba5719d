/*
 * Tests the timing of the repository cache with fake timers, from the first request through the
 * end of the wait and a late answer to the retry. The steps build on each other, so their order
 * matters.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { RepoIdentities } from "../../common/repository/repository.js";
import { testPacket } from "../board/testing/packets.js";
import { createRepoIdentityCache } from "./repoIdentityCache.js";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const packets = ["/a", "/b"].map((workspace, index) =>
  testPacket(`TASK-${index}`, "RETURNED", {
    task: `TASK-${index}`,
    agent: "codex",
    state: "RETURNED",
    verdict: "Done.",
    workspace,
    files_changed: "app.ts",
  }),
);

it("waits three seconds for a slow answer, and uses it when it arrives later", async () => {
  // Keeps the resolve functions, so the test decides when an answer arrives.
  const answers: ((answer: RepoIdentities) => void)[] = [];
  const resolver = vi.fn(() => new Promise<RepoIdentities>((resolve) => answers.push(resolve)));
  const cache = createRepoIdentityCache();
  const ensure = () => cache.ensure("/board", packets, resolver, []);
  ensure();
  ensure();
  expect(resolver).toHaveBeenCalledTimes(1);
  expect(cache.lookup("/board", packets).ready).toBe(false);
  vi.advanceTimersByTime(3000);
  const given = cache.lookup("/board", packets);
  expect([given.ready, [...given.ids]]).toEqual([
    true,
    [
      ["/a", null],
      ["/b", null],
    ],
  ]);
  // Both ids are still null, but the wait ended just now, and a retry is due only after more than
  // 60 seconds.
  ensure();
  expect(resolver).toHaveBeenCalledTimes(1);
  answers[0]?.({ ok: true, ids: { "/a": "one" } });
  // The async variant lets the answer's promise callbacks run too. After 61 seconds "/b" is due
  // again, while "/a" has its id and isn't requested anymore.
  await vi.advanceTimersByTimeAsync(61_000);
  expect(cache.lookup("/board", packets).ids.get("/a")).toBe("one");
  ensure();
  expect(resolver).toHaveBeenLastCalledWith(expect.objectContaining({ workspaces: ["/b"] }));
  // While an answer is requested again, the last one still counts.
  expect(cache.lookup("/board", packets).ready).toBe(true);
  expect(cache.lookup("/other", packets).ready).toBe(false);
});
