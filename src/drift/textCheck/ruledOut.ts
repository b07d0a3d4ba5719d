/** What a recorded decision rules out, and what of it is looked for in returns. */
import type { CanonDecision } from "../../../common/board/canon.js";
import { SIGNAL_MARKER } from "../../../common/board/packet/signalBlock.js";
import { isTestableDontDo } from "./dontDo.js";
import { type RuledOut, ruledOutByRule } from "./standingRule.js";
import { isWorkReport } from "./workReports.js";

function ruledOutBy({ origin, decisionText, alternatives }: CanonDecision): RuledOut {
  const isRule = origin === "authored" && alternatives.length === 0;
  return isRule ? ruledOutByRule(decisionText) : { alternatives };
}

/**
 * The others of a chosen direction are what agents said of their work. Where that is only how it went,
 * every later return says the same. Earlier builds also kept a line of markup or of a signal block.
 */
export function soughtIn(decision: CanonDecision): RuledOut {
  const ruledOut = ruledOutBy(decision);
  if (decision.origin !== "choose") return ruledOut;
  const isDirection = (text: string) => !isWorkReport(text) && !NO_SENTENCE_RE.test(text);
  return { alternatives: ruledOut.alternatives.filter(isDirection) };
}

const NO_SENTENCE_RE = new RegExp(`^(?:<|${SIGNAL_MARKER})`, "i");

export function ruledOutTexts(decision: CanonDecision): string[] {
  return textsOf(ruledOutBy(decision));
}

/** Those that are long enough to be found in a return without finding everything. */
export function testableTexts(decision: CanonDecision): string[] {
  return textsOf(soughtIn(decision)).filter(isTestableDontDo);
}

export function isTestableDecision(decision: CanonDecision): boolean {
  return testableTexts(decision).length > 0;
}

function textsOf({ alternatives, act }: RuledOut): string[] {
  return act ? [...alternatives, act] : [...alternatives];
}
