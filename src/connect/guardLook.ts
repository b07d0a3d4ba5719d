import type { GuardInstallState, RecentGuardStatus } from "../../common/guard/guardStatus.js";
import { countNoun } from "../lib/shortTexts.js";
import { CONNECT_PLACE } from "./antivirusAdvice.js";
import { guardInstallView } from "./guardSetupTexts.js";

/**
 * What a run's page knows about the state of Claude Code's guard. It is at most about a minute old.
 */
export type GuardLook =
  | { kind: "not-asked" }
  | { kind: "looking" }
  | { kind: "failed" }
  | { kind: "answered"; install: GuardInstallState; checkedAt: number };

export function answeredLook({ install, checkedAt }: RecentGuardStatus): GuardLook {
  return { kind: "answered", install, checkedAt };
}

const RECHECK_MS = 60_000;

/** The time in milliseconds until the guard should be checked again. */
export function guardStatusRecheckDelay(look: GuardLook, now: number): number {
  const delay = look.kind === "answered" ? look.checkedAt + RECHECK_MS - now : RECHECK_MS;
  return Math.min(Math.max(delay, 1_000), RECHECK_MS);
}

function checkedAgoText(checkedAt: number, now: number): string {
  const minutes = Math.floor((now - checkedAt) / 60_000);
  if (!(minutes >= 1)) return "less than a minute ago";
  if (minutes < 60) return `${countNoun(minutes, "minute")} ago`;
  return `${countNoun(Math.floor(minutes / 60), "hour")} ago`;
}

/** The text shown beside a run. Empty as long as nobody has asked about the guard. */
export function guardAnsweredLine(look: GuardLook, now: number): string[] {
  switch (look.kind) {
    case "not-asked":
      return [];
    case "looking":
      return ["Checking whether Claude Code’s guard is set up…"];
    case "failed":
      return ["Ostrand couldn’t check whether Claude Code’s guard is set up."];
    case "answered": {
      const ago = checkedAgoText(look.checkedAt, now);
      if (look.install.state === "installed") {
        return [`Claude Code’s guard answered a test ${ago}.`];
      }
      const { headline } = guardInstallView(look.install);
      return [`${headline} Checked ${ago}.`, `${CONNECT_PLACE} shows what to do.`];
    }
  }
}
