import { ArrowLeft } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useLocation } from "react-router";
import { Button } from "../components/ui/Button.js";
import { Icon } from "../components/ui/Icon.js";
import { Page } from "../components/ui/Page.js";
import { PageHeader } from "../components/ui/PageHeader.js";
import { moveBetweenRows } from "../components/ui/Rows.js";
import { SearchField } from "../components/ui/SearchField.js";
import { pageTitleFor } from "../lib/pageTitles.js";
import { findSections, type SettingsNavGroup } from "./sections.js";
import { TAKES_OVER, useCurrentSection } from "./useCurrentSection.js";
import "./settings.css";

interface Props {
  groups: readonly SettingsNavGroup[];
  subtitle?: string;
  onBack: () => void;
  children: ReactNode;
}

/** Shows all settings in one column, with a list of the sections beside it. */
export function SettingsShell({ groups, subtitle, onBack, children }: Props) {
  const { hash, key } = useLocation();
  const [search, setSearch] = useState("");
  const found = findSections(groups, search);

  const [current, setCurrent] = useCurrentSection(
    groups.flatMap(({ items }) => items.map(({ id }) => id)),
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each click on a link, even to the same section
  useEffect(() => {
    const id = hash.slice(1);
    const section = document.getElementById(id)?.closest("section");
    if (section) setCurrent(section.id);
    return arriveAtSection(id);
  }, [hash, key]);

  const back = (className?: string) => (
    <Button kind="quiet" icon={ArrowLeft} onClick={onBack} className={className}>
      Back to app
    </Button>
  );
  return (
    <div className="settings">
      <aside aria-label="Settings">
        {back()}
        <SearchField value={search} onChange={setSearch} placeholder="Search settings..." />
        <nav aria-label="Settings sections" onKeyDown={moveBetweenRows}>
          {found.length === 0 && <p className="muted">No matching settings.</p>}
          {found.map(({ label, items }) => (
            <section key={label}>
              <h2>{label}</h2>
              {items.map((item) => (
                <button
                  key={item.id}
                  type="button"
                  className="row"
                  aria-current={item.id === current || undefined}
                  onClick={() => {
                    setCurrent(item.id);
                    scrollToSection(item.id);
                  }}
                >
                  <Icon of={item.icon} />
                  {item.label}
                </button>
              ))}
            </section>
          ))}
        </nav>
      </aside>
      <Page width="reading">
        {back("narrow-only")}
        <PageHeader {...pageTitleFor("/settings")} {...(subtitle && { subtitle })} />
        {children}
      </Page>
    </div>
  );
}

function scrollToSection(id: string): void {
  document.getElementById(id)?.scrollIntoView({ behavior: "smooth", block: "start" });
}

/**
 * Scrolls to a section, and again each time content that loads above it pushes it away, until the
 * operator scrolls, clicks or presses a key.
 */
function arriveAtSection(id: string): (() => void) | undefined {
  const place = document.getElementById(id);
  const page = place?.closest("section")?.parentElement;
  if (!page) return undefined;
  // Opens a closed section if the link leads to something inside it. A link to the section itself
  // leaves it closed.
  const closed = place?.closest("details");
  if (closed) closed.open = true;
  const observer = new ResizeObserver(() => scrollToSection(id));
  observer.observe(page);
  const leave = () => {
    observer.disconnect();
    for (const event of TAKES_OVER) document.removeEventListener(event, leave, true);
  };
  for (const event of TAKES_OVER) document.addEventListener(event, leave, true);
  return leave;
}
