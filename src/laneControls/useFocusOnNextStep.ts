import { type RefObject, useEffect, useRef } from "react";
import { safeAgentSlug } from "../../common/board/lanes.js";
import { isTextField } from "../components/ui/layerFocus.js";
import { pressedByMouse } from "../lib/presses.js";
import type { StepButton } from "./nextStepPlace.js";

interface Step {
  /** Identifies the task. Opening another one presses nothing. */
  taskId: string;
  agent?: string | undefined;
  /** Missing while nothing can be done. */
  button: StepButton | undefined;
}

/**
 * After a press on a button in `acts`, moves the focus to the next step with the same agent's work as
 * soon as its button is there, unless the operator has moved the focus himself. `find` returns that
 * button. For work of another agent, which he may not have read, the focus waits. After a click, only
 * a text field gets it, and after the space bar on the text nothing does: he is reading.
 */
export function useFocusOnNextStep(
  acts: RefObject<HTMLElement | null>,
  step: Step,
  find: (acts: HTMLElement) => HTMLElement | null | undefined,
): void {
  const shown = useRef(step);
  /** What the pressed button is about. Without an agent, that is the whole task. */
  const pressed = useRef<Pick<Step, "taskId" | "agent"> & { byMouse: boolean }>(undefined);
  useEffect(() => {
    const press = ({ target }: Event) => {
      if (isInOwnDialog(target, acts.current)) return;
      const button = target instanceof Element ? target.closest("button") : null;
      const agent = button?.closest<HTMLElement>("[data-agent]")?.dataset.agent;
      pressed.current = acts.current?.contains(button)
        ? {
            taskId: shown.current.taskId,
            agent: agent && safeAgentSlug(agent),
            byMouse: pressedByMouse(),
          }
        : undefined;
    };
    const leave = ({ key, target }: KeyboardEvent) => {
      const isReading = key === " " && target instanceof Element && target.contains(acts.current);
      const isLeaving = key === "Tab" && !isInOwnDialog(target, acts.current);
      if (isReading || isLeaving) pressed.current = undefined;
    };
    // Each task has a place of its own, and a press can remove its button.
    document.addEventListener("click", press, true);
    document.addEventListener("keydown", leave, true);
    return () => {
      document.removeEventListener("click", press, true);
      document.removeEventListener("keydown", leave, true);
    };
  }, [acts]);
  useEffect(() => {
    const { current: place } = acts;
    if (!place) return;
    /** False while the next button is missing, because the last action is still running. */
    const moveOn = (): boolean => {
      const { current: before } = shown;
      const isSame = before.button === step.button && before.agent === step.agent;
      if (isSame && before.taskId === step.taskId) return true;
      const { activeElement } = document;
      const isHere = activeElement?.contains(place) || place.contains(activeElement);
      const follows =
        pressed.current?.taskId === step.taskId &&
        isSameWork(pressed.current.agent, step.agent) &&
        isHere &&
        !(activeElement && isTextField(activeElement));
      const next = follows && step.button ? find(place) : null;
      if (follows && step.button && !next) return false;
      shown.current = step;
      if (!next || !pressed.current) return true;
      const byMouse = pressed.current.byMouse || pressedByMouse();
      if (step.agent) pressed.current = { ...step, byMouse };
      if (!byMouse || isTextField(next)) next.focus();
      return true;
    };
    if (moveOn()) return;
    // The actions keep their own state, so the button can appear without a new drawer.
    const observer = new MutationObserver(() => {
      if (moveOn()) observer.disconnect();
    });
    observer.observe(place, { subtree: true, childList: true, attributeFilter: ["disabled"] });
    return () => observer.disconnect();
  });
}

/** A dialog that a press has opened belongs to the press. */
function isInOwnDialog(target: EventTarget | null, place: HTMLElement | null): boolean {
  return target instanceof Element && target.closest("[role=dialog]")?.contains(place) === false;
}

/** A step without an agent is about the whole task. */
function isSameWork(pressed: string | undefined, next: string | undefined): boolean {
  return !pressed || !next || pressed === next;
}
