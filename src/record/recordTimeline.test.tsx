/*
 * Renders the timeline twice with rows whose hashes differ, and checks that React keeps the same
 * buttons.
 */
import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { linkRows } from "./chainRecordRow.js";
import { RecordTimeline } from "./RecordTimeline.js";

afterEach(cleanup);

test("keeps each row in place when a task file before it changes, since one may be pressed", async () => {
  const row = { type: "task", missionTag: "", time: "", text: "Sort", verified: false } as const;
  // Only the first row's hashed text varies, but its hash feeds the links of the later rows. Two
  // rows share the id "b", so neither the hash nor the id alone would do as a key.
  const rowsWith = (words: string) =>
    linkRows(
      ["a", "b", "b"].map((id, minute) => ({
        row: { ...row, id, at: `2026-03-02T10:0${minute}:00.000Z` },
        hashText: minute === 0 ? words : id,
      })),
    );
  const list = async (words: string) => (
    <RecordTimeline
      rows={await rowsWith(words)}
      pageSize={10}
      selected={undefined}
      onSelect={() => {}}
      onShowMore={() => {}}
      onClearFilters={() => {}}
    />
  );
  const { rerender } = render(await list("before"));
  const rows = screen.getAllByRole("button");
  rerender(await list("after"));
  // These are the buttons from before the change; one that React had replaced would no longer be
  // connected.
  expect(rows.map(({ isConnected }) => isConnected)).toEqual([true, true, true]);
});
