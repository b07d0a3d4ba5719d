/**
 * Shortens a text for the thread, at the end of a line if possible. If something was left out, the
 * result contains `rest`, which says where to find it.
 */
export function keptText(
  text: string,
  maxLength: number,
  rest: string,
): { body: string; rest?: string } {
  if (text.length <= maxLength) return { body: text };
  const lineEnd = text.lastIndexOf("\n", maxLength);
  const body = text.slice(0, lineEnd > maxLength / 2 ? lineEnd : maxLength);
  const isCutInBlock = body.split("```").length % 2 === 0;
  return { body: isCutInBlock ? `${body}\n\`\`\`` : body, rest };
}
