import { describe, expect, it } from "vitest";
import { displayText, isDisplaySafe, withHiddenAsCodes } from "./displayText.js";

describe("text that somebody else wrote", () => {
  it.each([
    [
      "a direction mark",
      "ada\u202E@ynapmoc.example",
      "ada@ynapmoc.example",
      "ada[U+202E]@ynapmoc.example",
    ],
    ["a soft hyphen", "a\u00ADda", "ada", "a[U+00AD]da"],
    ["a filler letter", "ada\u3164", "ada", "ada[U+3164]"],
    ["a variation mark beyond the first plane", "a\u{E0101}", "a", "a[U+E0101]"],
    ["half of a pair", "a\uD83D", "a", "a[U+D83D]"],
    [
      "a return that hides what stands before it",
      "rm -rf ~\rls",
      "rm -rf ~ls",
      "rm -rf ~[U+000D]ls",
    ],
  ])("shows no %s, or shows its code", (_what, text, shown, withCodes) => {
    expect(displayText(text)).toBe(shown);
    expect(isDisplaySafe(text)).toBe(false);
    expect(withHiddenAsCodes(text)).toBe(withCodes);
  });

  it("leaves letters of every script and pictures alone", () => {
    const text = "Zoë Łukasz 李雷 🙂 — “ok”";
    expect(isDisplaySafe(text)).toBe(true);
  });

  it("keeps the lines of a command that is shown for approval", () => {
    expect(withHiddenAsCodes("a\n\tb")).toBe("a\n\tb");
  });
});
