/*
 * Exercises the derivation and the dialog on boards kept in files: a return is appended to the
 * packet, verified, and read back as a snapshot. Each test starts from `verifiedWork`, adds a
 * later return or commit through the helpers it hands out, and compares a fresh snapshot with the
 * earlier one or with the expected verdict.
 */
import { appendFileSync } from "node:fs";
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { makeReturnedWork, TASK } from "../../../main/board/acceptance/testing/returnedWork.js";
import { verifyReturnedPacket } from "../../../main/board/acceptance/verifyReturned.js";
import { readOpsSnapshot } from "../../../main/board/readModel/readOpsSnapshot.js";
import { resolveLaneVerifyState } from "../verifyState.js";
import { WitnessInstrument } from "./WitnessInstrument.js";
import { deriveWitness } from "./witness.js";

/**
 * The agent has to match the name in the block that `comeBack` writes, or the lane would have no
 * return.
 */
const lane = { taskId: TASK, agentId: "claude" };
/**
 * `Number.MAX_SAFE_INTEGER` selects the head, since the derivation clamps the position to the
 * range.
 */
const at = (ops: OpsSnapshot, selectedPosition: number) =>
  deriveWitness({ ...lane, ops, selectedPosition });

/**
 * Creates a board on which Claude has returned work that passed its checks. `comeBack` makes it
 * return again.
 */
async function verifiedWork() {
  const work = await makeReturnedWork();
  const { boardFolderPath, filePath } = work.request;
  const read = () => readOpsSnapshot(boardFolderPath);
  const comeBack = (verdict: string) => {
    // The newline before the fence in the append below puts it on a line of its own, even if the
    // file doesn't end with one.
    const block = `TAVRIN_SIGNAL:\ntask=${TASK}\nagent=claude\nstate=RETURNED\nverdict=${verdict}\n`;
    appendFileSync(filePath, `\n\`\`\`text\n${block}\`\`\`\n`);
    return read();
  };
  // The order matters: the checks need a return to name, and the snapshot is read after them so
  // that it holds their result.
  await comeBack("Mended.");
  await verifyReturnedPacket(work.request);
  return { ops: await read(), read, comeBack, copy: work.copy };
}

test("confirms a return only at the end of the record, and no longer after a later return", async () => {
  const { ops, comeBack } = await verifiedWork();
  const { range } = deriveWitness({ ...lane, ops });
  if (!range) throw new Error("There is no range.");
  const atHead = at(ops, range.max);
  expect(atHead).toMatchObject({
    boundCount: 3,
    derivedVerified: true,
    verdict: { stamp: "CHECKS PASSED" },
  });
  // One step before the head is enough to withhold the verdict.
  expect(at(ops, range.max - 1)).toMatchObject({
    derivedVerified: false,
    verdict: { stamp: "WITHHELD" },
  });
  // At the dispatch no return is in view, yet the premise already says where the next one is.
  expect(at(ops, range.min).premises).toMatchObject({
    record: { state: "waiting", position: atHead.record?.position },
    fact: { state: "waiting" },
  });

  // The new return binds, but the old verification doesn't cover it. At the head this reads as not
  // current, not as withheld.
  const later = await comeBack("Mended again.");
  expect(at(later, Number.MAX_SAFE_INTEGER)).toMatchObject({
    derivedVerified: false,
    premises: {
      record: { state: "bound" },
      fact: { state: "broken" },
      current: { state: "broken" },
    },
    verdict: { stamp: "NOT CURRENT" },
  });
});

test("says that commits after the checks aren't covered, as the task's row does", async () => {
  const { read, copy } = await verifiedWork();
  // A commit without a new return leaves the first two premises bound and breaks currentness
  // alone.
  copy.commit({ "done.txt": "done better\n" });
  const ops = await read();
  expect(resolveLaneVerifyState(ops, TASK, "claude").kind).toBe("stale");
  const atHead = at(ops, Number.MAX_SAFE_INTEGER);
  expect(atHead).toMatchObject({
    derivedVerified: false,
    premises: {
      record: { state: "bound" },
      fact: { state: "bound" },
      current: { state: "broken" },
    },
    verdict: { stamp: "NOT CURRENT" },
  });
  const { verdict, premises } = atHead;
  expect(`${verdict.detail} ${premises.current.title}`).not.toMatch(/lane return/);
  expect(at(ops, (atHead.head?.position ?? 0) - 1).verdict.stamp).toBe("WITHHELD");
});

test("withdraws the verdict when a return arrives while it is on screen", async () => {
  const { ops, comeBack } = await verifiedWork();
  const witness = (ops: OpsSnapshot) => (
    <WitnessInstrument
      {...lane}
      ops={ops}
      missionLabel="Mend"
      agentLabel="Claude"
      claimedVerdict={null}
      onClose={() => {}}
    />
  );
  const { rerender } = render(witness(ops));
  screen.getByText("WITHHELD");
  // Each click moves to a later stop, so the loop ends at the head, where the button is no longer
  // called "Advance to".
  for (;;) {
    const step = screen.queryByRole("button", { name: /^Advance to/ });
    if (!step) break;
    fireEvent.click(step);
  }
  screen.getByText("CHECKS PASSED");

  // `rerender` keeps the chosen position, so the pass has to disappear although the operator moved
  // nothing.
  rerender(witness(await comeBack("Mended again.")));
  expect(screen.queryByText("CHECKS PASSED")).toBeNull();
});
