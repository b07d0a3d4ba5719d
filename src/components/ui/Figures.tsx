/*
 * Draws each entry as a `div` group in one description list: the name, the value with a class from
 * `toneClass`, and the hint as a second `dd`.
 */
import type { ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import { type Tone, toneClass } from "./tone.js";
import "./figures.css";

interface Props {
  figures: readonly {
    /**
     * Also serves as the React key, so it must be unique within `figures`.
     */
    label: string;
    value: ReactNode;
    tone?: Tone | undefined;
    /** A line below the number. */
    hint?: ReactNode;
    title?: string | undefined;
    /** Screen readers announce changes. */
    live?: boolean;
  }[];
  className?: string;
}

/** Numbers with their names above. */
export function Figures({ figures, className }: Props) {
  // `aria-atomic` accompanies `aria-live`, so a change is announced together with the figure's
  // name.
  return (
    <dl className={classNames("figures", className)}>
      {figures.map(({ label, value, tone, hint, title, live }) => (
        <div key={label} title={title} aria-live={live ? "polite" : undefined} aria-atomic={live}>
          <dt>{label}</dt>
          <dd className={toneClass(tone)}>{value}</dd>
          {hint && <dd className="hint">{hint}</dd>}
        </div>
      ))}
    </dl>
  );
}
