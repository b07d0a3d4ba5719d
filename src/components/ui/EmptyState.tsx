import type { ReactNode } from "react";
import "./emptyState.css";

interface Props {
  title: string;
  /** One sentence. */
  children?: ReactNode;
  /** One `Button`. */
  action?: ReactNode;
}

/** What stands where a list has nothing to show. */
export function EmptyState({ title, children, action }: Props) {
  return (
    <div className="empty">
      <h2>{title}</h2>
      {children && <p>{children}</p>}
      {action}
    </div>
  );
}
