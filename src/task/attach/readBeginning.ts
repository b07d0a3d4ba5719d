import { beginningOf } from "../../../common/lib/redaction.js";

/** Reads the first `limit` characters of a text file, and no more than necessary of a large one. */
export async function readBeginning(
  file: Blob,
  limit: number,
): Promise<{ text: string; truncated?: boolean }> {
  // In UTF-8, each UTF-16 code unit takes at most three bytes.
  const bytes = 3 * (limit + 1);
  const text = await file.slice(0, bytes).text();
  const isCut = text.length > limit || file.size > bytes;
  return isCut ? { text: beginningOf(text, limit), truncated: true } : { text };
}
