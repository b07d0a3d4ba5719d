/** What a recorded decision rules out, and which parts of it are searched for in returns. */
import type { CanonDecision } from "../../../common/board/canon.js";
import { SIGNAL_MARKER } from "../../../common/board/packet/signalBlock.js";
import { isTestableDontDo } from "./dontDo.js";
import { type RuledOut, ruledOutByRule } from "./standingRule.js";
import { isWorkReport } from "./workReports.js";

function ruledOutBy({ origin, decisionText, alternatives }: CanonDecision): RuledOut {
  const isRule = origin === "authored" && alternatives.length === 0;
  return isRule ? ruledOutByRule(decisionText) : { alternatives };
}

export function soughtIn(decision: CanonDecision): RuledOut {
  const ruledOut = ruledOutBy(decision);
  return decision.origin === "choose" ? { alternatives: rejectedDirections(decision) } : ruledOut;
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

export function ruledOutTexts(decision: CanonDecision): string[] {
  return textsOf(ruledOutBy(decision));
}

/** The texts that are long enough to be searched for without matching nearly everything. */
export function testableTexts(decision: CanonDecision): string[] {
  return textsOf(soughtIn(decision)).filter(isTestableDontDo);
}

export function isTestableDecision(decision: CanonDecision): boolean {
  return testableTexts(decision).length > 0;
}

function textsOf({ alternatives, act }: RuledOut): string[] {
  return act ? [...alternatives, act] : [...alternatives];
}
