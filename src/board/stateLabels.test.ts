/*
 * Tests the labels for known States in various spellings, and the fallback for unknown words.
 * `constructor` must not find the property that every object inherits, and blank text must still
 * give a label.
 */
import { expect, test } from "vitest";
import { cueTypeLabel, packetStateLabel, reportedStateLabel } from "./stateLabels.js";

test.each([
  [
    packetStateLabel("audited mergeable", { acceptedWithOverride: true }),
    "Accepted · override, ready to merge",
  ],
  [packetStateLabel("done", { acceptedWithOverride: true }), "Done"],
  [packetStateLabel("in-progress"), "In progress"],
  [packetStateLabel("shipping_soon"), "Shipping soon"],
  [packetStateLabel("constructor"), "Constructor"],
  [packetStateLabel(" "), "Not recorded"],
  [reportedStateLabel("In progress"), "Still working"],
  [reportedStateLabel("merged"), "Merged"],
  [cueTypeLabel("gap"), "Check the run"],
])("%s", (label, expected) => {
  expect(label).toBe(expected);
});
