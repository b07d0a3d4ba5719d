import { ArrowLeft } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { Button } from "../../components/ui/Button.js";
import { focusNear, pathOf } from "../../lib/focusPlaces.js";
import { useKeptFocus } from "../../lib/useKeptFocus.js";
import { useTaskPageStore } from "../state/taskPageStore.js";
import "./artifacts.css";

/**
 * Replaces the tabs with something else, and has a button to return to them. It takes the focus,
 * and gives it back when it closes.
 */
export function Canvas({ head, children }: { head: ReactNode; children: ReactNode }) {
  const page = useTaskPageStore();
  const place = useRef<HTMLElement>(null);
  useKeptFocus(place);
  useEffect(() => {
    const opener = document.activeElement;
    const cameFrom = opener ? pathOf(opener) : [];
    place.current?.querySelector("button")?.focus();
    // In a narrow window it is below the thread.
    place.current?.scrollIntoView();
    return () => {
      if (document.activeElement === document.body) focusNear(cameFrom);
    };
  }, []);
  return (
    <section ref={place} className="canvas">
      <header>
        <Button
          kind="quiet"
          small
          icon={ArrowLeft}
          title="Back to tabs"
          aria-label="Back to tabs"
          onClick={() => page.setState({ openArtifactId: null, isComparing: false })}
        />
        {head}
      </header>
      {children}
    </section>
  );
}
