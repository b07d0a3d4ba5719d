/*
 * These tests pin down how the text of a settings file turns into rule settings, and how a change
 * turns into new text. They work on bytes in memory, without a board or a disk. The reading half
 * covers precedence between keys, the board's own rules and files that can't be read. The changing
 * half expects the smallest edit that gives the chosen setting, with all other content preserved,
 * or a refusal with its reason.
 */
import { describe, expect, it } from "vitest";
import type { GuardChoice } from "../../common/guard/guardRuleControls.js";
import { measureProcessorTime } from "../../common/lib/testing/processorTime.js";
import { applyGuardChanges, readGuardSettings } from "./guardSettingsFile.js";

const bytes = (text: string) => Buffer.from(text);
/**
 * A string is passed on as raw text, for contents that JSON.stringify can't produce, such as NaN
 * or a byte order mark.
 */
const view = (content: object | string) =>
  readGuardSettings(bytes(typeof content === "string" ? content : JSON.stringify(content)));

type Change = [rule: string, choice: GuardChoice];
const apply = (text: string | undefined, ...changes: Change[]) =>
  applyGuardChanges(
    text === undefined ? undefined : bytes(text),
    changes.map(([rule, choice]) => ({ rule, choice })),
  );
/** The content of the changed file. */
const changed = (text: string | undefined, ...changes: Change[]) => {
  // A refusal is returned as it is, so a failed comparison shows the reason instead of a parse
  // error.
  const applied = apply(text, ...changes);
  return applied.ok ? JSON.parse(applied.text) : applied;
};

describe("what a file makes of the rules", () => {
  // `disabled` wins over `decisions`. Letter case in an answer is ignored, but "off" isn't an
  // answer there, so os.power stays at "ask". A decision for git.history_rewrite also applies to
  // git.worktree_force_remove unless that rule has its own. Only the value true lifts
  // acp.bypass_mode; the text "yes" leaves it at "deny".
  it.each<[object, Record<string, GuardChoice>]>([
    [{ disabled: ["git.clean"], decisions: { "git.clean": "deny" } }, { "git.clean": "off" }],
    [
      { decisions: { "git.clean": "DENY", "os.power": "off" } },
      { "git.clean": "deny", "os.power": "ask" },
    ],
    [{ decisions: { "git.history_rewrite": "deny" } }, { "git.worktree_force_remove": "deny" }],
    [
      { decisions: { "git.history_rewrite": "deny", "git.worktree_force_remove": "ask" } },
      { "git.worktree_force_remove": "ask" },
    ],
    [{ acpAllowBypassModes: true }, { "acp.bypass_mode": "off" }],
    [
      { acpAllowBypassModes: "yes", decisions: { "acp.bypass_mode": "ask" } },
      { "acp.bypass_mode": "deny" },
    ],
  ])("%j", (file, settings) => {
    expect(view(file).settings).toMatchObject(settings);
  });

  it("reads a rule with an extremely long name quickly", () => {
    const spent = measureProcessorTime();
    // The spaces lie between two letters, so they can't be trimmed. A pattern that searches for
    // trailing blanks could retry from each of the 100,000 positions and take quadratic time.
    view({ rules: [{ id: `a${" ".repeat(100_000)}a`, patterns: ["x"] }] });
    expect(spent()).toBeLessThan(1000);
  });

  it("lists the board's own rules as the guard program takes them", () => {
    const patterns = ["x"];
    // U+0085 and U+00A0 are stripped from an id but U+FEFF is kept, which differs from
    // JavaScript's own `trim`. The second "own" is therefore a duplicate and drops out, while the
    // one with U+FEFF is a rule of its own. The id of a built-in rule, blank patterns and a
    // decision of 1 drop out too, whereas a decision of 0 counts as none.
    const rules = [
      { id: "\u0085own\u00a0", patterns, decision: "Deny", title: "Own" },
      { id: "\ufeffown", patterns },
      { id: "own", patterns },
      { id: "git.clean", patterns },
      { id: "blank", patterns: [" ", 5] },
      { id: "odd", patterns, decision: 1 },
      { id: "5", patterns, decision: 0 },
      { id: "True", patterns },
      "text",
    ];
    // Entries in `disabled` are compared as text, so the number 5 turns off the rule "5" and the
    // value true turns off "True".
    const { custom, problems } = view({ rules, disabled: [5, true], decisions: { own: "ask" } });
    expect(problems).toEqual(["rule_broken"]);
    expect(custom).toEqual([
      { id: "own", title: "Own", default: "deny", choice: "ask" },
      { id: "\ufeffown", title: "\ufeffown", default: "ask", choice: "ask" },
      { id: "5", title: "5", default: "ask", choice: "off" },
      { id: "True", title: "True", default: "ask", choice: "off" },
    ]);
  });

  it.each([
    ["a byte order mark", "\ufeff{}"],
    ["a list", "[]"],
    ["a number that JSON lacks", '{"a":NaN}'],
    ["501 levels", `${'{"a":'.repeat(501)}0${"}".repeat(501)}`],
  ])("can't read %s", (_case, text) => {
    // An unreadable file yields the default settings for display, but a change is refused rather
    // than built on those defaults.
    expect(view(text)).toMatchObject({ state: "unreadable", settings: { "git.clean": "ask" } });
    expect(apply(text, ["git.clean", "deny"])).toEqual({ ok: false, reason: "unreadable" });
  });

  it("names what keeps it from being changed", () => {
    expect(view({ disabled: null, decisions: [], rules: 5 }).problems).toEqual([
      "disabled_not_a_list",
      "decisions_not_an_object",
      "rules_not_a_list",
    ]);
    // The byte 0xFF between the braces can't occur in UTF-8, so the file is rejected instead of
    // being decoded with a replacement character.
    expect(readGuardSettings(Buffer.from([0x7b, 0xff, 0x7d])).state).toBe("unreadable");
  });
});

describe("a change", () => {
  // Choosing a default removes the entry instead of writing it, and a list or object that becomes
  // empty goes as well. Setting git.history_rewrite back to "ask" writes out the "deny" that
  // git.worktree_force_remove had been taking from it. Every repetition of a rule in `disabled` is
  // removed, but foreign values such as 5 stay.
  it.each<[string | undefined, Change[], object]>([
    [undefined, [["git.clean", "deny"]], { decisions: { "git.clean": "deny" } }],
    [undefined, [["git.clean", "ask"]], {}],
    // The rule that was split off keeps its effect, in whichever order the two are changed.
    [
      '{"decisions":{"git.history_rewrite":"deny"}}',
      [["git.history_rewrite", "ask"]],
      { decisions: { "git.worktree_force_remove": "deny" } },
    ],
    [
      undefined,
      [["git.history_rewrite", "deny"]],
      { decisions: { "git.history_rewrite": "deny", "git.worktree_force_remove": "ask" } },
    ],
    [
      undefined,
      [
        ["git.worktree_force_remove", "ask"],
        ["git.history_rewrite", "deny"],
      ],
      { decisions: { "git.history_rewrite": "deny", "git.worktree_force_remove": "ask" } },
    ],
    [
      '{"disabled":["git.clean",5,"git.clean",true],"decisions":{}}',
      [["git.clean", "ask"]],
      { disabled: [5, true] },
    ],
    ['{"acpAllowBypassModes":true,"x":1}', [["acp.bypass_mode", "deny"]], { x: 1 }],
    [
      '{"rules":[{"id":" own ","patterns":["x"]}]}',
      [["own", "off"]],
      { rules: [{ id: " own ", patterns: ["x"] }], disabled: ["own"] },
    ],
  ])("of %s by %j", (text, changes, result) => {
    expect(changed(text, ...changes)).toEqual(result);
  });

  it("leaves everything else in its place", () => {
    // Chosen to break a plain parse and rewrite: JavaScript objects would list the key "2" before
    // "10", and assigning to `__proto__` sets a prototype instead of a member. The lone surrogate
    // and the control character must stay escaped.
    const text = `{
  "10": {
    "b": [],
    "2": {}
  },
  "__proto__": {
    "x": "\\ud800 ü \\u0001"
  },
  "decisions": {
    "later": "x",
    "os.power": "deny"
  },
  "2": [
    0.5,
    1e+21,
    null
  ]
}
`;
    const applied = apply(text, ["os.power", "ask"]);
    expect(applied).toMatchObject({
      ok: true,
      text: text.replace('"later": "x",\n    "os.power": "deny"', '"later": "x"'),
    });
    expect(applied.ok && [...applied.from]).toEqual([["os.power", "deny"]]);
  });

  // JavaScript would write each of these differently: 1.0 becomes 1, 1e5 becomes 100000, and the
  // last one loses digits. The file above holds 1e+21, which comes back exactly as written and so
  // is accepted.
  it.each(["1.0", "1e5", "-0", "1e21", "12345678901234567890"])(
    "is refused beside the number %s",
    (number) => {
      const text = `{"other":["1.0",{"n":${number}}]}`;
      expect(view(text).problems).toEqual(["inexact_numbers"]);
      expect(apply(text, ["git.clean", "deny"])).toEqual({ ok: false, reason: "not_preserved" });
    },
  );

  // Every plain object inherits a member named "constructor", so a careless lookup would take it
  // for a known rule.
  it.each<[Change[], object]>([
    [[], { reason: "no_changes" }],
    [[["guard.error", "off"]], { reason: "fixed", rule: "guard.error" }],
    [[["constructor", "off"]], { reason: "unknown_rule", rule: "constructor" }],
    [[["acp.bypass_mode", "ask"]], { reason: "choice_not_offered", rule: "acp.bypass_mode" }],
  ])("is refused: %j", (changes, refusal) => {
    expect(apply("{}", ...changes)).toEqual({ ok: false, ...refusal });
  });

  it("takes the last choice for a rule that is named twice", () => {
    // `from` holds the setting in the file, "off", and not the "ask" that the first of the two
    // changes would have produced.
    const applied = apply('{"disabled":["os.power"]}', ["os.power", "ask"], ["os.power", "deny"]);
    expect(applied).toMatchObject({ ok: true, from: new Map([["os.power", "off"]]) });
  });
});
