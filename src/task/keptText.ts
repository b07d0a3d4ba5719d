/**
 * As much of somebody's text as a thread keeps: whole lines, unless one of them alone is too long.
 * `rest` tells where the others are, and is answered only when there are any.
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
