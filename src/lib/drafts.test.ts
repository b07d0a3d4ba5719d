/*
 * Checks that drafts survive a reload and, on the desktop, the end of the window, and that sending
 * or forgetting removes them. The module fills its store from sessionStorage while it loads, so a
 * reload is simulated by resetting the modules and importing it again. Each such import has its
 * own store, while the functions imported at the top keep using the first one.
 */
import { expect, test, vi } from "vitest";
import { createPageFiles } from "../testing/pageFiles.js";
import { type DraftForm, dropSentDraft, forgetDrafts, readDraft, writeDraft } from "./drafts.js";

const dispute: DraftForm<{ question: string; sides: { agent: string }[] }> = {
  name: "dispute",
  empty: { question: "", sides: [{ agent: "" }] },
};
const note: DraftForm<string> = { name: "note", empty: "" };
const QUESTION = { question: "Which runner?", sides: [{ agent: "codex" }, { agent: "kimi" }] };

/** Loads the module again, as reloading the page does. */
async function reloaded() {
  // Without the reset, the import would return the loaded module, and the drafts would come from
  // memory instead of the storage.
  vi.resetModules();
  return await import("./drafts.js");
}

test("restores a draft in its own place after a reload", async () => {
  writeDraft(dispute, "/board", QUESTION);
  writeDraft(note, "a", ' "as typed" ');
  const page = await reloaded();
  expect(page.readDraft(dispute, "/board")).toEqual(QUESTION);
  expect(page.readDraft(dispute, "/other")).toBe(dispute.empty);
  // A string is stored as it is, not as JSON, so its quotes and outer spaces must come back.
  expect(page.readDraft(note, "a")).toBe(' "as typed" ');
});

test("restores on the desktop what was typed before the window closed, except where it ends with it", async () => {
  const files = createPageFiles();
  const message: DraftForm<string> = { name: "message", empty: "", endsWithWindow: true };
  const openWindow = async () => {
    // A closed window loses its sessionStorage, so whatever the next one restores must come from
    // `files`.
    sessionStorage.clear();
    vi.resetModules();
    const page = await import("./drafts.js");
    // Imported after drafts.js with no reset in between, so that both share the one
    // storedValues.js where drafts.js registered its callback.
    await (await import("./storedValues.js")).openStoredValues(files);
    return page;
  };
  vi.stubGlobal("tavrin", files);
  const first = await openWindow();
  // All lasting drafts share one stored entry. Two boards show that dropping one draft keeps the
  // other.
  for (const board of ["/board", "/other"]) first.writeDraft(dispute, board, QUESTION);
  first.writeDraft(message, "/board", "Not sent.");
  const second = await openWindow();
  expect(second.readDraft(dispute, "/board")).toEqual(QUESTION);
  expect(second.readDraft(message, "/board")).toBe("");
  second.dropSentDraft(dispute, "/board", QUESTION);
  const third = await openWindow();
  expect(third.readDraft(dispute, "/board")).toEqual(dispute.empty);
  expect(third.readDraft(dispute, "/other")).toEqual(QUESTION);
  vi.unstubAllGlobals();
  // Without the bridge this counts as a browser, where a draft must not reach localStorage.
  writeDraft(dispute, "/board", QUESTION);
  expect({ ...localStorage }).toEqual({});
});

test("ignores stored data that doesn't fit the form", async () => {
  // Broken JSON, a missing list, and a list entry whose member has the wrong type.
  for (const stored of ["{", '{"question":"x"}', '{"question":"x","sides":[{"agent":1}]}']) {
    sessionStorage.setItem("cv.dispute.draft./board", stored);
    expect((await reloaded()).readDraft(dispute, "/board")).toEqual(dispute.empty);
  }
});

test("removes only the text that was sent", () => {
  writeDraft(note, "b", "Sent.");
  writeDraft(note, "c", "Sent. And more.");
  for (const place of ["b", "c"]) dropSentDraft(note, place, "Sent.");
  expect([readDraft(note, "b"), readDraft(note, "c")]).toEqual(["", "Sent. And more."]);
  // The key lacks the ".draft." part, so forgetDrafts has to leave it alone.
  sessionStorage.setItem("cv.welcomeSeen", "1");
  forgetDrafts();
  expect(Object.keys({ ...sessionStorage })).toEqual(["cv.welcomeSeen"]);
});
