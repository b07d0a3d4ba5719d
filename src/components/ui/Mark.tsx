import { classNames } from "../../lib/classNames.js";
import "./mark.css";

/**
 * `yours` needs the operator · `working` runs · `waiting` not started · `done` accepted, passed ·
 * `override` accepted against the checks · `parked` · `caution` stopped, needs a look · `failed`
 * refused, broken · `plain` a dot without a meaning.
 */
export type MarkState =
  "yours" | "working" | "waiting" | "done" | "override" | "parked" | "caution" | "failed" | "plain";

/** The state of a thing as a shape and a tone. A word beside it says the same. */
export function Mark({ state }: { state: MarkState }) {
  return <i className={classNames("mark", state !== "plain" && state)} aria-hidden />;
}
