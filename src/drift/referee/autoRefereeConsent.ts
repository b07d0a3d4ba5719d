/** Whether referees may run automatically. The operator is asked once and can change it later. */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { DriftCompareResult } from "../../../common/hosted/referee.js";
import { readStored, whenStoredValuesOpen, writeStored } from "../../lib/storedValues.js";

const SWITCH_KEY = "cv-auto-referee";
const ANSWER_KEY = "cv-auto-referee-consent";

type RefereePermission = "granted" | "declined" | "unasked";

interface AutoRefereeConsent {
  permission: RefereePermission;
  /** The question is on screen. */
  isAsking: boolean;
  /** Why the service refuses automatic checks. Forgotten when the app restarts. */
  paused: string | null;
}

export const autoRefereeConsent = createStore<AutoRefereeConsent>()(() => ({
  permission: "unasked",
  isAsking: false,
  paused: null,
}));

whenStoredValuesOpen(() => autoRefereeConsent.setState({ permission: storedPermission() }));

export function useAutoRefereeConsent(): AutoRefereeConsent {
  return useStore(autoRefereeConsent);
}

/** Asks the operator unless he has already answered. With `again`, he is asked in any case. */
export function askRefereePermission({ again = false }: { again?: boolean } = {}): void {
  const { permission } = autoRefereeConsent.getState();
  if (again || permission === "unasked") autoRefereeConsent.setState({ isAsking: true });
}

export function answerRefereePermission(isAllowed: boolean): void {
  writeStored(ANSWER_KEY, isAllowed ? "granted" : "declined");
  writeStored(SWITCH_KEY, isAllowed ? "on" : "off");
  autoRefereeConsent.setState({
    permission: isAllowed ? "granted" : "declined",
    isAsking: false,
  });
}

/**
 * True if the service refuses all automatic checks. No more are then sent until the app restarts.
 */
export function pausesAutoReferee(answer: DriftCompareResult): boolean {
  const refusesAll =
    !answer.ok &&
    answer.error === "could_not_check" &&
    /automatic referee checks/i.test(answer.message);
  if (refusesAll) autoRefereeConsent.setState({ paused: answer.message.trim() });
  return refusesAll;
}

function storedPermission(): RefereePermission {
  const switched = readStored(SWITCH_KEY);
  if (switched === "off") return "declined";
  if (switched === "on") return "granted";
  const answer = readStored(ANSWER_KEY);
  return answer === "granted" || answer === "declined" ? answer : "unasked";
}

export type AutoRefereeGate =
  | { run: true }
  | { run: false; reason: "unavailable" | "off" | "needs-permission" | "paused"; text: string };

/** `closed` says why no referee can be asked at all. */
export function autoRefereeGate(
  { permission, paused }: Pick<AutoRefereeConsent, "permission" | "paused">,
  closed: string | null,
): AutoRefereeGate {
  const stopped = (reason: "unavailable" | "off" | "needs-permission" | "paused", text: string) =>
    ({ run: false, reason, text }) as const;
  if (closed !== null) return stopped("unavailable", closed);
  if (permission === "declined") return stopped("off", "Automatic checks are off in Settings.");
  if (permission === "unasked") {
    const text = "Automatic checks wait for your permission — you’re asked once.";
    return stopped("needs-permission", text);
  }
  return paused === null
    ? { run: true }
    : stopped("paused", `Automatic checks are paused for this session: ${paused}`);
}
