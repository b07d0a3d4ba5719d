/*
 * Checks what goes into a comparison of a task's return with its decisions: the agents' reports,
 * the terms read from a packet's Markdown, a project's recorded decisions, and the choice of a
 * referee. The tests share no state. Most of them feed small made-up packets or projects through
 * the real functions and compare the exact text that comes out.
 */
import { expect, it } from "vitest";
import {
  acceptanceCriteriaForWrite,
  dontDoForWrite,
} from "../../../common/board/packet/newTask.js";
import { testPacket } from "../../board/testing/packets.js";
import { emptyContinuityCanon } from "../../project/canonChanges.js";
import { refereeRunBlock, refereeVendorForReturn } from "../referee/refereeRequest.js";
import { tasksWithReturn } from "../tasksWithReturn.js";
import { decisionLoadMessage, loadProjectDecisions } from "./decisionLines.js";
import { extractPacketDecisions, termsOfPacket } from "./packetDecisions.js";

it("offers the agents' reports, newest first, and nothing that Ostrand wrote", () => {
  const returned = (at: string, verdict: string) => ({
    state: "REVIEW_READY",
    agent: "codex",
    verdict,
    at,
  });
  // The first packet was never returned, so it yields nothing. The second has a later verification
  // event, whose verdict must not replace the agent's "Sorted". The older return stands first
  // here, so the expected order shows that the list is sorted.
  const packets = [
    testPacket("TASK-1", "READY", { action: "create_packet", verdict: "Packet created." }),
    testPacket("TASK-2", "RETURNED", returned("2026-03-01T10:00:00Z", "Sorted"), {
      action: "verify",
      verdict: "verification passed",
      at: "2026-03-01T11:00:00Z",
    }),
    testPacket("TASK-3", "RETURNED", returned("2026-03-02T10:00:00Z", "Moved")),
  ];
  expect(tasksWithReturn(packets, []).map(({ returned: { text } }) => text)).toEqual([
    "verdict: Moved",
    "verdict: Sorted",
  ]);
});

it("reads what a packet requires and rules out, without the template's lines", () => {
  // Each line tests one rule. The bullets before the scope and under the notes are ignored, and so
  // is prose without a bullet. The criterion "Define the work clearly before execution." is
  // template text. Both "- [ ]" and "1. [x]" are accepted as list markers.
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
  // Here the "Don't do" label is removed, while `extractPacketDecisions` keeps it in the line.
  expect(termsOfPacket(packet)).toEqual({
    acceptance: ["The list is sorted"],
    dontDo: ["add a dependency"],
    others: [],
  });
});

it("keeps what a new packet's lists don't take", () => {
  // Numbers start at 0, so 21 items end with number 20, the one that no longer fits.
  const items = (count: number, text: string) =>
    Array.from({ length: count }, (_, at) => `- ${text} ${at}`).join("\n");
  // Too long for a criterion, so it must turn up among the others without taking one of the 20
  // places.
  const long = "x".repeat(301);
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
  // Leftovers keep the packet's order, and a "Don't do" line gets its label back, because outside
  // its list nothing else would show that it is a prohibition.
  expect(others).toEqual(["Only src/prices", "Don't do: touch file 20", long, "Passes test 20"]);
});

it("loads a project's decisions once, and says what it left out", () => {
  const decision = (id: number) => ({
    id: `d${id}`,
    decisionText: `Decision ${id}`,
    alternatives: [],
    decidedAt: "2026-03-01T10:00:00Z",
    origin: "choose" as const,
  });
  const decisions = Array.from({ length: 60 }, (_, id) => decision(id));
  const project = { canon: { ...emptyContinuityCanon("p"), decisions } };
  // The lower-case line already in the field stands for "Decision 3", so 59 of the 60 are new and
  // one load takes 50 of them.
  const first = loadProjectDecisions("decision 3\n", project);
  expect(decisionLoadMessage("Shop", first)).toBe(
    'Loaded 50 recorded decisions from "Shop". 1 already listed. 9 not loaded — one load adds at most 50.',
  );
  // The first result is the input here, so only the 9 that were left out are added. A third load
  // then changes nothing.
  const second = loadProjectDecisions(first.text, project);
  const third = loadProjectDecisions(second.text, project);
  expect(second.added).toBe(9);
  expect(third.text).toBe(second.text);
  expect(decisionLoadMessage("Shop", third)).toBe(
    'All 60 recorded decisions from "Shop" are already listed.',
  );
});

// The last column is the expected objection, or null if the pick is fine. An objection is due when
// nothing is picked, when the agent itself runs on both companies, and when the pick would leave
// the referee to the agent's own company.
it.each([
  ["claude", "", /Pick the company/],
  ["claude", "google", null],
  [
    "openai gpt and gemini",
    "google",
    /This agent runs on OpenAI \(GPT\) and Google \(Gemini\), and every/,
  ],
  ["gemini", "openai", /With OpenAI \(GPT\) picked, the referee would come from Google \(Gemini\)/],
])("asks a referee for %s with %j picked only when it is independent", (agent, vendor, why) => {
  const { avoidVendors } = refereeVendorForReturn(agent, []);
  const block = refereeRunBlock({
    hasReturn: true,
    hasDecisions: true,
    primaryVendor: vendor,
    avoidVendors,
  });
  // A null block means that nothing stands in the way of the referee run.
  if (why) expect(block).toMatch(why);
  else expect(block).toBeNull();
});
