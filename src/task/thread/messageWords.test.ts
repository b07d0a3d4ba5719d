/*
 * Checks how stored labels and source messages are reworded for display.
 */
import { expect, test } from "vitest";
import { sourceChangeNotice, speakerLabel } from "./messageWords.js";

// `2ND` becomes `2nd`, while `HIPAA` and `PM` stay because they are in `KEPT_WORDS`. A segment in
// mixed case, such as `iOS build`, isn't touched.
test.each([
  ["CORVANE · HIPAA REVIEW · 2ND PASS", "Ostrand · HIPAA Review · 2nd Pass"],
  ["you · 1:40 PM", "You · 1:40 PM"],
  ["Claude · iOS build", "Claude · iOS build"],
])("shows %s as %s", (stored, shown) => {
  expect(speakerLabel(stored)).toBe(shown);
});

test.each([
  [
    "",
    "Task source updated: Repo\n/work/shop\nNotes: main",
    { title: "Repo attached", detail: "/work/shop" },
  ],
  ["", "Task source: App EXPORT\nx.zip", { title: "App export attached", detail: "x.zip" }],
  ["", "Task source cleared.", { title: "Source cleared" }],
  ["Ostrand · source context", "Mission source set", { title: "Source attached" }],
  ["You · 13:40", "The source of the fault is the parser.", null],
])("shows %s %j as the notice %j", (label, body, notice) => {
  expect(sourceChangeNotice({ role: "system", label, body })).toEqual(notice);
  // The same text from the operator must give null in every row, even where the label matches.
  expect(sourceChangeNotice({ role: "operator", label, body })).toBeNull();
});
