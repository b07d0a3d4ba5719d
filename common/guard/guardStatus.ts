/** The state of the command guard, which judges a coding agent's tool calls before they run. */

/** One of several guards, with the tools that it watches as the settings name them. */
export interface GuardCoverage {
  program: string;
  matchers: string[];
}

/**
 * How the guard is set up in the coding agent's settings. Each state carries what the page needs to
 * suggest a fix. A guard program is started only when the state is `configured`, which doesn't yet
 * prove that it works.
 */
export type GuardSetup =
  /**
   * The guard's program lies at a path that no hook command can contain. `userFolder` is the part
   * that causes it.
   */
  | { state: "program-path-unusable"; program: string; problem: string; userFolder: string | null }
  /** No board is connected. */
  | { state: "no-record" }
  | { state: "record-path-unusable"; board: string; problem: string }
  /** The coding agent reads its settings from a different folder in each project. */
  | { state: "other-config"; configDir: string }
  | { state: "not-installed" }
  /**
   * The settings file can't be read. `ignored` means that it isn't valid JSON, so the coding agent
   * ignores all of it.
   */
  | { state: "unreadable"; detail: string; ignored?: true }
  /** The settings switch off every hook. */
  | { state: "hooks-off"; settingsPath: string }
  /** Several guards watch the same tools. */
  | { state: "two-guards"; programs: string[] }
  /** Several guards are set up, each for tools that the others don't watch. */
  | { state: "split-guards"; guards: GuardCoverage[] }
  /** Several guards are set up, and it isn't clear whether they watch the same tools. */
  | { state: "overlap-unknown"; guards: GuardCoverage[] }
  /** The entry doesn't have the form that Connect writes. */
  | { state: "unrecognised"; detail: string }
  /** The guard belongs to another installed copy. `helper` can replace it. */
  | {
      state: "other-copy";
      program: string;
      helper: string | null;
      board: string;
      unreachable?: true;
    }
  /**
   * `elsewhere` means that the program belongs to another copy. `missing` lists files of this
   * copy's program that are gone.
   */
  | { state: "program-missing"; program: string; elsewhere?: true; missing?: string[] }
  /** A program that this application didn't install. */
  | { state: "foreign-program"; program: string }
  | { state: "program-blocked"; program: string; detail: string }
  /** The guard records to another board, or to none. */
  | { state: "other-record"; hookBoard: string | null }
  /** This application's guard, in the form that an earlier version wrote. */
  | {
      state: "older-form";
      program: string;
      board: string;
      detail: string;
      cause: "shell" | "connect-program";
    }
  /** The guard is set up, but next to entries of copies that no longer exist. */
  | { state: "stale-entry"; program: string; board: string; dead: string[] }
  | ConfiguredGuard;

export interface ConfiguredGuard {
  state: "configured";
  program: string;
  /** The program is the connection helper, which acts as the guard when called with `hook`. */
  multiplexed: boolean;
  board: string;
  /** Files of the guard's own program that are missing, so that the helper stands in. */
  viaHelper?: string[];
}

/** The state after testing a configured guard: `installed` means that it answered. */
export type GuardInstallState =
  | Exclude<GuardSetup, ConfiguredGuard>
  | (Omit<ConfiguredGuard, "state"> & { state: "installed" })
  | { state: "did-not-answer"; program: string; detail: string };

export interface RecentGuardStatus {
  install: GuardInstallState;
  /** When the check began, in milliseconds. */
  checkedAt: number;
}

/** The guard's decision on one command. */
export type GuardCheckVerdict =
  | { decision: "allowed" }
  | {
      decision: "deny" | "ask";
      title: string;
      why: string;
      rule: string;
      /** Further rules that the command matches. */
      also: string[];
    };

/** The result of asking a guard program. */
export type GuardAnswer =
  | { ok: true; verdict: GuardCheckVerdict }
  | { ok: false; reason: "program-missing"; program: string }
  | { ok: false; reason: "program-blocked"; program: string; detail: string }
  | { ok: false; reason: "timeout" }
  | { ok: false; reason: "failed"; detail: string }
  | { ok: false; reason: "unreadable-answer"; raw: string };

/**
 * The result of a trial. The example command is judged but never run. If no guard is configured,
 * none was asked.
 */
export type GuardDryRunResult = { example: string } & (
  | GuardAnswer
  | { ok: false; reason: "not-ready"; install: GuardSetup }
);
