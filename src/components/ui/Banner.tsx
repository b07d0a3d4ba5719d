import { Info } from "lucide-react";
import type { ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import { Icon } from "./Icon.js";
import { Mark, type MarkState } from "./Mark.js";
import { type Tone, type ToneClass, toneClass } from "./tone.js";
import "./banner.css";

interface Props {
  tone?: Tone;
  /** Replaces the tone's own mark. */
  mark?: MarkState;
  /** One line in the banner's colour. */
  title?: ReactNode;
  /** Paragraphs. */
  children?: ReactNode;
  /** At most one small `Button`. */
  action?: ReactNode;
  /** `alert` interrupts a screen reader, `status` waits for its turn. */
  role?: "status" | "alert" | undefined;
  className?: string | undefined;
  "data-testid"?: string | undefined;
}

/** Important information about this page. */
export function Banner({ tone, mark, title, children, action, className, ...rest }: Props) {
  const colour = toneClass(tone);
  const sign = mark ?? (colour && TONE_MARKS[colour]);
  return (
    <div {...rest} className={classNames("banner", colour, className)}>
      {sign ? <Mark state={sign} /> : <Icon of={Info} />}
      {title && <b>{title}</b>}
      {children && <div>{children}</div>}
      {action}
    </div>
  );
}

const TONE_MARKS: Partial<Record<NonNullable<ToneClass>, MarkState>> = {
  verified: "done",
  pending: "caution",
  alarm: "failed",
  live: "working",
};
