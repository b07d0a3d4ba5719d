/*
 * Takes one receipt through a successful check and a failed one, then replaces it with another
 * receipt. The service call is mocked and its answers are held back, so the states in between can
 * be tested too.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, it, vi } from "vitest";
import * as wendrel from "../../board/wendrelClient.js";
import type { DecisionProof } from "../../project/projectRecord.js";
import { DecisionReceipt } from "./DecisionReceipt.js";

/**
 * `getByRole` throws unless exactly one button matches, so each press also tests that the button
 * is there.
 */
const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));

const verifyUrl = "https://elsewhere.test/injections/abc%20d/verify?x=1";

it("shows a receipt's tick only after a new check by the page's own service", async () => {
  // Collects the resolver of each call in order: `answers[0]` ends the first check, `answers[1]`
  // the second.
  const answers: ((answer: object) => void)[] = [];
  const verify = vi.spyOn(wendrel, "verifyBoundInjection");
  verify.mockImplementation(() => new Promise((resolve) => answers.push(resolve as () => void)));
  const policy = { decisionId: null, policyName: null, ruleId: null, rationale: null };
  const proof: DecisionProof = {
    decisionText: "Keep the table",
    recordedAt: "2026-03-02T10:00:00Z",
    tavrinProjectId: "tp",
    taskId: "t",
    verifyUrl,
    policy: { allowed: false, eventId: null, ...policy },
  };
  const { rerender } = render(<DecisionReceipt key="1" proof={proof} />);
  expect(screen.queryByText("Harlune decision")).toBeNull();
  press("Verify");
  // Only the decoded id, "abc d" from `abc%20d`, reaches the service, without the address's host
  // or query.
  expect(verify).toHaveBeenCalledWith("abc d");
  answers[0]?.({ valid: true });
  await screen.findByText("✓ verified just now");
  press("Re-verify");
  // The second answer is still open here, so the earlier success must already have stopped
  // counting.
  screen.getByText("bound");
  answers[1]?.({ valid: false, signing_key_resolved: false, reason: "" });
  await screen.findByText("✗ unknown signing key · signing key not in the verification registry");

  // The new key mounts a fresh receipt, without the state of the earlier checks.
  rerender(<DecisionReceipt key="2" proof={{ ...proof, verifyUrl: "" }} />);
  screen.getByText("recorded");
  expect(screen.queryByRole("button")).toBeNull();
});
