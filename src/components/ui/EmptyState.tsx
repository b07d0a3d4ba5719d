import type { ReactNode } from "react";
import "./emptyState.css";

interface Props {
  title: string;
  /** One sentence. */
  children?: ReactNode;
  /** One `Button`. */
  action?: ReactNode;
}

/** Shown in place of an empty list. */
export function EmptyState({ title, children, action }: Props) {
  return (
    <div className="empty">
      <h2>{title}</h2>
      {children && <p>{children}</p>}
      {action}
    </div>
  );
}
