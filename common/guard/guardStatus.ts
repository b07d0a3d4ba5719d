/** What is known of the command guard that stands before a coding agent's tool calls. */

/** One of several guards, and the tools it watches as the settings name them. */
export interface GuardCoverage {
  program: string;
  matchers: string[];
}

/**
 * How the guard is set up in the coding agent's settings. Each state carries what is needed to say
 * what to do. Only `configured` lets a guard program be started, and even that proves nothing yet.
 */
export type GuardSetup =
  /** The guard's own program lies where no hook command can name it; `userFolder` is to blame. */
  | { state: "program-path-unusable"; program: string; problem: string; userFolder: string | null }
  /** No board is connected. */
  | { state: "no-record" }
  | { state: "record-path-unusable"; board: string; problem: string }
  /** The coding agent reads its settings from another folder. */
  | { state: "other-config"; configDir: string }
  | { state: "not-installed" }
  /** The settings file can't be read. */
  | { state: "unreadable"; detail: string }
  /** The settings turn every hook off. */
  | { state: "hooks-off"; settingsPath: string }
  /** Several guards run on the same tool calls. */
  | { state: "two-guards"; programs: string[] }
  /** Several run, each on tools that the others never watch. */
  | { state: "split-guards"; guards: GuardCoverage[] }
  /** Several run, and nobody can tell whether they meet. */
  | { state: "overlap-unknown"; guards: GuardCoverage[] }
  /** The entry isn't in the form that Connect writes. */
  | { state: "unrecognised"; detail: string }
  /** The guard runs from another installed copy; `helper` could replace it. */
  | {
      state: "other-copy";
      program: string;
      helper: string | null;
      board: string;
      unreachable?: true;
    }
  /** `elsewhere`: it belongs to another copy. `missing`: parts of this one's program are gone. */
  | { state: "program-missing"; program: string; elsewhere?: true; missing?: string[] }
  /** A program that this application didn't install. */
  | { state: "foreign-program"; program: string }
  | { state: "program-blocked"; program: string; detail: string }
  /** The guard records to another board, or names none. */
  | { state: "other-record"; hookBoard: string | null }
  /** This application's guard, in a form of an earlier version. */
  | {
      state: "older-form";
      program: string;
      board: string;
      detail: string;
      cause: "shell" | "connect-program";
    }
  /** Set up, beside entries of copies that are gone. */
  | { state: "stale-entry"; program: string; board: string; dead: string[] }
  | ConfiguredGuard;

export interface ConfiguredGuard {
  state: "configured";
  program: string;
  /** The program is the connection helper, which runs the guard through its `hook` word. */
  multiplexed: boolean;
  board: string;
  /** Why the helper stands in: these parts of the guard's own program are missing. */
  viaHelper?: string[];
}

/** The set-up, with `configured` put to the test: installed means that the guard answered. */
export type GuardInstallState =
  | Exclude<GuardSetup, ConfiguredGuard>
  | (Omit<ConfiguredGuard, "state"> & { state: "installed" })
  | { state: "did-not-answer"; program: string; detail: string };

export interface RecentGuardStatus {
  install: GuardInstallState;
  /** When the check began, in milliseconds. */
  checkedAt: number;
}

/** The guard's judgement of one command. */
export type GuardCheckVerdict =
  | { decision: "allowed" }
  | {
      decision: "deny" | "ask";
      title: string;
      why: string;
      rule: string;
      /** Further rules that the command trips. */
      also: string[];
    };

/** What became of asking a guard program. */
export type GuardAnswer =
  | { ok: true; verdict: GuardCheckVerdict }
  | { ok: false; reason: "program-missing"; program: string }
  | { ok: false; reason: "program-blocked"; program: string; detail: string }
  | { ok: false; reason: "timeout" }
  | { ok: false; reason: "failed"; detail: string }
  | { ok: false; reason: "unreadable-answer"; raw: string };

/** The example is only judged, never run. Without a configured guard nobody was asked. */
export type GuardDryRunResult = { example: string } & (
  | GuardAnswer
  | { ok: false; reason: "not-ready"; install: GuardSetup }
);
