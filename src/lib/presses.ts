/** How the operator presses what is on the page: by mouse or by key, and how often in a row. */

let isByMouse = false;
/** Whether one of the last quick clicks was on a button, and whether there were several. */
let isOnButton = false;
let isRepeated = false;
/** Where the quick clicks began, if it is a button that goes on by one. */
let stepButton: HTMLElement | null = null;
/** The last press on a button, and whether the newest one repeats it. */
let pressed: PointerEvent | null = null;
let isHeldBack = false;

document.addEventListener("pointerdown", notePress, true);
document.addEventListener("pointerup", holdBack, true);
document.addEventListener("keydown", noteKey, true);
document.addEventListener("mousedown", noteClick, true);
document.addEventListener("click", ignoreRepeated, true);

/**
 * Whether the operator pressed the mouse last, and not a key. Keys with which he reads on don't count:
 * the space bar also opens a task again that he has just closed, and would then decide on it.
 */
export const pressedByMouse = () => isByMouse;

/** The page doesn't see a click on a notification, after which the operator wants to read too. */
export function noteClickOutside(): void {
  isByMouse = true;
}

function noteKey({ key }: KeyboardEvent): void {
  if (["Tab", "Enter", "F6"].includes(key)) isByMouse = false;
}

/**
 * Lists and menus open when they are pressed, and the second press of a double click would close them
 * again. The browser counts only clicks, so time and place have to tell.
 */
function notePress(event: PointerEvent): void {
  isByMouse = true;
  const { target, timeStamp, x, y } = event;
  isHeldBack =
    pressed !== null &&
    timeStamp - pressed.timeStamp < 500 &&
    Math.hypot(x - pressed.x, y - pressed.y) <= 3;
  const isOnOne = target instanceof Element && target.closest(BUTTONS) !== null;
  pressed = isHeldBack || isOnOne ? event : null;
  holdBack(event);
}

/** Also the end of the press, which a menu's item would take for a click of its own. */
function holdBack(event: Event): void {
  if (isHeldBack) event.stopPropagation();
}

function noteClick(event: MouseEvent): void {
  const { detail, target } = event;
  // A screen reader presses like a mouse, but without counting.
  if (detail === 0) isByMouse = false;
  const place = target instanceof Element ? target : null;
  if (detail < 2) stepButton = place?.closest<HTMLElement>("[data-each-click]") ?? null;
  const isHere = isHeldBack || Boolean(place?.closest(BUTTONS));
  isOnButton = isHere || (detail > 1 && isOnButton);
  isRepeated = detail > 1 && isOnButton;
  ignoreRepeated(event);
}

const BUTTONS = "button, summary, [role=button], [role=option], [role^=menuitem]";

/**
 * Many people double-click each button. Of several quick clicks, only the first counts: the others
 * would press what has just appeared there, or take the focus out of what it has opened. A button that
 * goes on by one has `data-each-click`: it gets all of them, also when what it shows has moved it.
 */
export function ignoreRepeated(event: Event): void {
  if (!isRepeated || event.defaultPrevented) return;
  // A first click has 1 here, and a key 0.
  if (event instanceof MouseEvent && event.detail < 2) return;
  event.preventDefault();
  event.stopPropagation();
  if (event.type === "click") stepButton?.click();
}
