/**
 * As much of somebody's text as a thread keeps, since all projects share one storage. `rest` says
 * where it was cut.
 */
export function keptText(text: string, maxLength: number, rest: string): string {
  if (text.length <= maxLength) return text;
  const kept = text.slice(0, maxLength);
  const isCutInBlock = kept.split("```").length % 2 === 0;
  return `${kept}\n… ${rest}${isCutInBlock ? "\n```" : ""}`;
}
