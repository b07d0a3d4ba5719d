import { expect, it } from "vitest";
import { GUARD_RULES, type GuardChoice } from "../../common/guard/guardRuleControls.js";
import {
  formerFloorState,
  type GuardSettingsRead,
  guardRowActions,
  guardRulesEditable,
  guardRulesSummary,
  guardRuleTitle,
  offMeansForSet,
} from "./guardRules.js";

function readOf(
  choices: Record<string, GuardChoice> = {},
  fields: Partial<GuardSettingsRead> = {},
): GuardSettingsRead {
  const shipped = Object.fromEntries(GUARD_RULES.map((rule) => [rule.id, rule.default]));
  return {
    ok: true,
    state: "ok",
    problems: [],
    settings: { ...shipped, ...choices },
    custom: [],
    filePath: "/board/.tavrin/guard.json",
    digest: null,
    recordedRules: [],
    unconfirmed: [],
    ...fields,
  };
}

const own = {
  id: "constructor",
  title: "No constructors",
  default: "deny",
  choice: "off",
} as const;

it("explains what switching off several rules allows, without repeating a sentence", () => {
  expect(offMeansForSet(["record.rewrite", "guard.controls"], readOf())).toEqual([
    "Agents' file tools can then write into this board's record, guard.json included: its history, the files that anchor it, and these settings.",
    "Agents can then change these guard settings themselves, including switching any rule off.",
  ]);
  expect(offMeansForSet(["git.clean", "constructor"], readOf())).toHaveLength(1);
});

it.each([
  ["deny", "git.reset_hard", [], { "git.reset_hard": "deny" }, ["off"], ["ask"]],
  ["deny", "git.reset_hard", [], { "git.reset_hard": "ask" }, ["off"], undefined],
  ["ask", "git.clean", [], {}, ["off"], undefined],
  ["ask", "git.clean", [], { "git.clean": "off" }, undefined, undefined],
  ["deny", "os.destructive", ["git.clean"], {}, ["off", "off"], ["ask"]],
  // An editor can't be asked about bypassing its own rules, and no setting changes how the guard
  // handles its own failures.
  ["deny", "acp.bypass_mode", ["os.destructive"], {}, ["off", "off"], undefined],
  ["ask", "guard.timeout", [], {}, undefined, undefined],
  ["deny", "git.clean", ["gone"], {}, undefined, undefined],
] as const)(
  "after the decision %s by %s and %j with the settings %j, offers %j or %j",
  (...[decision, rule, also, choices, allow, ask]) => {
    const actions = guardRowActions({ decision, rule, also: [...also] }, readOf(choices));
    expect(actions.allow?.map(({ choice }) => choice)).toEqual(allow);
    expect(actions.askInstead?.map(({ choice }) => choice)).toEqual(ask);
    const damaged = readOf(choices, { problems: ["inexact_numbers"] });
    expect(guardRowActions({ decision, rule, also: [...also] }, damaged)).toEqual({});
  },
);

it("counts changed rules, and uses the names of a board's own rules", () => {
  expect(guardRulesSummary(readOf())).toBe("Every rule (26): all as shipped");
  const read = readOf({ "git.clean": "deny" }, { custom: [own] });
  expect(guardRulesSummary(read)).toBe("Every rule (27): 2 not as shipped");
  expect(
    ["constructor", "guard.timeout", "toString"].map((id) => guardRuleTitle(id, read)),
  ).toEqual(["No constructors", "this command is too complex to check in time", "toString"]);
  expect(guardRulesEditable(readOf({}, { problems: ["rules_not_a_list"] }))).toBe(true);
});

it("warns about protections that are off unless the record shows who switched them off", () => {
  const off = { "record.rewrite": "off", "custom.invalid": "off" } as const;
  const stateOf = (recordedRules: string[] | null) =>
    formerFloorState(readOf(off, { recordedRules }));
  expect(stateOf(["custom.invalid"])).toEqual({ ids: ["record.rewrite"], recordChecked: true });
  expect(stateOf(null)).toMatchObject({
    ids: ["record.rewrite", "custom.invalid"],
    recordChecked: false,
  });
});
