/**
 * Reads standing rules as the operator types them, such as "Never push to the main branch
 * directly". What they forbid isn't stored but read from the text each time.
 */
import { dontDoAlternatives } from "./dontDo.js";
import { PROHIBITION_RE, splitDecisionAlternatives, startsWithLimit } from "./typedDecisions.js";

export interface RuledOut {
  alternatives: readonly string[];
  /** What the rule forbids, such as "push to the main branch directly". */
  act?: string;
}

export function ruledOutByRule(rule: string): RuledOut {
  const dontDo = dontDoAlternatives(rule);
  if (dontDo.length > 0) return { alternatives: dontDo };
  const said = PROHIBITION_RE.exec(rule);
  // Splits only the text before the prohibition: "Never merge instead of rebasing" doesn't rule out
  // rebasing.
  const { alternatives } = splitDecisionAlternatives(rule.slice(0, said?.index));
  const clause = said && rule.slice(said.index + said[0].length);
  if (!clause || startsWithLimit(clause)) return { alternatives };
  return { alternatives, act: clause.slice(0, ACT_END_RE.exec(clause)?.index).trim() };
}

/** The act ends where the rule gives its reason or forbids a second thing. */
const ACT_END_RE = /[.,;:!?](?=\s|$)|\s(?:[-–—(]|(?:or|nor|and|but|because|since)\s)/;

/** The act in the forms that a report would use, such as "pushed to the main branch directly". */
export function actAsReported(act: string): string[] {
  const [, verb = act, rest = ""] = /^(\w+)(.*)$/s.exec(act) ?? [];
  return [...new Set([verb, ...formsOf(verb.toLowerCase())])].map((form) => form + rest);
}

const IRREGULAR: readonly (readonly [RegExp, ...string[]])[] = [
  [/write$/, "wrote", "written"],
  [/build$/, "built"],
  [/run$/, "ran"],
  [/make$/, "made"],
  [/take$/, "took", "taken"],
  [/break$/, "broke", "broken"],
  [/send$/, "sent"],
  [/keep$/, "kept"],
  [/leave$/, "left"],
  [/give$/, "gave", "given"],
  [/hide$/, "hid", "hidden"],
  [/put$/, "put"],
  [/begin$/, "began", "begun"],
  [/bring$/, "brought"],
  [/buy$/, "bought"],
  [/choose$/, "chose", "chosen"],
  [/do$/, "did", "done"],
  [/get$/, "got"],
  [/pay$/, "paid"],
  [/spend$/, "spent"],
  [/throw$/, "threw", "thrown"],
];

/** Some forms don't exist, such as "openned". They do no harm, because nobody writes them. */
function formsOf(verb: string): string[] {
  const stem = verb.replace(/e$/, "");
  const past = verb.replace(/([^aeiou])y$/, "$1i").replace(/e$/, "");
  const doubled = /[^aeiou][aeiou][bdglmnprt]$/.test(verb) ? verb + verb.slice(-1) : stem;
  const irregular = IRREGULAR.flatMap(([ending, ...forms]) =>
    ending.test(verb) ? forms.map((form) => verb.replace(ending, form)) : [],
  );
  const present = /(?:[sxz]|[cs]h)$/.test(verb) ? `${verb}es` : `${verb}s`;
  return [`${past}ed`, `${doubled}ed`, `${stem}ing`, `${doubled}ing`, present, ...irregular];
}
