import { expect, test } from "vitest";
import { createKeyedQueue } from "./keyedQueue.js";

test("tasks of one key run in order, past a failure, and free the key", async () => {
  const queue = createKeyedQueue();
  const seen: string[] = [];
  const step =
    (name: string, wait: number, fails = false) =>
    async () => {
      seen.push(`${name} begins`);
      await new Promise((resolve) => setTimeout(resolve, wait));
      seen.push(`${name} ends`);
      if (fails) throw new Error(name);
      return name;
    };

  const first = queue.run("log", step("first", 10, true));
  const second = queue.run("log", step("second", 0));
  expect(queue.isBusy("log")).toBe(true);
  expect(queue.isBusy("other")).toBe(false);

  await expect(first).rejects.toThrow("first");
  expect(await second).toBe("second");
  expect(seen).toEqual(["first begins", "first ends", "second begins", "second ends"]);
  await Promise.resolve();
  expect(queue.isBusy("log")).toBe(false);
});
