/*
 * Divides the tabs of the right pane between a row and a menu, according to the space there is.
 * One hook measures the strip and another measures copies of all tabs, and tabFit makes the
 * division from both results. Copies are needed because a tab that went into the menu is no longer
 * in the row to be measured. A new measurement sets state, which divides the tabs again.
 */
import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../components/ui/Button.js";
import { Menu, MenuItem } from "../../components/ui/Menu.js";
import { Tab, TabList } from "../../components/ui/Tabs.js";
import { countNoun } from "../../lib/shortTexts.js";
import { TASK_TABS, type TaskTab, tabFit } from "../state/taskTabs.js";

interface Props {
  active: TaskTab;
  onChoose: (tab: TaskTab) => void;
}

/** Shows as many tabs as fit, and the others in a menu. */
export function TaskTabStrip({ active, onChoose }: Props) {
  const strip = useRef<HTMLDivElement>(null);
  const copies = useRef<HTMLDivElement>(null);
  const available = useWidth(strip);
  const widths = useTabWidths(copies);
  // On the first render the space is infinite and no width is known. The layout effects then
  // deliver the real numbers.
  const { visible, overflow } = tabFit({ widths, available, active });
  // Filtering TASK_TABS keeps the tabs in their usual order, whatever the order in overflow.
  const hidden = TASK_TABS.filter(({ id }) => overflow.includes(id));
  const names = hidden.map(({ label }) => label).join(", ");
  // The copies must stay in the order of TASK_TABS with nothing between them, because useTabWidths
  // matches them by position. They are inert and hidden from screen readers, so nobody meets a tab
  // twice.
  return (
    <div ref={strip} className="task-tabs">
      <div ref={copies} className="tabs copies" aria-hidden inert>
        {TASK_TABS.map(({ id, label }) => (
          <button key={id} type="button" tabIndex={-1}>
            {label}
          </button>
        ))}
      </div>
      <TabList label="Right pane">
        {TASK_TABS.filter(({ id }) => visible.includes(id)).map(({ id, label }) => (
          // Clicking the selected tab returns to it from an artifact that is shown in its place.
          <Tab key={id} value={id} className="cut" title={label} onClick={() => onChoose(id)}>
            {label}
          </Tab>
        ))}
      </TabList>
      {hidden.length > 0 && (
        <Menu
          trigger={
            <Button kind="quiet" title={`${countNoun(hidden.length, "more tab")}: ${names}`}>
              {hidden.length} more ▾
            </Button>
          }
        >
          {hidden.map(({ id, label }) => (
            <MenuItem key={id} onSelect={() => onChoose(id)}>
              {label}
            </MenuItem>
          ))}
        </Menu>
      )}
    </div>
  );
}

/** The available width. Infinite until it was measured. */
function useWidth(place: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(Number.POSITIVE_INFINITY);
  // A layout effect runs before the browser paints, so the undivided row doesn't flash up first.
  useLayoutEffect(() => {
    const element = place.current;
    if (!element) return;
    // A width of 0, as for an element that isn't displayed, counts as not measured and becomes
    // infinite; 640 stays 640.
    const measure = () =>
      setWidth(element.getBoundingClientRect().width || Number.POSITIVE_INFINITY);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    // Stops the observer when the strip goes away.
    return () => observer.disconnect();
  }, [place]);
  return width;
}

/** Measures the full width of each tab. This is repeated, because the font may load late. */
function useTabWidths(copies: RefObject<HTMLElement | null>) {
  const [widths, setWidths] = useState<Partial<Record<TaskTab, number>>>({});
  useLayoutEffect(() => {
    // Reads the ref at each call. If the fonts are ready only after the strip is gone, there are
    // no elements and each width is undefined.
    const measure = () => {
      const elements = [...(copies.current?.children ?? [])];
      const measured = TASK_TABS.map(({ id }, at) => {
        // A width of 0 becomes undefined, so that a tab that isn't laid out doesn't seem to need
        // no space.
        return [id, elements[at]?.getBoundingClientRect().width || undefined] as const;
      });
      setWidths(Object.fromEntries(measured));
    };
    measure();
    // The first measurement may have used a fallback font. Where document.fonts doesn't exist, it
    // remains the only one.
    void document.fonts?.ready.then(measure);
  }, [copies]);
  return widths;
}
