/*
 * Checks that drafts come back as typed, stay with one account, drop out by age and number, and
 * are refused with a reason when input or account state is wrong. Before each test, `place` gets a
 * new folder and fake secrets. It reads `email` and `now` through closures, so a test switches
 * accounts or moves the clock by assigning a variable.
 */
import { readdir } from "node:fs/promises";
import { beforeEach, describe, expect, it } from "vitest";
import { createFakeDesktop } from "../platform/testing/fakeDesktop.js";
import { makeFolder } from "../platform/testing/folders.js";
import {
  clearAllDrafts,
  clearDraft,
  DRAFT_ENTRIES_MAX,
  DRAFT_MAX_AGE_MS,
  type DraftsPlace,
  readDraft,
  saveDraft,
} from "./messageDrafts.js";

let place: DraftsPlace;
let email: string | null;
let now: number;

beforeEach(async () => {
  email = "ada@example.com";
  now = Date.parse("2026-05-01");
  place = {
    folder: await makeFolder(),
    secrets: createFakeDesktop().secrets,
    accountEmail: async () => email,
    now: () => now,
  };
});

/**
 * Folds three outcomes into one value: the text, undefined when there is no draft, or the reason
 * of a refusal.
 */
const textOf = async (scope: string) => {
  const result = await readDraft(place, scope);
  return result.ok ? result.draft?.text : result.reason;
};

describe("drafts of one account", () => {
  it("are kept as typed, by place, until they are delivered", async () => {
    // Started together on purpose: each save rewrites the whole file, so without the queue one
    // could overwrite the other.
    const saves = [
      saveDraft(place, "team:w1", { text: " Hello ", messageId: "message-1" }),
      saveDraft(place, "slack:T-1", { text: "Done" }),
    ];
    expect(await Promise.all(saves)).toEqual([{ ok: true }, { ok: true }]);
    expect(await readDraft(place, "team:w1")).toMatchObject({
      draft: { text: " Hello ", messageId: "message-1", savedAt: "2026-05-01T00:00:00.000Z" },
    });
    // An id that differs from the stored one leaves the draft in place, and the call still
    // succeeds.
    await clearDraft(place, "team:w1", "message-2");
    expect(await textOf("team:w1")).toBe(" Hello ");
    await clearDraft(place, "team:w1", "message-1");
    // Blank text without an id deletes the draft. It was the last one, so the file goes too.
    await saveDraft(place, "slack:T-1", { text: " " });
    expect(await readdir(place.folder)).toEqual([]);
  });

  it("are never another account's", async () => {
    await saveDraft(place, "team:w1", { text: "from Ada" });
    email = "grace@example.com";
    expect(await textOf("team:w1")).toBeUndefined();
    await saveDraft(place, "team:w2", { text: "from Grace" });
    // Trimmed and lower-cased, this is Ada's address again. Her draft is still gone, because
    // Grace's save replaced the whole file.
    email = " ADA@example.com";
    expect(await textOf("team:w1")).toBeUndefined();
  });

  it("go when they are old, and when there are too many", async () => {
    await saveDraft(place, "team:old", { text: "old" });
    // Exactly the maximum age still counts as fresh; one millisecond more would not.
    now += DRAFT_MAX_AGE_MS;
    expect(await textOf("team:old")).toBe("old");
    for (let index = 0; index < DRAFT_ENTRIES_MAX; index++) {
      await saveDraft(place, `team:${index}`, { text: "new" });
    }
    expect(await textOf("team:old")).toBeUndefined();
    expect(await textOf("team:0")).toBe("new");
    // All 50 drafts have the same time, so the order of saving decides: the new one goes first and
    // `team:0`, now 51st, is cut off.
    await saveDraft(place, "team:last", { text: "last" });
    expect([await textOf("team:0"), await textOf("team:last")]).toEqual([undefined, "last"]);
  });

  it("all go at once, whoever is signed in", async () => {
    await saveDraft(place, "team:w1", { text: "Hello" });
    email = null;
    expect(await clearAllDrafts(place)).toBe(true);
    expect(await readdir(place.folder)).toEqual([]);
  });
});

describe("a draft is refused", () => {
  // Empty text is valid, so the scope or the id alone causes those refusals. A draft that isn't an
  // object has no text and gets the length message.
  it.each([
    ["team:", { text: "" }, "Unknown draft location."],
    ["team:a/b", { text: "" }, "Unknown draft location."],
    [`team:${"x".repeat(201)}`, { text: "" }, "Unknown draft location."],
    ["team:w1", { text: "x".repeat(4001) }, "Drafts are limited to 4000 characters."],
    ["team:w1", "text", "Drafts are limited to 4000 characters."],
    ["team:w1", { text: "", messageId: "with_underline" }, "The message id could not be read."],
  ])("for its form: %s", async (scope, draft, message) => {
    const refusal = { ok: false, reason: "invalid_input", message };
    expect(await saveDraft(place, scope, draft)).toEqual(refusal);
  });

  it("while nobody is signed in, or nothing can be sealed", async () => {
    await saveDraft(place, "team:w1", { text: "Hello" });
    const { secrets } = place;
    place.secrets = { ...secrets, available: async () => false };
    const refusal = { ok: false, reason: "unavailable" };
    expect(await saveDraft(place, "team:w2", { text: "more" })).toMatchObject(refusal);
    place.secrets = secrets;
    email = null;
    expect(await textOf("team:w1")).toBe("signed_out");
    email = "ada@example.com";
    // Neither refusal touched the file, so the draft is readable again after signing in.
    expect(await textOf("team:w1")).toBe("Hello");
  });
});
