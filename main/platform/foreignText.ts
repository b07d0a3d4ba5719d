import { isUtf8 } from "node:buffer";
import { windows1252Text } from "../../common/lib/windows1252.js";
import { readRegularFileUpTo } from "./regularFiles.js";

/**
 * Such files normally have a few kilobytes. The limit keeps a huge one, written by an agent, from
 * using up all memory.
 */
export const FOREIGN_TEXT_MAX_BYTES = 16 * 1024 * 1024;

/** A byte-order mark at the beginning is kept in the text. */
export async function readForeignText(file: string): Promise<string> {
  return foreignTextOf(await readRegularFileUpTo(file, FOREIGN_TEXT_MAX_BYTES));
}

/** The same without the byte-order mark, for readers that don't pass over it, such as those of JSON. */
export function foreignTextWithoutMark(bytes: Buffer): string {
  return foreignTextOf(bytes).replace(/^\ufeff/, "");
}

/**
 * Decodes a file that people and other programs also write, each line in the encoding of its
 * writer: UTF-8, UTF-16 from Windows PowerShell, or else Windows-1252. Otherwise its letters would
 * be lost with the next change.
 *
 * A line counts as UTF-16 only if nothing else fits, since zero bytes have other reasons too: `git
 * diff -z` writes them, and so does a power cut. They stay in the text.
 */
export function foreignTextOf(bytes: Buffer): string {
  const isMarked = bytes[0] === 0xff && bytes[1] === 0xfe;
  if (!isMarked && !bytes.includes(0)) return textOfLines(bytes);
  const units = bytes.toString("latin1");
  const parts: string[] = [];
  let done = 0;
  for (let at = 0; at < bytes.length; ) {
    const line = lineFrom(units, at);
    const isExpected = isMarked || (at > 0 && at === done);
    const [start, end] =
      wholeUtf16Line(line, isExpected) ??
      (isMarked ? openUtf16Line(line) : undefined) ??
      addedUtf16Line(line) ??
      NOWHERE;
    const text = bytes.toString("utf16le", start, end);
    const isText = text !== "" && !HALF_LETTER.test(text);
    if (isText) {
      parts.push(textOfLines(bytes.subarray(done, start)), text);
      done = end;
    }
    at = isText ? end : Math.max(end, line.end);
  }
  parts.push(textOfLines(bytes.subarray(done)));
  return parts.join("");
}

/** Nobody writes this, and it couldn't be stored. */
const HALF_LETTER = /\p{Surrogate}/u;

/** A line as its bytes have it. In UTF-16, it may go on behind this end. */
interface Line {
  /** The whole file, one letter for each byte. */
  units: string;
  start: number;
  end: number;
  /** Without the newline. */
  text: string;
  /** A zero follows the newline, as in UTF-16. */
  endsInZero: boolean;
}

function lineFrom(units: string, start: number): Line {
  const newline = units.indexOf("\n", start);
  const end = newline < 0 ? units.length : newline + 1;
  const text = units.slice(start, newline < 0 ? end : newline);
  return { units, start, end, text, endsInZero: newline >= 0 && units[end] === "\0" };
}

type Stretch = readonly [start: number, end: number];
const NOWHERE: Stretch = [0, 0];

/** A line that is in UTF-16 from its start. `isExpected`: so is the one before, or the file. */
function wholeUtf16Line(line: Line, isExpected: boolean): Stretch | undefined {
  const { units, start } = line;
  if (!isExpected && !line.endsInZero && !CONTROLS.test(line.text)) return undefined;
  const end = endOfUtf16Line(units, start);
  if (end === undefined) return undefined;
  const words = units.slice(start, end - 2);
  if (words === "") return isExpected ? [start, end] : undefined;
  if (words.split("\n").slice(0, -1).some(isPlainLine)) return undefined;
  const isPlainText = isPlain(words.replaceAll("\0", ""));
  if (hidesWords(words, FOUR_PAIRS) || (isPlainText && hidesWords(words, TWO_PAIRS))) {
    return undefined;
  }
  // Somebody's last line may have no end, so that the next program's line begins behind it.
  const before = words.slice(0, Math.max(words.indexOf("\0") - 1, 0));
  const isWord = before.length > 2 && !before.includes("\n") && isPlainLine(before);
  const isUsualWord = !isExpected && (before.length >= 8 || /[\x80-\xff]/.test(before));
  if (isWord && (isUsualWord || hidesWords(before, TWO_PAIRS))) return undefined;
  const isUtf16 =
    words.endsWith("\r\0") ||
    isMostlyLatin(words) ||
    (!isPlainText && (isExpected || isWriting(words))) ||
    (isExpected && words.length === 2);
  return isUtf16 ? [start, end] : undefined;
}

function endOfUtf16Line(units: string, start: number): number | undefined {
  let newline = units.indexOf("\n", start);
  // The byte of a newline is also the first half of some letters, such as 上.
  for (let letters = 0; newline >= 0 && letters < 100; letters += 1) {
    if ((newline - start) % 2 !== 0) return undefined;
    if (units[newline + 1] === "\0") return newline + 2;
    newline = units.indexOf("\n", newline + 1);
  }
  return undefined;
}

/** In a file that is marked as UTF-16: a line without an end, such as the last one. */
function openUtf16Line({ units, start, text }: Line): Stretch | undefined {
  if (latinLetters(text) * 2 === text.length) return [start, start + text.length];
  if (isPlainLine(text) || hidesWords(text, FOUR_PAIRS)) return undefined;
  const isWholeEnd = start + text.length === units.length && text.length % 2 === 0;
  const isUtf16 = isWholeEnd || isMostlyLatin(text) || CONTROLS.test(text.replaceAll("\0", ""));
  if (!isUtf16) return undefined;
  let end = units.indexOf("\n\0", start);
  while (end >= 0 && (end - start) % 2 !== 0) end = units.indexOf("\n\0", end + 1);
  return [start, end < 0 ? units.length - ((units.length - start) % 2) : end + 2];
}

/** A line in UTF-16 behind one without an end. */
function addedUtf16Line({ units, end, endsInZero, ...line }: Line): Stretch | undefined {
  if (!endsInZero) return undefined;
  const newline = end - 1;
  const first = Math.max(units.indexOf("\0", line.start) - 1, line.start);
  const letters = units.slice(first, newline);
  if (isMostlyLatin(letters) && !hidesWords(letters, TWO_PAIRS)) return [first, end + 1];
  // The line before holds zeros too, such as the list of `git diff -z`, and one of them ends it.
  let start = newline;
  while (start - 2 >= line.start && units[start - 1] === "\0" && units[start - 2] !== "\0") {
    start -= 2;
  }
  if (units.slice(line.start, start).includes("\0")) start += 2;
  return start < newline ? [start, end + 1] : undefined;
}

/**
 * In Chinese, Japanese and the scripts of India, the two bytes of a letter can both look like plain
 * text. So such pairs count only if they read like words, or if no usual letter has these two bytes.
 */
function hidesWords(units: string, pairs: RegExp): boolean {
  for (const [, plain = ""] of units.matchAll(pairs)) {
    if (WORDS.test(plain) || UNUSUAL_LETTER.test(plain)) return true;
  }
  return false;
}

/** Passes over all other pairs, so that it never begins within a letter. */
const FOUR_PAIRS = /(?:..)*?((?:[\t\r\n -~]{2}){4,32})/gsy;
const TWO_PAIRS = /(?:..)*?((?:[\t\r\n -~]{2}){2,32})/gsy;
const WORDS = /^[A-Za-z ]+$/;
/** From U+2020 to U+4DFF, but for “•”, “…” and Japanese syllables. */
const UNUSUAL_LETTER = /^(?:..)*?(?:.[!-/1-M]|[^"&] )/s;

/** Not a few Japanese or Indian letters. */
function isPlainLine(units: string): boolean {
  return units !== "" && isPlain(units) && !/^(?:[A-~]0|.\t)+$/s.test(units);
}

/** Whether these are letters of two bytes, of any script, with the signs between them. */
function isWriting(units: string): boolean {
  return /^[\p{L}\p{M}\p{N}\p{P}\p{S}\p{Zs}\t]+$/u.test(
    Buffer.from(units, "latin1").toString("utf16le"),
  );
}

const CONTROLS = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/;

function isPlain(units: string): boolean {
  return !CONTROLS.test(units) && isUtf8(Buffer.from(units, "latin1"));
}

function isMostlyLatin(units: string): boolean {
  return units.length % 2 === 0 && latinLetters(units) * 4 > units.length;
}

/** How many letters of two bytes have a zero as the second one. */
function latinLetters(units: string): number {
  let count = 0;
  for (let at = 0; at < units.length; at += 2) {
    if (units[at] !== "\0" && units[at + 1] === "\0") count += 1;
  }
  return count;
}

/** Each line is decoded separately, because different programs may have written them. */
function textOfLines(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString();
  return bytes
    .toString("latin1")
    .split("\n")
    .map((line) => {
      const lineBytes = Buffer.from(line, "latin1");
      return isUtf8(lineBytes) ? lineBytes.toString() : windows1252Text(line);
    })
    .join("\n");
}
