/** Adds a full stop if needed, so that another sentence can follow. */
export function endSentence(text: string): string {
  return text === "" || /[.!?…]$/.test(text) ? text : `${text}.`;
}
