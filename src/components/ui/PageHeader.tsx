import type { ReactNode } from "react";
import "./pageHeader.css";

interface Props {
  title: string;
  subtitle?: ReactNode;
  /** On the right: buttons, a `Choice`. */
  actions?: ReactNode;
  /** A line of its own below both. */
  children?: ReactNode;
}

/** The head of a screen with its one main heading. */
export function PageHeader({ title, subtitle, actions, children }: Props) {
  return (
    <header className="page-header">
      <div>
        <h1>{title}</h1>
        {subtitle && <p>{subtitle}</p>}
      </div>
      {actions && <div className="actions">{actions}</div>}
      {children}
    </header>
  );
}
