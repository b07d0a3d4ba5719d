/*
 * Builds the usage events from typed arguments. Callers pass raw counts, seconds and days, and the
 * builders turn them into ranges, so the exact numbers don't get into an event. Each builder hands
 * its properties to one helper, which leaves out those without a value. Nothing is stored or sent
 * here. A new property name must also be added to the allowed ones in analyticsProperties.ts, or
 * sanitizing drops it.
 */
import type { AgentKind } from "../../common/agents/agents.js";
import type { ThemePreference } from "../../common/lib/theme.js";
import { type AnalyticsProperties, isAnalyticsToken } from "./analyticsProperties.js";
import { countBucket, daysBucket, durationBucket } from "./buckets.js";

export interface AnalyticsEvent {
  event: string;
  properties: AnalyticsProperties;
}

/**
 * Leaves out "human", so events about tasks and runs can only name a kind of agent.
 */
type Agent = Exclude<AgentKind, "human">;

export type ErrorSurface = "board" | "record" | "my_work" | "drift" | "setup";
export type ErrorKind =
  | "board_unreadable"
  | "governance_read_failed"
  | "run_refused"
  | "could_not_check"
  | "dispatch_failed";
export type NavigatedBy = "rail" | "palette" | "shortcut" | "menu" | "jump_list";
export type TaskSource = "sheet" | "empty_state" | "palette" | "jump_list";
export type ShortcutKey = `ctrl_${1 | 2 | 3 | 4 | 5 | 6 | 7}` | "ctrl_n" | "ctrl_comma" | "ctrl_k";

/** Every event that can be recorded, with all its properties. */
export const analyticsEvents = {
  // Tokens may contain only lower-case letters, so the version is trimmed and lowered first: "
  // 1.2.0-Beta " becomes "1.2.0-beta". The system version is checked as it is, and a missing one
  // becomes "unknown". A missing agent count is left out and not reported as zero.
  appLaunched: (launch: {
    version: string;
    osMajor: string | undefined;
    theme: ThemePreference;
    daysSinceInstall: number;
    boardConnected: boolean;
    agentsConnected?: number;
    windowRestored?: boolean;
  }) =>
    event("app.launched", {
      version: tokenOrUnknown(launch.version.trim().toLowerCase()),
      os_major: tokenOrUnknown(launch.osMajor),
      theme: launch.theme,
      days_since_install_bucket: daysBucket(launch.daysSinceInstall),
      board_connected: launch.boardConnected,
      agents_connected_count:
        launch.agentsConnected === undefined ? undefined : countBucket(launch.agentsConnected),
      window_restored: launch.windowRestored,
    }),
  onboardingCompleted: (setup: {
    secondsElapsed: number;
    agentsDetected: number;
    agentsConnected: number;
    repoChosen: boolean;
  }) =>
    event("onboarding.completed", {
      seconds_elapsed_bucket: durationBucket(setup.secondsElapsed),
      agents_detected_count: countBucket(setup.agentsDetected),
      agents_connected_count: countBucket(setup.agentsConnected),
      repo_chosen: setup.repoChosen,
    }),
  onboardingSkipped: (screen: "connect" | "repo") => event("onboarding.skipped", { screen }),
  taskCreated: (task: { source: TaskSource; agentKind: Agent; hasRepo: boolean }) =>
    event("task.created", {
      source: task.source,
      agent_kind: task.agentKind,
      has_repo: task.hasRepo,
    }),
  // The minutes arrive as a finished range, not as a number. They are kept for a first run only;
  // for later runs the property is left out even if the caller passes it.
  runStarted: (run: {
    agentKind: Agent;
    sandboxed: boolean;
    isFirstRun: boolean;
    minutesSinceInstall?: string;
  }) =>
    event("run.started", {
      agent_kind: run.agentKind,
      sandboxed: run.sandboxed,
      is_first_run: run.isFirstRun,
      minutes_since_install_bucket: run.isFirstRun ? run.minutesSinceInstall : undefined,
    }),
  runRefused: (reason: "no_sandbox") => event("run.refused", { reason }),
  // A limit belongs to the longer range: a run of 180 seconds gives "3_10m", one of 179 gives
  // "1_3m".
  runEnded: (run: {
    agentKind: Agent;
    status: "exited" | "failed" | "killed" | "unknown_after_quit";
    exitZero: boolean;
    seconds: number;
  }) =>
    event("run.ended", {
      agent_kind: run.agentKind,
      status: run.status,
      exit_zero: run.exitZero,
      duration_bucket: durationBucket(run.seconds),
    }),
  returnReviewed: (review: {
    verdict: "accepted" | "accepted_with_override" | "changes_requested";
    secondsOpen: number;
    checksRan: boolean;
  }) =>
    event("return.reviewed", {
      verdict: review.verdict,
      seconds_open_bucket: durationBucket(review.secondsOpen),
      checks_ran: review.checksRan,
    }),
  driftNotificationClicked: () => event("drift.notification_clicked", {}),
  navOpened: (destination: NavDestination, via: NavigatedBy) =>
    event("nav.opened", { destination, via }),
  // For counts the limit belongs to the lower range: 5 records give "n_2_5", 6 give "n_6_20".
  chainVerifyRun: (result: "empty" | "passed" | "failed", records: number) =>
    event("chain.verify_run", { result, records_bucket: countBucket(records) }),
  // The theme is reported only if it is the setting that changed.
  settingsChanged: (key: string, theme?: ThemePreference) =>
    event("settings.changed", { key, theme: key === "theme" ? theme : undefined }),
  errorShown: ({ surface, kind }: { surface: ErrorSurface; kind: ErrorKind }) =>
    event("error.shown", { surface, kind }),
  shortcutUsed: (key: ShortcutKey) => event("shortcut.used", { key }),
};

function event(
  name: string,
  properties: Readonly<Record<string, string | boolean | undefined>>,
): AnalyticsEvent {
  // Only undefined is left out. False is an answer of its own and stays, as in a run that wasn't
  // sandboxed.
  const given = Object.entries(properties).flatMap(([key, value]) =>
    value === undefined ? [] : [[key, value] as const],
  );
  return { event: name, properties: Object.fromEntries(given) };
}

function tokenOrUnknown(value: string | undefined): string {
  return isAnalyticsToken(value) ? value : "unknown";
}

/**
 * The keys are the first segments of the app's paths, the values the words that are reported.
 * Changing a key affects which pages are counted, changing a value what the events say.
 */
const NAV_DESTINATIONS = {
  ledger: "my_work",
  agents: "agent_runs",
  chain: "record",
  authority: "approvals",
  drift: "drift",
  settings: "settings",
  board: "board",
} as const;

type NavDestination = (typeof NAV_DESTINATIONS)[keyof typeof NAV_DESTINATIONS];

/** Null for pages whose visits aren't counted, such as that of a project. */
export function navDestination(path: string): NavDestination | null {
  // Takes the text between the first slash and the next slash, question mark or hash:
  // "/ledger/7?x=1" gives "ledger", which is reported as "my_work". "/" gives an empty segment,
  // which matches no page.
  const segment = /^\/([^/#?]*)/.exec(path)?.[1] ?? "";
  // Compares with the listed keys instead of indexing the object, so that a segment such as
  // "constructor" doesn't find an inherited member.
  const known = Object.entries(NAV_DESTINATIONS).find(([route]) => route === segment);
  return known?.[1] ?? null;
}
