import type { ReactNode } from "react";
import "./pageHeader.css";

interface Props {
  title: string;
  subtitle?: ReactNode;
  /** Shown on the right: buttons or a `Choice`. */
  actions?: ReactNode;
  /** A separate line below. */
  children?: ReactNode;
}

/** The top of a page, with its only main heading. */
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
