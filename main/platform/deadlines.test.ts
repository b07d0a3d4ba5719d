import { expect, it } from "vitest";
import { byDeadline } from "./deadlines.js";

it("never waits past a deadline, and ignores what comes after it", async () => {
  const late = await byDeadline(
    () => new Promise<string>((_, reject) => setTimeout(() => reject(new Error("late")), 60)),
    performance.now() + 20,
    () => "in time",
  );
  expect(late).toBe("in time");
  await new Promise((resolve) => setTimeout(resolve, 80));
});
