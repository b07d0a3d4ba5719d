import type { ReactNode } from "react";

interface Props {
  title: string;
  /** For addresses such as `/settings#settings-usage`. */
  id?: string;
  /** Beside the title. */
  status?: ReactNode;
  lead?: ReactNode;
  children?: ReactNode;
}

/** A heading with what belongs to it. */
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
