/**
 * Summarizes a return in one sentence. If the operator chooses the return as the direction, this
 * sentence becomes a recorded decision that every later agent receives.
 */
import { passagesIn } from "../../../common/board/packet/passages.js";
import { parseSignalPayloads } from "../../../common/board/packet/signalPayloads.js";
import { displayText } from "../../../common/lib/displayText.js";
import { singleLine } from "../../../common/lib/signalText.js";
import { isWorkReport } from "../../drift/textCheck/workReports.js";
import { stripTerminalEscapes } from "../../lib/cleanOutput.js";

const SUMMARY_CHARS = 140;

/**
 * The signal's verdict, or otherwise the first sentence. Sentences that only report progress, such
 * as "Done", are used only if there is no other. Undefined if the return contains only code, markup
 * or data.
 */
export function returnSummary(body: string): string | undefined {
  const text = stripTerminalEscapes(body);
  if (text.trim() === "") return "(empty return)";
  let first: string | undefined;
  for (const sentence of candidatesIn(text)) {
    first ??= sentence;
    if (!isWorkReport(sentence)) return shortened(sentence);
  }
  return first && shortened(first);
}

function shortened(sentence: string): string {
  return sentence.length > SUMMARY_CHARS
    ? `${sentence.slice(0, SUMMARY_CHARS - 1).trimEnd()}…`
    : sentence;
}

const SENTENCES = new Intl.Segmenter("en", { granularity: "sentence" });
/**
 * How much of a paragraph is searched. No sentence is longer, and this keeps endless lines cheap.
 */
const SEARCHED_CHARS = 2000;

function* candidatesIn(text: string): Generator<string> {
  const verdicts = parseSignalPayloads(text).flatMap(({ payload }) => payload.get("verdict") ?? []);
  const passages = passagesIn(text).toSorted((a, b) => Number(a.isHeading) - Number(b.isHeading));
  for (const words of [...verdicts.slice(0, 1), ...passages.map((passage) => passage.words)]) {
    for (const { segment } of SENTENCES.segment(words.slice(0, SEARCHED_CHARS))) {
      const sentence = displayText(singleLine(segment));
      // A sentence like "Here it is:" only introduces something else.
      if (sentence !== "" && !sentence.endsWith(":")) yield sentence;
    }
  }
}
