/**
 * What a return comes to, in one sentence. When the operator chooses the return as his direction, this
 * sentence is his recorded decision, and every later agent gets it.
 */
import { passagesIn } from "../../common/board/packet/passages.js";
import { parseSignalPayloads } from "../../common/board/packet/signalPayloads.js";
import { singleLine } from "../../common/board/signalText.js";
import { displayText } from "../../common/lib/displayText.js";
import { isWorkReport } from "../drift/textCheck/workReports.js";
import { stripTerminalEscapes } from "../lib/redaction.js";

const SUMMARY_CHARS = 140;

/**
 * The signal's verdict, or else the first sentence. One that only says "Done" stands back behind the
 * next. Nothing: the return is all code, markup or data.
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
/** Of one paragraph: no sentence is longer, and an endless line costs nothing. */
const SEARCHED_CHARS = 2000;

function* candidatesIn(text: string): Generator<string> {
  const verdicts = parseSignalPayloads(text).flatMap(({ payload }) => payload.get("verdict") ?? []);
  const passages = passagesIn(text).toSorted((a, b) => Number(a.isHeading) - Number(b.isHeading));
  for (const words of [...verdicts.slice(0, 1), ...passages.map((passage) => passage.words)]) {
    for (const { segment } of SENTENCES.segment(words.slice(0, SEARCHED_CHARS))) {
      const sentence = displayText(singleLine(segment));
      // "Here it is:" leads to something that isn't a sentence.
      if (sentence !== "" && !sentence.endsWith(":")) yield sentence;
    }
  }
}
