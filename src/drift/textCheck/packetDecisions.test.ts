/*
 * Checks which list items of a packet are read as its terms, and which list of a new packet each
 * one goes to.
 */
import { expect, it } from "vitest";
import {
  acceptanceCriteriaForWrite,
  dontDoForWrite,
} from "../../../common/board/packet/newTask.js";
import { extractPacketDecisions, termsOfPacket } from "./packetDecisions.js";

it("reads what a packet requires and rules out, without the template's lines", () => {
  // Lines drop out for different reasons: two items stand under headings that name neither
  // acceptance nor scope, "Prose." has no list mark, and the "Define" item is a template line. The
  // bold `**Scope:**` counts as a heading.
  const packet = `# TASK-1 - Sort
- not this
**Scope:** the build
- Don't do: add a dependency
Prose.
## Acceptance Criteria
- [ ] Define the work clearly before execution.
1. [x] The list is sorted
## Notes
- nor this`;
  expect(extractPacketDecisions(packet)).toEqual([
    "Don't do: add a dependency",
    "The list is sorted",
  ]);
  expect(termsOfPacket(packet)).toEqual({
    acceptance: ["The list is sorted"],
    dontDo: ["add a dependency"],
    others: [],
  });
});

it("keeps what a new packet's lists don't take", () => {
  const items = (count: number, text: string) =>
    Array.from({ length: count }, (_, at) => `- ${text} ${at}`).join("\n");
  const long = "x".repeat(301);
  // Counting from 0 to 20 gives 21 items, one more than each list takes, so the last one goes to
  // `others`. The item of 301 characters is too long and uses up no place.
  const packet = `# TASK-1 - Sort
## Scope
- Only src/prices
${items(21, "Don't do: touch file")}
## Acceptance
- ${long}
${items(21, "Passes test")}`;
  const { acceptance, dontDo, others } = termsOfPacket(packet);
  expect(dontDoForWrite(dontDo)).toHaveLength(20);
  expect(acceptanceCriteriaForWrite(acceptance)).toHaveLength(20);
  expect(others).toEqual(["Only src/prices", "Don't do: touch file 20", long, "Passes test 20"]);
});
