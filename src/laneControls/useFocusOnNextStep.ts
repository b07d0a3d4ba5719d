import { type RefObject, useEffect, useRef } from "react";
import type { StepButton } from "./nextStepPlace.js";

interface Step {
  /** Identifies the task. Opening another one presses nothing. */
  taskId: string;
  agent?: string | undefined;
  /** Missing while nothing can be done. */
  button: StepButton | undefined;
}

/**
 * After a press on a button in `acts`, moves the focus to the next step as soon as its button is
 * there, unless the operator has moved the focus himself. `find` returns that button.
 */
export function useFocusOnNextStep(
  acts: RefObject<HTMLElement | null>,
  step: Step,
  find: (acts: HTMLElement) => HTMLElement | null | undefined,
): void {
  const shown = useRef(step);
  const isPressed = useRef(false);
  useEffect(() => {
    const { current: place } = acts;
    const press = ({ target }: Event) => {
      isPressed.current = target instanceof Element && target.closest("button") !== null;
    };
    const leave = ({ key }: KeyboardEvent) => {
      if (key === "Tab") isPressed.current = false;
    };
    place?.addEventListener("click", press);
    place?.addEventListener("keydown", leave);
    return () => {
      place?.removeEventListener("click", press);
      place?.removeEventListener("keydown", leave);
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
      const isHere = activeElement === document.body || place.contains(activeElement);
      const follows =
        isPressed.current &&
        before.taskId === step.taskId &&
        isHere &&
        !activeElement?.matches("input, textarea");
      const next = follows && step.button ? find(place) : null;
      if (follows && step.button && !next) return false;
      shown.current = step;
      next?.focus();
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
