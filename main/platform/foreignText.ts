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

/**
 * Decodes a file that people and other programs also write, each part in the encoding of its
 * writer: UTF-8, UTF-16 from Windows PowerShell, or else Windows-1252. Otherwise its letters would
 * be lost with the next change.
 */
export function foreignTextOf(bytes: Buffer): string {
  if (!bytes.includes(0)) return textOfLines(bytes);
  const parts: string[] = [];
  const units = bytes.toString("latin1");
  for (let done = 0; done < bytes.length; ) {
    const start = placeOf(UTF16_START, units, done) ?? bytes.length;
    const end = endOfUtf16(units, start);
    parts.push(textOfLines(bytes.subarray(done, start)), bytes.toString("utf16le", start, end));
    done = end;
  }
  return parts.join("");
}

/** The same without the byte-order mark, for readers that don't pass over it, such as those of JSON. */
export function foreignTextWithoutMark(bytes: Buffer): string {
  return foreignTextOf(bytes).replace(/^\ufeff/, "");
}

/** A byte-order mark at the beginning, or two characters of two bytes each. */
const UTF16_START = /^\xff\xfe|[^\0]\0[^\0]\0/g;
/** A line's end in UTF-16, after which another program has added plain text. */
const UTF16_END = /\n\0(?=[\t\r\n -~]{16})/g;

function endOfUtf16(units: string, start: number): number {
  let line = placeOf(UTF16_END, units, start);
  // Within a character, the two bytes mean something else.
  while (line !== undefined && (line - start) % 2 !== 0) {
    line = placeOf(UTF16_END, units, line + 1);
  }
  return line === undefined ? units.length : line + 2;
}

function placeOf(pattern: RegExp, text: string, from: number): number | undefined {
  pattern.lastIndex = from;
  return pattern.exec(text)?.index;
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
