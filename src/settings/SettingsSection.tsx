import type { ReactNode } from "react";

interface Props {
  title: string;
  /** The target of links such as `/settings#settings-usage`. */
  id?: string;
  /** Shown beside the title. */
  status?: ReactNode;
  lead?: ReactNode;
  children?: ReactNode;
}

/** A heading and its content. */
export function SettingsSection({ title, id, status, lead, children }: Props) {
  return (
    <section className="settings-section" id={id} aria-label={title}>
      <header>
        <h2 className="line">
          {title}
          {status}
        </h2>
        {lead && <p className="muted">{lead}</p>}
      </header>
      {children}
    </section>
  );
}
