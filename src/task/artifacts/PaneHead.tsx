import { ArrowLeft } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { Button } from "../../components/ui/Button.js";
import { focusNear, pathOf } from "../../lib/focusPlaces.js";
import { useTaskPageStore } from "../page/taskPageStore.js";

/**
 * The head of what stands in the tabs' place, and the way back to them. The focus comes along, and
 * goes back to what opened it.
 */
export function PaneHead({ children }: { children: ReactNode }) {
  const page = useTaskPageStore();
  const head = useRef<HTMLElement>(null);
  useEffect(() => {
    const opener = document.activeElement;
    const cameFrom = opener ? pathOf(opener) : [];
    head.current?.querySelector("button")?.focus();
    return () => {
      if (document.activeElement === document.body) focusNear(cameFrom);
    };
  }, []);
  return (
    <header ref={head} className="pane-head">
      <Button
        kind="quiet"
        small
        icon={ArrowLeft}
        title="Back to tabs"
        aria-label="Back to tabs"
        onClick={() => page.setState({ openArtifactId: null, isComparing: false })}
      />
      {children}
    </header>
  );
}
