/*
 * Tests the merge dialog and the git command offered beside it. The first test takes PromoteLane
 * from the button through a refusal to an override, over a stubbed bridge. The second calls
 * mergeCommand directly, without a page.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { laneControlId } from "../../common/board/lanes.js";
import type { PromotionResult } from "../../common/board/mergeRequest.js";
import { RefusalError } from "../../common/lib/refusals.js";
import { laneAct } from "./acts/laneActs.js";
import { mergeCommand } from "./acts/mergeLane.js";
import { PromoteLane } from "./PromoteLane.js";

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Throws if no such button is there, so each press also checks that it is offered.
 */
const press = (name: string | RegExp) => fireEvent.click(screen.getByRole("button", { name }));

const lane = { boardFolderPath: "/board", taskId: "TASK-0042", agentId: "claude" };

// Here the gate refuses the first attempt, so that the form for a reason opens.
test("merges refused work if a reason is given, and shows what was recorded", async () => {
  const merged: PromotionResult = {
    merged: true,
    baseBranch: "main",
    laneBranch: "cv/claude/TASK-0042",
    laneHead: "a1",
    mergeCommit: "0123456789abcdef",
    overrideRecorded: true,
    gateGreen: false,
    chainRecorded: true,
    warning: "Saved, but your folder lacks new packages.",
    remedy: "npm install",
  };
  // The first call is refused and the following ones merge.
  const promoteLane = vi
    .fn(async () => merged)
    .mockRejectedValueOnce(
      new RefusalError(
        "WORK_NOT_VERIFIED",
        "Error invoking remote method 'board:promoteLane': Error: promotion requires verified work: no checks ran.",
      ),
    );
  vi.stubGlobal("tavrin", { promoteLane });
  const place = { repoPath: "/shop", branch: "cv/claude/TASK-0042" };
  render(<PromoteLane {...lane} {...place} isNext onPromoted={() => {}} />);
  // The operator has just accepted it with a reason, so that he needn't type it again.
  const { boardFolderPath, taskId } = lane;
  laneAct("accept", { boardFolderPath, taskId, lane: laneControlId(taskId, "claude") }).set({
    ...{ kind: "accepted", withOverride: true, verifyKind: "no_exam", reason: "Read it." },
  });
  press("Land this lane…");
  screen.getByRole("button", { name: "Merge now" }).focus();
  press("Merge now");
  // The prefixes that the remote call put before the message must not reach the operator.
  await screen.findByText("promotion requires verified work: no checks ran.");
  const reason = screen.getByRole<HTMLTextAreaElement>("textbox");
  // The reason of the accept is proposed with a space after it, so that he can type on.
  expect(reason.value).toBe("Read it. ");
  // On the button, each press of Enter would be refused again.
  expect(document.activeElement).toBe(reason);
  // The spaces around it are there to show that the reason is sent trimmed.
  fireEvent.change(reason, { target: { value: " Tried by hand. " } });
  press("Merge with recorded override");
  // The commit 0123456789abcdef is shortened to its first ten characters.
  await screen.findByText(
    "Landed cv/claude/TASK-0042 → main · merge 0123456789 · chain-recorded · with recorded override",
  );
  screen.getByRole("button", { name: "copy command" });
  expect(promoteLane).toHaveBeenLastCalledWith({
    ...lane,
    repoPath: "/shop",
    overrideReason: "Tried by hand.",
  });
});

test("offers no command for a path or branch that a shell would misread", () => {
  expect(mergeCommand("/my shop", "cv/claude/T")).toBe(
    'git -C "/my shop" merge --no-ff cv/claude/T',
  );
  // Letters beyond ASCII and these signs are harmless to a shell, so the command must still be
  // offered.
  expect(mergeCommand("/shop", "für/a#1_b+c@2=3.4")).not.toBeNull();
  // Even between double quotes a shell acts on each of these. The last one ends in a backslash,
  // which would escape the closing quote.
  for (const path of ['/a"b', "/a$(x)", "C:\\%TEMP%", "/a`b`", "/a!b", "/a\nb", "/a;b\\"]) {
    expect(mergeCommand(path, "cv/claude/T")).toBeNull();
  }
  // The branch stands unquoted in the command, so separators, braces and a leading # count too. A
  // leading -- would make git take it for an option.
  for (const branch of ["a;b", "a\nb", "$(b)", "--exec=b", "#b", "{a,b}", "a,b", "’b’"]) {
    expect(mergeCommand("/shop", branch)).toBeNull();
  }
});
