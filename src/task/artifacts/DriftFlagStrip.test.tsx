/*
 * Renders four findings, two of them about the same decision, and dismisses the first to see which
 * ones remain.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, it } from "vitest";
import type { DriftFlag } from "../../drift/textCheck/decisionDrift.js";
import { DriftFlagStrip } from "./DriftFlagStrip.js";

it("shows three findings, and the next one when one is dismissed", () => {
  // The id and the source together make each explanation unique, so a finding can be looked up by
  // its text.
  const flag = (id: string, source: DriftFlag["source"] = "deterministic"): DriftFlag => ({
    contradictedDecisionId: id,
    decisionText: id,
    recordedAt: "",
    evidence: { decisionQuote: id, returnQuote: "" },
    explanation: `${id} by ${source}`,
    source,
  });
  // The first two differ only in their source. Dismissing one must leave the other, so the key
  // can't be the decision's id alone.
  const flags = [flag("a"), flag("a", "automated-comparison"), flag("b"), flag("c")];
  render(<DriftFlagStrip flags={flags} />);
  expect(screen.getAllByRole("button", { name: "Dismiss" })).toHaveLength(3);
  expect(screen.queryByText("c by deterministic")).toBeNull();
  fireEvent.click(screen.getAllByRole("button", { name: "Dismiss" })[0] as HTMLElement);
  screen.getByText("a by automated-comparison");
  screen.getByText("c by deterministic");
});
