/*
 * Checks which of two files stands for a task when both have its number, and that the warning
 * names that file. The packets come from the real parser.
 */
import { expect, test } from "vitest";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { doubledText, withoutDoubles } from "./doubledTasks.js";
import { parsePacket } from "./packetParser.js";

const COPY = "TASK-0001-sort (conflicted copy 2026-03-02).md";

const packet = (filename: string) => {
  // The first nine characters are the task's id, such as `TASK-0001`, so both files of that task
  // get the same heading.
  const read = parsePacket(`# ${filename.slice(0, 9)} - Sort\n`, filename, `/b/queue/${filename}`);
  if (!read) throw new Error("The packet wasn't read.");
  return read;
};
/**
 * The copy comes first, so the shorter name wins by its length and not by its place.
 */
const packets = [packet(COPY), packet("TASK-0001-sort.md"), packet("TASK-0002-mend.md")];

test.each<[string, given: string[], shown: string]>([
  ["hasn't been given to an agent", [], "TASK-0001-sort.md"],
  ["was given from the other file", [COPY], COPY],
])("a task that %s is listed once, though two files have its number", (_, given, shown) => {
  const laneAssignments = given.map((name) => ({ packetPath: `/b/queue/${name}` }));
  const found = withoutDoubles(packets, { laneAssignments } as unknown as OpsSnapshot);
  expect(found.packets.map(({ filename }) => filename)).toEqual([shown, "TASK-0002-mend.md"]);
  const [doubled] = found.doubled;
  expect(doubled && doubledText(doubled)).toContain(`TASK-0001, which is shown from ${shown}.`);
});
