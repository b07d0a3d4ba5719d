import { singleLine } from "../board/signalText.js";

const NAMED_FILES = 5;

/** Names of files for a sentence. Agents name files as they like, also with line breaks. */
export function namesInWords(names: readonly string[]): string {
  const named = names.slice(0, NAMED_FILES).map(singleLine).join(", ");
  const left = names.length - NAMED_FILES;
  return left > 0 ? `${named} and ${left} more` : named;
}
