/*
 * Checks how texts are tidied into sentences, how a text is found for whatever was thrown, and how
 * both are combined into a message.
 */
import { expect, test } from "vitest";
import { errorDetailText, sentenceOf, userMessage } from "./userMessage.js";

// A closing quotation mark counts as an end, so no full stop follows it.
test.each([
  ["  two \n words ", "two words."],
  ["done!", "done!"],
  ["he said “no”", "he said “no”"],
  [" \n ", undefined],
  [undefined, undefined],
])("%j as a sentence: %j", (text, sentence) => {
  expect(sentenceOf(text)).toBe(sentence);
});

// An empty message falls back to the error's name, and an object without JSON members to its
// string form.
test.each([
  [new TypeError(" broken "), "broken"],
  [new TypeError(""), "TypeError"],
  [{ code: 7 }, '{"code":7}'],
  [{}, "[object Object]"],
  [null, undefined],
  [" ", undefined],
])("finds behind the error %j the text %j", (error, text) => {
  expect(errorDetailText(error)).toBe(text);
});

test("turns the texts into sentences, and drops details that repeat the headline", () => {
  const texts = { headline: "It failed", changed: "Nothing was changed", action: " Try  again " };
  // The error's text equals the finished headline, so `details` is left out. The action is a
  // button label and gets no full stop.
  expect(userMessage({ ...texts, error: new Error("It failed.") })).toEqual({
    headline: "It failed.",
    changed: "Nothing was changed.",
    action: "Try again",
  });
  expect(userMessage({ ...texts, error: "EIO" }).details).toBe("EIO");
  expect(() => userMessage({ headline: "It failed", changed: " " })).toThrow(
    "userMessage: say what was and was not changed",
  );
});
