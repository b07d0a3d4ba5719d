/*
 * Checks that the consent question is shown once, that either answer reaches the store and moves
 * the focus to its note, and that a consent which can't be stored completely leaves usage events
 * off.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { UsageConsentAsk } from "./UsageConsentAsk.js";
import { usageAnalyticsStore as store } from "./usageStore.js";
import { usageConsentTexts as texts } from "./usageTexts.js";

beforeEach(() => {
  localStorage.clear();
  // The question is rendered only once the transport is ready, so the tests find the buttons
  // asynchronously.
  vi.stubGlobal("tavrin", { analyticsReady: async () => true });
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test.each([
  [texts.accept, texts.acceptedNote, true],
  [texts.decline, texts.declinedNote, false],
])("%s: asked once, and the answer has the focus", async (button, note, optedIn) => {
  render(<UsageConsentAsk />);
  fireEvent.click(await screen.findByRole("button", { name: button }));
  expect(document.activeElement).toBe(screen.getByText(note));
  expect(store.isOptedIn()).toBe(optedIn);
  cleanup();
  const { container } = render(<UsageConsentAsk />);
  await Promise.resolve();
  expect(container.innerHTML).toBe("");
});

test("leaves usage events off if the consent can't be stored completely", async () => {
  // Opting in succeeds here and only remembering the question fails, so the switch has to be
  // turned back off.
  render(<UsageConsentAsk store={{ ...store, markAsked: () => false }} />);
  fireEvent.click(await screen.findByRole("button", { name: texts.accept }));
  screen.getByText(texts.couldNotSaveNote);
  expect(store.isOptedIn()).toBe(false);
});
