import type { StandingAct } from "../../common/board/standing.js";

/** `settle` is the merge that git refused, and what to do about it. */
export type StepButton = StandingAct | "settle";

const START = "[data-testid=lane-start]";

const STEP_PLACES: Readonly<Record<StepButton, string>> = {
  start: START,
  run: START,
  runAgain: START,
  handOver: START,
  checks: "[data-testid=verify-strip]",
  accept: "[data-testid=lane-accept]",
  requestChanges: "[data-testid=lane-changes]",
  release: "[data-testid=lane-hold][data-state=held]",
  unblock: "[data-testid=lane-answer], [data-testid=resume-task]",
  unpark: "[data-testid=resume-task]",
  merge: "[data-testid=lane-merge]",
  settle: "[data-testid=lane-merge], [data-testid=lane-changes]",
};

/** The field of a form that the operator left open, where he goes on first. */
export const openFormIn = (panel: HTMLElement) =>
  panel.querySelector<HTMLElement>("[data-testid=reason]");

/**
 * Finds the button of the next step, or the field of the form that it has opened, first among what is
 * about this agent. If it is inside "More", that is opened.
 */
export function nextStepIn(
  panel: HTMLElement,
  button: StepButton = "start",
  agent = "",
): HTMLElement | null {
  const own = panel.querySelectorAll<HTMLElement>(`[data-agent="${agent}"]`);
  const [found = null] = [...own, panel].flatMap((place) => stepIn(place, button) ?? []);
  const more = found?.closest("details");
  if (more) more.open = true;
  return found;
}

function stepIn(place: HTMLElement, button: StepButton): HTMLElement | null {
  const find = (control: string) =>
    place.querySelector<HTMLElement>(`:is(${STEP_PLACES[button]}) ${control}:enabled`);
  // A start has other fields and buttons too.
  return STEP_PLACES[button] === START
    ? find(".button.primary")
    : (find("textarea") ?? find(".button.primary") ?? find(".button"));
}
