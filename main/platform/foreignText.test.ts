import { expect, test } from "vitest";
import { foreignTextOf } from "./foreignText.js";

const utf8 = (text: string) => Buffer.from(text);
/** As Windows PowerShell writes it with `>>`. */
const utf16 = (text: string) => Buffer.from(text, "utf16le");

test.each([
  ["a whole file", [utf16("\ufeff# Größe “ok”\r\n")], "\ufeff# Größe “ok”\r\n"],
  [
    "an addition",
    [utf8("# Größe\n"), utf16("state=RETURNED 上\r\n")],
    "# Größe\nstate=RETURNED 上\r\n",
  ],
  [
    "several programs in turn",
    [
      utf16("\ufeffone\r\n"),
      utf8("two, in plain text\n"),
      utf16("three\r\n"),
      utf8("four, in plain text\n"),
    ],
    "\ufeffone\r\ntwo, in plain text\nthree\r\nfour, in plain text\n",
  ],
  [
    "Windows-1252 beside it",
    [Buffer.from("Gr\xf6\xdfe\n", "latin1"), utf16("ö\r\n")],
    "Größe\nö\r\n",
  ],
  ["a stray zero", [utf8("a\0bc\n")], "a\0bc\n"],
  ["what a power cut left", [utf8("done\n"), Buffer.alloc(6)], "done\n\0\0\0\0\0\0"],
])("%s is read as it was meant", (_, parts, text) => {
  expect(foreignTextOf(Buffer.concat(parts))).toBe(text);
});
