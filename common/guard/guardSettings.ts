import type { GuardChoice } from "./guardRuleControls.js";

/** What a board's guard settings file makes of each rule, as the guard program reads it. */
export interface GuardSettingsView {
  /** An unreadable file shows the defaults here; the guard then asks before every operation. */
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
  /** Some number would change if the file were written anew, so it can't be changed from here. */
  | "inexact_numbers";

export interface CustomGuardRule {
  id: string;
  title: string;
  /** The rule's own decision. */
  default: "ask" | "deny";
  /** What applies now. */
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
      /** SHA-256 of the file's bytes; null when there is no readable file. */
      digest: string | null;
      /** The file is there and can't be read. */
      readError?: string;
      /** The rules that changes on the board's record name; null when it can't be verified. */
      recordedRules: string[] | null;
    } & GuardSettingsView)
  | { ok: false; message: string };

export interface GuardRulesChangeRequest {
  boardFolderPath: string;
  changes: GuardRuleChange[];
  /** The `digest` of the read that the change was made on. */
  baseDigest: string | null;
}

/** Why a set of changes can't be made to the file. */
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
      /** Null when the file was saved but the board's record didn't take the change. */
      chainPosition: number | null;
      warning?: string;
      /** Why the change isn't on the record. */
      notRecorded?: string;
    }
  | { ok: false; reason: GuardRulesRefusal; message: string; read?: GuardRulesRead };
