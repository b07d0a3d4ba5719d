import type { ComponentProps, KeyboardEvent, ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import { Mark, type MarkState } from "./Mark.js";
import "./rows.css";

interface RowsProps extends ComponentProps<"ul"> {
  /** Only for what waits for the operator. */
  raised?: boolean;
}

/** A list of `Row`s. Up, Down, Home and End move between them. */
export function Rows({ raised, className, onKeyDown, ...rest }: RowsProps) {
  return (
    <ul
      {...rest}
      className={classNames("rows", raised && "raised", className)}
      onKeyDown={(event) => {
        onKeyDown?.(event);
        moveBetweenRows(event);
      }}
    />
  );
}

interface RowProps extends Omit<ComponentProps<"button">, "title"> {
  mark?: MarkState;
  /** One line. If it is too long it is cut, and its tooltip shows all of it. */
  title: string;
  /** Continues the line in a weaker colour. */
  more?: string | undefined;
  /** The second line. */
  detail?: ReactNode;
  selected?: boolean;
  /**
   * Further buttons of the row, shown when the mouse is over it or it has the focus: `<Button quiet
   * small>`.
   */
  aside?: ReactNode;
  /** Shown below the row: why an action on it failed. */
  note?: ReactNode;
}

/** One item of a list. The whole row is a button. */
export function Row({
  mark,
  title,
  more,
  detail,
  selected,
  aside,
  note,
  className,
  children,
  ...rest
}: RowProps) {
  return (
    <li>
      <button
        type="button"
        aria-pressed={selected}
        {...rest}
        className={classNames("row", !mark && "unmarked", !!aside && "has-aside", className)}
      >
        {mark && <Mark state={mark} />}
        <strong className="cut" title={more ? `${title} ${more}` : title}>
          {title}
          {more && <span className="muted"> {more}</span>}
        </strong>
        {detail && <small>{detail}</small>}
        {children}
      </button>
      {aside && <div className="aside">{aside}</div>}
      {note}
    </li>
  );
}

/**
 * The `onKeyDown` handler for an element that contains `.row` buttons. Several lists in one element
 * count as one.
 */
export function moveBetweenRows(
  event: KeyboardEvent<HTMLElement>,
  { wrap = false }: { wrap?: boolean } = {},
): void {
  if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return;
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>(".row")];
  const at = rows.findIndex((row) => row.matches(":focus"));
  if (at < 0) return;
  const targets: Record<string, number> = {
    ArrowUp: at - 1,
    ArrowDown: at + 1,
    Home: 0,
    End: rows.length - 1,
  };
  const next = targets[event.key];
  const target = next === undefined ? undefined : wrap ? rows.at(next % rows.length) : rows[next];
  if (!target) return;
  event.preventDefault();
  target.focus();
}
