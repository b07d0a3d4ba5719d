import { expect, test, vi } from "vitest";
import { type DraftForm, dropSentDraft, forgetDrafts, readDraft, writeDraft } from "./drafts.js";

const dispute: DraftForm<{ question: string; sides: { agent: string }[] }> = {
  name: "dispute",
  empty: { question: "", sides: [{ agent: "" }] },
};
const note: DraftForm<string> = { name: "note", empty: "" };
const QUESTION = { question: "Which runner?", sides: [{ agent: "codex" }, { agent: "kimi" }] };

/** Loads the module again, as reloading the page does. */
async function reloaded() {
  vi.resetModules();
  return await import("./drafts.js");
}

test("a draft is there again after a reload, for its own place", async () => {
  writeDraft(dispute, "/board", QUESTION);
  writeDraft(note, "a", ' "as typed" ');
  const page = await reloaded();
  expect(page.readDraft(dispute, "/board")).toEqual(QUESTION);
  expect(page.readDraft(dispute, "/other")).toBe(dispute.empty);
  expect(page.readDraft(note, "a")).toBe(' "as typed" ');
});

test("what can't be a draft of the form counts as none", async () => {
  for (const stored of ["{", '{"question":"x"}', '{"question":"x","sides":[{"agent":1}]}']) {
    sessionStorage.setItem("cv.dispute.draft./board", stored);
    expect((await reloaded()).readDraft(dispute, "/board")).toEqual(dispute.empty);
  }
});

test("only what was sent goes", () => {
  writeDraft(note, "b", "Sent.");
  writeDraft(note, "c", "Sent. And more.");
  for (const place of ["b", "c"]) dropSentDraft(note, place, "Sent.");
  expect([readDraft(note, "b"), readDraft(note, "c")]).toEqual(["", "Sent. And more."]);
  sessionStorage.setItem("cv.welcomeSeen", "1");
  forgetDrafts();
  expect(Object.keys({ ...sessionStorage })).toEqual(["cv.welcomeSeen"]);
});
