import { isUtf8 } from "node:buffer";
import { windows1252Text } from "../../common/lib/windows1252.js";
import { readRegularFileUpTo } from "./regularFiles.js";

/** Such files are a few kilobytes. One that an agent blew up must not take all memory. */
export const FOREIGN_TEXT_MAX_BYTES = 16 * 1024 * 1024;

/** A leading byte order mark stays in the text. */
export async function readForeignText(file: string): Promise<string> {
  return foreignTextOf(await readRegularFileUpTo(file, FOREIGN_TEXT_MAX_BYTES));
}

/**
 * The text of a file that people and other programs write too. What isn't UTF-8 is read as
 * Windows-1252: read as UTF-8, its letters would be lost for good with the next change. One line may
 * be written by one program and the next by another.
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
