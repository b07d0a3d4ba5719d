/** The text in the forms in which a return may say it: "replace jQuery" also as "replaced jQuery". */
export function asReported(text: string): string[] {
  const [, verb = text, rest = ""] = /^(\w+)(.*)$/s.exec(text) ?? [];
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
