/*
 * Opens a searchable list of actions from the keyboard and runs the chosen one. A listener on the
 * document flips the open state, and the content of the dialog holds the query and the chosen row.
 * Enter in the search field and a click on a row end in the same function, which closes the
 * palette and then runs the action.
 */
import { type KeyboardEvent, useContext, useEffect, useId, useMemo, useRef, useState } from "react";
import { analyticsEvents } from "../../analytics/analyticsEvents.js";
import { recordUsageEvent } from "../../analytics/usageStore.js";
import { isComposing } from "../../lib/isComposing.js";
import type { PaletteAction } from "../../lib/paletteActions.js";
import { Dialog } from "../ui/Dialog.js";
import { Icon } from "../ui/Icon.js";
import { IsCovered } from "../ui/isCovered.js";
import { Keys } from "../ui/Keys.js";
import { SearchField } from "../ui/SearchField.js";
import { commandPaletteTexts as texts } from "./commandPaletteTexts.js";
import { matchingItems, usePaletteItems } from "./paletteItems.js";
import "./commandPalette.css";

/** Lists everything that can be done from anywhere, with a search. Ctrl+K opens and closes it. */
export function CommandPalette() {
  const [open, setOpen] = useState(false);
  const isCovered = useContext(IsCovered);

  useEffect(() => {
    // While this is covered, no listener exists and the shortcut does nothing here. The effect
    // runs again as soon as that changes.
    if (isCovered) return;
    const toggle = (event: globalThis.KeyboardEvent) => {
      // `defaultPrevented` can't be used here, because the window always sets it for the browser's
      // shortcuts.
      if (event.key.toLowerCase() !== "k" || !(event.ctrlKey || event.metaKey)) return;
      // The key is compared in lower case, so that Caps Lock doesn't matter. Shift therefore has
      // to be ruled out separately.
      if (event.altKey || event.shiftKey) return;
      // Comes before the check for another dialog, so the browser's own Ctrl+K is held back even
      // when the palette stays closed.
      event.preventDefault();
      // Whatever the palette opens would appear behind an open dialog.
      if (document.querySelector(".dialog:not(.palette)")) return;
      // Counts closing by the shortcut as well as opening.
      recordUsageEvent(analyticsEvents.shortcutUsed("ctrl_k"));
      // Takes the previous value from React, because the listener isn't made anew when `open`
      // changes and would keep seeing an old one.
      setOpen((before) => !before);
    };
    document.addEventListener("keydown", toggle);
    return () => document.removeEventListener("keydown", toggle);
  }, [isCovered]);

  const close = () => setOpen(false);
  return (
    <Dialog
      open={open}
      onClose={close}
      title="Command palette"
      header={null}
      closeOnPressOutside
      className="palette"
    >
      <PaletteContent onDone={close} />
    </Dialog>
  );
}

function PaletteContent({ onDone }: { onDone: () => void }) {
  const items = usePaletteItems();
  const [query, setQuery] = useState("");
  // Holds an id and not an item, so the choice survives a new list. With `null`, or an id that
  // isn't among the enabled matches, the first enabled row is the current one.
  const [chosen, setChosen] = useState<string | null>(null);
  const listId = useId();
  const found = useMemo(() => matchingItems(items, query), [items, query]);
  // Disabled items stay visible in the list, but the arrow keys pass over them.
  const enabled = found.filter(({ disabled }) => !disabled);
  const current = enabled.find(({ id }) => id === chosen) ?? enabled[0];

  function run(item: PaletteAction): void {
    if (item.disabled) return;
    onDone();
    item.run();
  }

  function pressKey(event: KeyboardEvent): void {
    // Enter can also confirm a word in an input method, and that must not run a command.
    if (isComposing(event)) return;
    // With rows a, b, c and b current, `at` is 1, so down picks c and up picks a. Past either end
    // the lookup gives undefined and the choice stays as it is, without wrapping around.
    const at = current ? enabled.indexOf(current) : -1;
    if (event.key === "ArrowDown") setChosen(enabled[at + 1]?.id ?? chosen);
    else if (event.key === "ArrowUp") setChosen(enabled[at - 1]?.id ?? chosen);
    else if (event.key !== "Enter") return;
    else if (current) run(current);
    // Reached by the arrows and Enter, which would otherwise also act on the text field. Other
    // keys have returned above and type as usual.
    event.preventDefault();
  }

  return (
    <>
      <SearchField
        bare
        value={query}
        onChange={(text) => {
          setQuery(text);
          // A new query starts again at its first enabled match.
          setChosen(null);
        }}
        placeholder={texts.placeholder}
        onKeyDown={pressKey}
        role="combobox"
        aria-expanded
        aria-controls={listId}
        aria-activedescendant={current && `${listId}-${current.id}`}
        end={<Keys keys="Esc" />}
      />
      <div id={listId} className="items" role="listbox" aria-label="Commands">
        {found.map((item) => (
          <PaletteRow
            key={item.id}
            id={`${listId}-${item.id}`}
            item={item}
            active={item === current}
            onPress={() => run(item)}
          />
        ))}
      </div>
      {found.length === 0 && <p className="none muted">{texts.empty}</p>}
    </>
  );
}

interface RowProps {
  id: string;
  item: PaletteAction;
  active: boolean;
  onPress: () => void;
}

/** The focus stays in the search field, which refers to the active row. */
function PaletteRow({ id, item, active, onPress }: RowProps) {
  const row = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // "nearest" moves the list only as far as needed, and not at all for a row in full view.
    if (active) row.current?.scrollIntoView({ block: "nearest" });
  }, [active]);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the search field handles the keyboard
    <div
      ref={row}
      id={id}
      role="option"
      tabIndex={-1}
      aria-selected={active}
      aria-disabled={item.disabled}
      onClick={onPress}
    >
      <Icon of={item.icon} />
      <span>
        <span className="cut" title={item.label}>
          {item.label}
        </span>
        <small>{item.hint}</small>
      </span>
    </div>
  );
}
