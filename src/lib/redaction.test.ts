/*
 * Feeds fixed strings to the functions that prepare logs for display and compares the exact text
 * that comes back. The tests share no state, and each covers one stage: secrets, terminal codes,
 * overwritten lines and the tail.
 */
import { expect, test } from "vitest";
import { redactSecrets, sanitizeLog, sanitizeLogTail, stripTerminalEscapes } from "./redaction.js";

// Put together from pieces, so that secret scanners don't report this file.
const OPENAI = `sk-${"proj"}-${"a1B2".repeat(9)}`;

// The last two rows must come back unchanged. After the word "token" only spaces and tabs may lead
// to a value; if a line break counted too, the nine letters of "TypeError" would be long enough to
// be taken for one.
test.each([
  ["Authorization: Bearer abc.def-ghi", "Authorization: Bearer [REDACTED]"],
  ['MY_TOKEN="" next', "MY_TOKEN=[REDACTED] next"],
  ["export DB_PWD=a;b-c.d next", "export DB_PWD=[REDACTED] next"],
  [`LLM_KEY=${OPENAI}`, "LLM_KEY=[REDACTED openai_api_key]"],
  ["MY_TOKEN=abcdefgh,ij.kl", "MY_TOKEN=[REDACTED]"],
  [
    "postgres://ana:pw@db/shop redis://:pw@db",
    "postgres://ana:[REDACTED]@db/shop redis://:[REDACTED]@db",
  ],
  ["Invalid token\nTypeError: x", "Invalid token\nTypeError: x"],
  ["cv/claude/task-0042-mend-the-checkout", "cv/claude/task-0042-mend-the-checkout"],
])("%j is shown as %j", (text, shown) => {
  expect(redactSecrets(text)).toBe(shown);
});

test("removes links, colours and titles, and keeps everything else", () => {
  const link = (text: string, end: string) => `\x1b]8;;http://x${end}${text}\x1b]8;;${end}`;
  const output = [
    `\x1b]0;title\x07${link("one", "\x07")}`,
    "\x1b[31mError: broken\x1b[0m\x1b(B",
    `${link("two", "\x1b\\")}\t\x00!`,
    "\x1b]0;never closed",
    "end\x07",
  ].join("\n");
  // The unclosed title loses only its escape character, and the single \x07 one line later goes as
  // a control character.
  expect(stripTerminalEscapes(output)).toBe("one\nError: broken\ntwo\t!\n]0;never closed\nend");
});

test("keeps only the text after a carriage return", () => {
  expect(sanitizeLog("progress 0%\rprogress 10%\r\rdone\r\nnext\r\n\r\nlast\r")).toBe(
    "done\nnext\n\nlast",
  );
});

test("returns the last lines that aren't empty", () => {
  // Indexes 0, 4, 8, 12 and 16 give blank lines, so 15 lines have text and the default of 12 has
  // to cut.
  const lines = Array.from({ length: 20 }, (_, index) => (index % 4 ? `line ${index} \r` : " \r"));
  expect(sanitizeLogTail(lines.join("\n")).split("\n")).toHaveLength(12);
  expect(sanitizeLogTail(lines.join("\n"), 2)).toBe("line 18\nline 19");
  expect(sanitizeLogTail(null)).toBe("");
});
