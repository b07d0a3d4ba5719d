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
 * Decodes a file that people and other programs also write. Text that isn't valid UTF-8 is read as
 * Windows-1252, or its letters would be lost with the next change. Each line is decoded separately,
 * because different programs may have written them.
 */
export function foreignTextOf(bytes: Buffer): string {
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
