import type { GuardChoice } from "./guardRuleControls.js";

/** The effect of a board's guard settings file on each rule. */
export interface GuardSettingsView {
  /**
   * With an unreadable file the defaults are shown here, and the guard asks before every operation.
   */
  state: "absent" | "ok" | "unreadable";
  problems: GuardSettingsProblem[];
  /** By rule id, for every rule of the catalogue. */
  settings: Record<string, GuardChoice>;
  /** The board's own rules, in the file's order. */
  custom: CustomGuardRule[];
}

export type GuardSettingsProblem =
  | "disabled_not_a_list"
  | "decisions_not_an_object"
  | "rules_not_a_list"
  | "rule_broken"
  /** Rewriting the file would change a number in it, so it can't be edited from the page. */
  | "inexact_numbers";

export interface CustomGuardRule {
  id: string;
  title: string;
  /** The decision that the rule itself names. */
  default: "ask" | "deny";
  /** The decision that applies now. */
  choice: GuardChoice;
}

export interface GuardRuleChange {
  rule: string;
  choice: GuardChoice;
}

export type GuardRulesRead =
  | ({
      ok: true;
      filePath: string;
      /** SHA-256 of the file's bytes. Null when there is no readable file. */
      digest: string | null;
      /** Set when the file exists but can't be read. */
      readError?: string;
      /** Rules that the board's record names as changed. Null when the record can't be verified. */
      recordedRules: string[] | null;
      /**
       * Choices in the file that are milder than the rules as shipped, and that this operator hasn't
       * made. They don't count, so `settings` shows these rules as shipped.
       */
      unconfirmed: GuardRuleChange[];
    } & GuardSettingsView)
  | { ok: false; message: string };

export interface GuardRulesChangeRequest {
  boardFolderPath: string;
  changes: GuardRuleChange[];
  /** The `digest` of the settings that the operator changed. */
  baseDigest: string | null;
}

/** Why the file can't be changed as asked. */
export type GuardChangeRefusal =
  | "no_changes"
  | "unreadable"
  | "disabled_not_a_list"
  | "decisions_not_an_object"
  | "not_preserved"
  | "fixed"
  | "unknown_rule"
  | "choice_not_offered";

export type GuardRulesRefusal =
  GuardChangeRefusal | "invalid" | "board" | "changed" | "write_failed";

export type GuardRulesSaveResult =
  | {
      ok: true;
      read: GuardRulesRead;
      /** Null when the file was saved but the change couldn't be put on the record. */
      chainPosition: number | null;
      warning?: string;
      /** Why the change isn't on the record. */
      notRecorded?: string;
    }
  | { ok: false; reason: GuardRulesRefusal; message: string; read?: GuardRulesRead };
