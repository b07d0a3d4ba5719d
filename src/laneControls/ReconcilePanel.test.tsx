/*
 * Checks that a comparison outlives the panel that started it, and that a contradiction found by
 * comparing words is shown as unconfirmed. The panel is closed and drawn again while the stubbed
 * bridge call is still pending, and the answer is given after that.
 */
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { ReconcileAnswer } from "../../common/hosted/reconcile.js";
import { ReconcilePanel } from "./ReconcilePanel.js";

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const press = (name: string | RegExp) => fireEvent.click(screen.getByRole("button", { name }));

const lane = { boardFolderPath: "/board", taskId: "TASK-0042", agentId: "claude" };

test("keeps the result of a comparison when its panel closes, and marks guesses as unconfirmed", async () => {
  const answer: ReconcileAnswer = {
    ok: true,
    response: {
      method: "lexical-fallback",
      note: "",
      claimMethod: "deterministic-sentence-split",
      claimsSent: 1,
      claimsNotSent: 3,
      passagesRemoved: 0,
      evidenceSha256: "",
      divergences: [{ claim: "All tests pass.", label: "contradicts", method: "lexical-fallback" }],
    },
  };
  // Replaced once the call starts, so the test decides when the answer arrives.
  let end = (_: ReconcileAnswer) => {};
  const reconcileLane = vi.fn(
    () =>
      new Promise<ReconcileAnswer>((resolve) => {
        end = resolve;
      }),
  );
  vi.stubGlobal("tavrin", { hasHostedService: true, reconcileLane });
  const panel = <ReconcilePanel {...lane} workspacePath="/copy" returnId="1" />;
  const { unmount } = render(panel);
  press("Reconcile");
  unmount();
  render(panel);
  // The new panel already shows the running check, and pressing its button must not lead to a
  // second call.
  press("Reconciling…");
  await waitFor(() => expect(reconcileLane).toHaveBeenCalledOnce());
  end(answer);
  await screen.findByText("Unconfirmed by its own evidence");
  screen.getByText(/\(1 claim checked\)/);
  // One claim was sent and three were not, which gives "(1 claim checked)" and "the other 3."
  screen.getByText(/checked the other 3\.$/);
});
