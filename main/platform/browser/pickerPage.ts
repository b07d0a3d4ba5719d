/*
 * Builds the HTML page for choosing a file or folder, and defines the data that this page
 * exchanges with the application. The page's script runs inside the browser: it keeps the shown
 * listing and the selected position, and turns keys, clicks and typed text into wishes. The
 * application awaits one wish at a time through `nextWish()`, does the file system work, and
 * answers with `show` or `complain`. A new listing replaces the old one as a whole, so positions
 * are valid only within the listing on display.
 */
import { escapeHtml } from "../../../common/lib/html.js";
import type { ThemePreference } from "../../../common/lib/theme.js";
import type { PathPicker } from "../desktop.js";
import { dialogPage } from "./dialogLook.js";

export interface PickerEntry {
  name: string;
  path: string;
  /**
   * For a symbolic link, this describes the target. A link whose target can't be read counts as a
   * file.
   */
  isFolder: boolean;
}

/** The content of the folder that the page shows. */
export interface PickerListing {
  path: string;
  /**
   * Null at the top of the file system, where a folder is its own parent. The button for going up
   * is then disabled.
   */
  parent: string | null;
  /**
   * Already sorted and filtered by `listFolder`. The page uses positions in this array as row
   * numbers.
   */
  entries: PickerEntry[];
  /** A sentence to show in place of the entries. */
  problem: string;
}

export interface PickerPlace {
  name: string;
  path: string;
}

/** What the user wants to do. The page itself has no access to the file system. */
export type PickerWish =
  | { kind: "open"; path: string; isUp?: boolean }
  | { kind: "make"; name: string }
  | { kind: "choose"; path: string }
  | { kind: "cancel" };

export const PICKER_SIZE = { width: 760, height: 540 };

/**
 * The HTML of the file and folder picker. Its function `nextWish()` waits for the user, `show`
 * displays a folder, `addPlace` offers another one, and `complain` displays a sentence.
 */
export function pickerPage(
  picker: PathPicker,
  places: readonly PickerPlace[],
  theme: ThemePreference,
): string {
  // The script is the source text of `runPicker`, called at once with its argument as JSON. That
  // call must come first, because it puts `addPlace` on the window, which the loop after it uses.
  return dialogPage({
    title: picker.title,
    theme,
    style: STYLE,
    body: `
<header>
  <h1>${escapeHtml(picker.title)}</h1>
  <button id="up" title="Folder above (Backspace)" aria-label="Folder above">↑</button>
  <input id="path" class="measured" aria-label="Folder" spellcheck="false" autocomplete="off">
  <button id="new" class="quiet">New folder…</button>
</header>
<form id="naming" aria-label="New folder" hidden>
  <input id="name" aria-label="Name of the new folder" placeholder="Name of the new folder"
    spellcheck="false" autocomplete="off">
  <button class="primary">Make folder</button>
</form>
<nav aria-label="Places"><ul id="places"></ul></nav>
<main>
  <ul id="entries" role="listbox" tabindex="0" aria-label="Contents"></ul>
  <p id="problem" role="alert"></p>
</main>
<footer>
  <output id="choice" class="measured"></output>
  <div class="buttons">
    <button id="cancel">Cancel</button>
    <button id="choose" class="primary" disabled>${escapeHtml(picker.button)}</button>
  </div>
</footer>`,
    script: `(${runPicker})(${JSON.stringify(picker.allow)});
for (const place of ${JSON.stringify(places)}) addPlace(place);`,
  });
}

/**
 * Runs in the page as text, so it can use only its parameter, its own variables and what the
 * browser offers. A reference to a constant or import of this module would fail there. Types are
 * no problem, as they don't exist at run time.
 */
function runPicker(allow: PathPicker["allow"]): void {
  // Must equal the height of an option in `STYLE`. Drawing, scrolling and finding the clicked row
  // all calculate with it.
  const ROW_HEIGHT = 32;
  const element = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;
  const list = element<HTMLUListElement>("entries");
  const pathField = element<HTMLInputElement>("path");
  const naming = element<HTMLFormElement>("naming");
  const nameField = element<HTMLInputElement>("name");
  const chooseButton = element<HTMLButtonElement>("choose");

  let listing: PickerListing = { path: "", parent: null, entries: [], problem: "" };
  // The position in `listing.entries`, or -1 when nothing is selected.
  let selected = -1;
  let typed = "";
  let typedAt = 0;

  // Wishes that came while nobody was waiting, oldest first. They are kept so that an action
  // during the loading of a folder isn't lost.
  const wishes: PickerWish[] = [];
  let hearWish: ((wish: PickerWish) => void) | undefined;
  const wish = (next: PickerWish) => {
    if (hearWish) hearWish(next);
    else wishes.push(next);
    // A promise takes only one result. Without this reset, the next wish would go to the resolved
    // promise and vanish instead of being queued.
    hearWish = undefined;
  };

  // The path that the main button would return, or undefined if there is none. With nothing
  // selected, it is the shown folder itself, unless only files are allowed or the folder couldn't
  // be read.
  function choice(): string | undefined {
    const entry = listing.entries[selected];
    // Before the first list, there is no path.
    const isNone = allow === "files" || listing.problem !== "" || listing.path === "";
    if (!entry) return isNone ? undefined : listing.path;
    return entry.isFolder && allow === "files" ? undefined : entry.path;
  }

  /** Creates only the visible rows, because a folder may contain a huge number of files. */
  function drawRows(): void {
    // One row is added above the visible part and a spare one below. With a scroll position of 100
    // and a height of 330, `first` is 2 and `count` is 13, so rows 2 to 14 are drawn while 3 to 13
    // are visible.
    const first = Math.max(0, Math.floor(list.scrollTop / ROW_HEIGHT) - 1);
    const count = Math.ceil(list.clientHeight / ROW_HEIGHT) + 2;
    const rows = listing.entries.slice(first, first + count).map(({ name, isFolder }, offset) => {
      const row = document.createElement("li");
      const index = first + offset;
      row.id = `entry-${index}`;
      row.role = "option";
      row.ariaSelected = String(index === selected);
      row.ariaPosInSet = String(index + 1);
      row.ariaSetSize = String(listing.entries.length);
      row.className = isFolder ? "folder" : "file";
      row.style.top = `${index * ROW_HEIGHT}px`;
      row.textContent = name;
      return row;
    });
    // The rows have absolute positions and most aren't there, so this last element, one pixel
    // high, gives the list its full scroll height: for 100 entries it sits at 3199 and ends at
    // 3200.
    const end = document.createElement("li");
    end.role = "presentation";
    end.style.top = `${listing.entries.length * ROW_HEIGHT - 1}px`;
    list.replaceChildren(...rows, end);
  }

  function select(index: number): void {
    // Positions beyond either end are allowed here. In an empty folder the result is always -1.
    selected = Math.max(-1, Math.min(index, listing.entries.length - 1));
    const top = Math.max(0, selected) * ROW_HEIGHT;
    const lowest = top + ROW_HEIGHT - list.clientHeight;
    // Scrolls only as far as needed to show the whole row. At a height of 320, row 20 starts at
    // 640 and `lowest` is 352: a list at 0 moves to 352, one at 800 moves back to 640, and one at
    // 500 stays.
    list.scrollTop = Math.max(lowest, Math.min(list.scrollTop, top));
    // Needed even if the list didn't scroll, since the rows carry the mark of the selection.
    drawRows();
    if (selected === -1) list.removeAttribute("aria-activedescendant");
    else list.setAttribute("aria-activedescendant", `entry-${selected}`);
    element("choice").textContent = choice() ?? "";
    chooseButton.disabled = choice() === undefined;
  }

  function choose(): void {
    const path = choice();
    if (path !== undefined) wish({ kind: "choose", path });
  }

  function openSelected(): void {
    const entry = listing.entries[selected];
    // Where only files are allowed, a folder can't be chosen but can still be opened this way.
    if (entry?.isFolder) wish({ kind: "open", path: entry.path });
    else choose();
  }

  function openParent(): void {
    if (listing.parent !== null) wish({ kind: "open", path: listing.parent, isUp: true });
  }

  /** Typing letters selects the first name that begins with them. */
  function findTyped(letter: string): void {
    const now = Date.now();
    // Letters less than about a second apart form one beginning: “d”, then “o” looks for “do”.
    // After a longer pause, the search starts anew.
    typed = now - typedAt > 1000 ? letter : typed + letter;
    typedAt = now;
    const found = listing.entries.findIndex(({ name }) =>
      name.toLowerCase().startsWith(typed.toLowerCase()),
    );
    if (found !== -1) select(found);
  }

  function nameFolder(open: boolean): void {
    naming.hidden = !open;
    // Replaces a complaint about a name with the folder's own problem, which is empty if it could
    // be read.
    complain(listing.problem);
    nameField.value = "";
    if (open) nameField.focus();
    else list.focus();
  }

  list.addEventListener("keydown", (event) => {
    // One row less than fits, so that a row of the previous page stays in view: 9 at a height of
    // 320.
    const pageRows = Math.max(1, Math.floor(list.clientHeight / ROW_HEIGHT) - 1);
    // With nothing selected, both arrow keys lead to the first row. Steps past the last row are
    // limited by `select`.
    const steps: Record<string, number> = {
      ArrowDown: selected + 1,
      ArrowUp: Math.max(0, selected - 1),
      PageDown: selected + pageRows,
      PageUp: Math.max(0, selected - pageRows),
      Home: 0,
      End: listing.entries.length - 1,
    };
    const step = steps[event.key];
    if (step !== undefined) select(step);
    else if (event.key === "Enter") openSelected();
    else if (event.key === "Backspace") openParent();
    else if (event.key.length === 1 && !event.ctrlKey && !event.metaKey) findTyped(event.key);
    else return;
    // Reached only for keys handled above. Others, such as Tab and Escape, keep their usual
    // effect.
    event.preventDefault();
  });
  list.addEventListener("scroll", drawRows);
  list.addEventListener("mousedown", (event) => {
    const place = list.getBoundingClientRect();
    // The scroll bar belongs to the list.
    if (event.button !== 0 || event.clientX - place.left >= list.clientWidth) return;
    // The first press has drawn the rows anew, so the browser sends no `dblclick` for them.
    if (event.detail % 2 === 0) {
      // The first press has already set the selection. After a press below the last row it is -1,
      // and nothing opens.
      if (selected !== -1) openSelected();
      return;
    }
    const y = event.clientY - place.top + list.scrollTop;
    const index = Math.floor(y / ROW_HEIGHT);
    // Without this check, `select` would turn a press on the empty space into a selection of the
    // last row.
    select(index < listing.entries.length ? index : -1);
  });

  pathField.addEventListener("keydown", (event) => {
    // While an input method is composing text, Enter only confirms that text. The path is sent as
    // typed; `pickedPath` resolves relative ones and a leading “~”.
    if (event.key === "Enter" && !event.isComposing) wish({ kind: "open", path: pathField.value });
  });
  naming.addEventListener("submit", (event) => {
    // Otherwise the browser would submit the form and load the page anew, losing its state.
    event.preventDefault();
    wish({ kind: "make", name: nameField.value });
  });
  element("up").addEventListener("click", openParent);
  element("new").addEventListener("click", () => nameFolder(naming.hidden !== false));
  element("cancel").addEventListener("click", () => wish({ kind: "cancel" }));
  chooseButton.addEventListener("click", choose);
  addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || event.isComposing) return;
    // With the name field open, the first Escape closes only that, and the next one cancels the
    // picker.
    if (naming.hidden) wish({ kind: "cancel" });
    else nameFolder(false);
  });

  const addPlace = ({ name, path }: PickerPlace) => {
    const button = document.createElement("button");
    button.textContent = name;
    button.title = path;
    button.addEventListener("click", () => wish({ kind: "open", path }));
    const item = document.createElement("li");
    item.append(button);
    element("places").append(item);
  };
  const complain = (problem: string) => {
    element("problem").textContent = problem;
  };
  const show = (next: PickerListing, selectPath: string | null) => {
    // Has to be set before `select` and `nameFolder`, which both read it.
    listing = next;
    pathField.value = next.path;
    element<HTMLButtonElement>("up").disabled = next.parent === null;
    list.scrollTop = 0;
    // If no path is given or it isn't in the list, for instance a hidden file, the search gives -1
    // and nothing is selected.
    select(next.entries.findIndex(({ path }) => path === selectPath));
    nameFolder(false);
  };
  // Only one call may wait at a time: a second would replace `hearWish`, and the first promise
  // would never resolve.
  const nextWish = () =>
    new Promise<PickerWish>((resolve) => {
      const waiting = wishes.shift();
      if (waiting) resolve(waiting);
      else hearWish = resolve;
    });
  Object.assign(window, { addPlace, show, complain, nextWish });
}

/** The icons take their colour from the row. */
const icon = (path: string) =>
  `url("data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" fill="none" stroke="#000" stroke-width="1.75" stroke-linejoin="round"><path d="${path}"/></svg>`)}")`;
const FOLDER_ICON = icon("M2.5 19.5V4.5h6.5l2.5 3h10v12z");
const FILE_ICON = icon("M5 21.5v-19h9l5 5v14zM14 2.5v5h5");

/**
 * List items are one pixel high by default, which suits the end mark. Only options get the 32
 * pixels that `ROW_HEIGHT` repeats, including their padding.
 */
const STYLE = `
body {
  display: grid; height: 100vh; gap: 12px 16px; padding: 16px;
  grid-template: auto auto minmax(0, 1fr) auto / 148px minmax(0, 1fr);
}
/* Only for screen readers: the window's own bar shows the title. */
h1 { position: absolute; clip-path: inset(50%); }
header, form, footer { grid-column: 1 / -1; display: flex; gap: 8px; }
form { grid-row: 2; }
form[hidden] { display: none; }
input { flex: 1; min-width: 0; }
ul { margin: 0; padding: 0; list-style: none; }
nav { grid-row: 3; overflow: auto; padding: 2px; }
nav button {
  width: 100%; padding: 0 8px; border-color: transparent; background: none; text-align: left;
  font-weight: 400;
  overflow: hidden; text-overflow: ellipsis; white-space: nowrap;
}
main {
  grid-row: 3; position: relative; border: 1px solid var(--line-field); border-radius: 6px;
  background: var(--surface); overflow: hidden;
}
#entries {
  position: relative; height: 100%; overflow: auto; outline-offset: -2px; border-radius: 6px;
}
#entries li { position: absolute; inset-inline: 0; height: 1px; }
#entries [role="option"] {
  height: 32px; padding: 6px 12px 6px 34px;
  overflow: hidden; text-overflow: ellipsis; white-space: nowrap;
}
#entries [role="option"]::before {
  content: ""; position: absolute; left: 12px; top: 9px; width: 14px; height: 14px;
  background: currentColor; mask: ${FILE_ICON} center / contain;
}
#entries .folder::before { mask-image: ${FOLDER_ICON}; }
#entries [role="option"]:hover, nav button:hover { background: var(--hover); }
#entries [role="option"][aria-selected="true"] { background: var(--selected); font-weight: 500; }
#problem {
  position: absolute; inset: auto 2px 2px; margin: 0; padding: 10px 14px; border-radius: 0 0 6px 6px;
  border-top: 1px solid var(--line); background: var(--surface); color: var(--alarm);
}
#problem:empty { display: none; }
footer { grid-row: 4; align-items: center; }
footer output {
  flex: 1; min-width: 0; color: var(--text-muted); overflow: hidden; white-space: nowrap;
  text-overflow: ellipsis; direction: rtl; text-align: left; unicode-bidi: plaintext;
}
.buttons { flex-wrap: nowrap; }
`;
