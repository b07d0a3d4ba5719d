/** What a recorded decision rules out, and which parts of it are searched for in returns. */
import type { CanonDecision } from "../../../common/board/canon.js";
import { SIGNAL_MARKER } from "../../../common/board/packet/signalBlock.js";
import { dontDoAlternatives, isTestableDontDo } from "./dontDo.js";
import { splitTypedLine } from "./typedDecisions.js";
import { isWorkReport } from "./workReports.js";

/** Nothing for a rule such as "Never push to main": a return that mentions it may well keep it. */
export function ruledOutTexts(decision: CanonDecision): readonly string[] {
  const { decisionText, alternatives, origin } = decision;
  if (alternatives.length > 0) return alternatives;
  const dontDo = dontDoAlternatives(decisionText);
  // The operator writes such a rule as one text.
  const isTyped = dontDo.length === 0 && origin === "authored";
  return isTyped ? splitTypedLine(decisionText).alternatives : dontDo;
}

export function soughtIn(decision: CanonDecision): readonly string[] {
  return decision.origin === "choose" ? rejectedDirections(decision) : ruledOutTexts(decision);
}

/**
 * When the operator chose one proposal, the rejected ones are texts in which agents describe their
 * work. Those that only report progress are left out, because every later return says the same. So
 * are names such as "Kimi's design", which tell nobody what was rejected, and lines of markup or
 * signal blocks, which earlier versions stored.
 */
export function rejectedDirections({ origin, alternatives }: CanonDecision): readonly string[] {
  if (origin !== "choose") return alternatives;
  return alternatives.filter(
    (text) => !isWorkReport(text) && !NAME_RE.test(text) && !NO_SENTENCE_RE.test(text),
  );
}

/** The name of a result without a description of its own. */
const NAME_RE =
  /^\S+(?: \S+){0,2}['’]s (?:note|code|report|preview|design|document|data|decision)$/i;

const NO_SENTENCE_RE = new RegExp(`^(?:<|${SIGNAL_MARKER})`, "i");

/** Whether anything of it is long enough to be searched for without matching nearly everything. */
export function isTestableDecision(decision: CanonDecision): boolean {
  return soughtIn(decision).some(isTestableDontDo);
}
