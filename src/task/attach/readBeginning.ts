import { beginningOf } from "../../../common/lib/redaction.js";

/** The first `limit` characters of a text file. No more of it is read, however large it is. */
export async function readBeginning(
  file: Blob,
  limit: number,
): Promise<{ text: string; truncated?: boolean }> {
  // A character takes at most three bytes; two that belong together take four.
  const bytes = 3 * (limit + 1);
  const text = await file.slice(0, bytes).text();
  const isCut = text.length > limit || file.size > bytes;
  return isCut ? { text: beginningOf(text, limit), truncated: true } : { text };
}
