import { classNames } from "../../lib/classNames.js";
import "./mark.css";

/**
 * `yours` needs the operator, `working` is running, `waiting` hasn't started, `done` is accepted or
 * passed, `override` was accepted against the checks, `parked` is postponed, `caution` has stopped
 * and needs attention, `failed` is refused or broken, and `plain` is a dot without a meaning.
 */
export type MarkState =
  "yours" | "working" | "waiting" | "done" | "override" | "parked" | "caution" | "failed" | "plain";

/** Shows a state as a shape and colour. Text beside it must say the same. */
export function Mark({ state }: { state: MarkState }) {
  return <i className={classNames("mark", state !== "plain" && state)} aria-hidden />;
}
