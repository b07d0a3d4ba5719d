/*
 * Checks how program output is cleaned for display: escape sequences, carriage returns and the
 * shortened tail.
 */
import { expect, test } from "vitest";
import { sanitizeLog, sanitizeLogTail, stripTerminalEscapes } from "./cleanOutput.js";

test("removes links, colours and titles, and keeps everything else", () => {
  const link = (text: string, end: string) => `\x1b]8;;http://x${end}${text}\x1b]8;;${end}`;
  const output = [
    `\x1b]0;title\x07${link("one", "\x07")}`,
    "\x1b[31mError: broken\x1b[0m\x1b(B",
    `${link("two", "\x1b\\")}\t\x00!`,
    "\x1b]0;never closed",
    "end\x07",
  ].join("\n");
  // The unclosed title loses only its escape character. Its text stays, and so does the line after
  // it.
  expect(stripTerminalEscapes(output)).toBe("one\nError: broken\ntwo\t!\n]0;never closed\nend");
});

test("keeps only the text after a carriage return", () => {
  expect(sanitizeLog("progress 0%\rprogress 10%\r\rdone\r\nnext\r\n\r\nlast\r")).toBe(
    "done\nnext\n\nlast",
  );
});

test("returns the last lines that aren't empty", () => {
  // Every fourth line is blank, which leaves 15 of 20, enough for the default limit of 12 to cut
  // some.
  const lines = Array.from({ length: 20 }, (_, index) => (index % 4 ? `line ${index} \r` : " \r"));
  expect(sanitizeLogTail(lines.join("\n")).split("\n")).toHaveLength(12);
  expect(sanitizeLogTail(lines.join("\n"), 2)).toBe("line 18\nline 19");
  expect(sanitizeLogTail(null)).toBe("");
});
