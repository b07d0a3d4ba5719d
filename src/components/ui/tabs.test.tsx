/*
 * Checks which events select a tab. `value` stays "code" throughout because `choose` is only a
 * mock, so "evidence" can be selected again in the last step.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Tab, TabList, Tabs } from "./Tabs.js";

test("selects a tab with the mouse and the arrow keys, but not when the focus only comes back", async () => {
  const choose = vi.fn();
  render(
    <Tabs value="code" onChange={choose}>
      <TabList label="Pane">
        <Tab value="code">Code</Tab>
        <Tab value="evidence">Evidence</Tab>
      </TabList>
    </Tabs>,
  );
  const [code, evidence] = screen.getAllByRole("tab");
  if (!code || !evidence) throw new Error("No tabs.");
  // A dialog that had the focus has closed.
  act(() => evidence.focus());
  // The focus came from no other element, so the event had no `relatedTarget`, and `Tab` cancelled
  // the selection.
  expect(choose).not.toHaveBeenCalled();
  act(() => code.focus());
  fireEvent.keyDown(code, { key: "ArrowRight" });
  await vi.waitFor(() => expect(choose).toHaveBeenLastCalledWith("evidence"));
  choose.mockClear();
  // The press alone selects; no click is sent.
  fireEvent.mouseDown(evidence);
  expect(choose).toHaveBeenCalledWith("evidence");
});
