/*
 * Compares the colour table of the dialogs with the style sheet of the page, so that a colour
 * changed in only one of them fails the test.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { DIALOG_COLOURS } from "./dialogLook.js";

test("dialogs have the colours of the page", () => {
  const tokens = readFileSync(new URL("../../../src/styles/tokens.css", import.meta.url), "utf8");
  // Text before the first `:root.dark` counts as the light theme, and text after it as the dark
  // one.
  const [day = "", night = ""] = tokens.split(":root.dark");
  const tokenIn = (text: string, name: string) => new RegExp(`--${name}: ([^;]+);`).exec(text)?.[1];
  const expected = Object.keys(DIALOG_COLOURS).map((name) => [
    name,
    [tokenIn(day, name), tokenIn(night, name)],
  ]);
  expect(DIALOG_COLOURS).toEqual(Object.fromEntries(expected));
});
