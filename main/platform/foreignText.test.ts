/*
 * Joins pieces of UTF-8, UTF-16 and Windows-1252 into one buffer, as if several programs had
 * appended to a file, and compares the decoded text with the words that went in. Typical mixtures
 * come first, then lines of each encoding in every order, then scripts whose UTF-16 bytes pass for
 * ASCII. The final test limits the processor time for a large input.
 */
import { expect, test } from "vitest";
import { measureProcessorTime } from "../../common/lib/testing/processorTime.js";
import { foreignTextOf } from "./foreignText.js";

const utf8 = (text: string) => Buffer.from(text);
/** As Windows PowerShell writes it with `>>`. */
const utf16 = (text: string) => Buffer.from(text, "utf16le");

// In the last two rows the zeros belong to no UTF-16 text and must come back unchanged. In
// "a\0bc\n", for example, no zero follows the newline, so no UTF-16 line ends there.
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
  [
    "a line behind one without an end",
    [utf8("Größen"), utf16("state=RETURNED — “ok”\r\n")],
    "Größenstate=RETURNED — “ok”\r\n",
  ],
  [
    "an addition to a file that PowerShell began, and left without an end",
    [utf16("\ufeff# Title\r\nend"), utf8("\n## Größe\n")],
    "\ufeff# Title\r\nend\n## Größe\n",
  ],
  [
    "a first line in Russian, without a carriage return",
    [utf8("# Title\n"), utf16("Готово: вход\n")],
    "# Title\nГотово: вход\n",
  ],
  ["a stray zero", [utf8("a\0bc\n")], "a\0bc\n"],
  ["what a power cut left", [utf8("done\n"), Buffer.alloc(6)], "done\n\0\0\0\0\0\0"],
])("%s is read as it was meant", (_, parts, text) => {
  expect(foreignTextOf(Buffer.concat(parts))).toBe(text);
});

const MARK = "\ufeff# Title\r\n";
/** One line in each encoding. The list is what `git diff --name-status -z` prints. */
const LINES: readonly [text: string, bytes: Buffer][] = [
  ["Größe geprüft.\n", utf8("Größe geprüft.\n")],
  ["verdict=Done — “größer” 上\r\n", utf16("verdict=Done — “größer” 上\r\n")],
  ["ö\n", Buffer.from("\xf6\n", "latin1")],
  ["M\0src/a.ts\0A\0b.ts\0\n", utf8("M\0src/a.ts\0A\0b.ts\0\n")],
  ["\r\n", utf16("\r\n")],
  ["TAVRIN_SIGNAL:\n", utf8("TAVRIN_SIGNAL:\n")],
];

/**
 * Returns all permutations: six lines give 720. The empty list has one order, the empty one, which
 * ends the recursion. Items are told apart by identity, so the same object must not occur twice in
 * the list.
 */
function ordersOf<Item>(items: readonly Item[]): Item[][] {
  if (items.length === 0) return [[]];
  return items.flatMap((item) =>
    ordersOf(items.filter((other) => other !== item)).map((rest) => [item, ...rest]),
  );
}

test.each(["", MARK])("lines of all encodings keep their words in any order, after %j", (mark) => {
  for (const lines of ordersOf(LINES)) {
    const text = mark + lines.map(([line]) => line).join("");
    // With an empty mark nothing is put in front, and the decoder has to recognise each UTF-16
    // line by its own bytes.
    const read = foreignTextOf(Buffer.concat([utf16(mark), ...lines.map(([, bytes]) => bytes)]));
    expect(read).toBe(text);
    // What was stored is read in the same way.
    expect(foreignTextOf(Buffer.from(read))).toBe(text);
  }
});

test.each([
  "ログイン画面を直しました。",
  "します ok",
  "修复了用户登录的问题",
  "用户 login",
  "上海 build",
  "डेटाबेस में सहेजा गया",
])("letters whose bytes look like plain text stay: %s", (words) => {
  // し is stored as the bytes 57 30, which read "W0" in ASCII, and 上 as 0A 4E, a newline and "N".
  const line = `${words}\r\n`;
  expect(foreignTextOf(utf16(`\ufeff${line}`))).toBe(`\ufeff${line}`);
  // Without a mark, the line before matters: once "state=RETURNED" is taken as UTF-16, the next
  // line is expected to be so too. The UTF-8 line behind it must still end the stretch.
  const added = [utf8("# Title\n"), utf16(`state=RETURNED\r\n${line}`), utf8("finished\n")];
  expect(foreignTextOf(Buffer.concat(added))).toBe(`# Title\nstate=RETURNED\r\n${line}finished\n`);
});

test("a huge file of zeros and newlines doesn't stop the console", () => {
  // Each newline is followed by "N" and not by a zero, so the search for the end of a UTF-16 line
  // finds none. The expected length is one letter for each of the four million bytes; UTF-16 would
  // give half.
  const bytes = Buffer.from("a\0\nN".repeat(1_000_000), "latin1");
  const spent = measureProcessorTime();
  expect(foreignTextOf(bytes)).toHaveLength(4_000_000);
  expect(spent()).toBeLessThan(5000);
});
