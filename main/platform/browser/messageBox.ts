/*
 * Builds the HTML of a message box and waits for the index of the button that the user picks. Each
 * button carries its index from the caller's list as its value, so the order on screen never
 * changes the answer. A script inserted into the page turns clicks and keys into one promise,
 * which is read from the main process and raced against the window's closing. Whichever settles
 * first decides, and then the window is destroyed.
 */
import { escapeHtml } from "../../../common/lib/html.js";
import type { ThemePreference } from "../../../common/lib/theme.js";
import type { MessageBox } from "../desktop.js";
import { dialogPage } from "./dialogLook.js";
import type { DialogWindow } from "./dialogWindow.js";

export const MESSAGE_BOX_WIDTH = 540;

/**
 * The HTML of a message box. Its global `answer` is a promise of the index of the chosen button.
 */
export function messageBoxPage(box: MessageBox, theme: ThemePreference): string {
  // Cancel is always shown first and the main button last, whatever their order in the list.
  const place = (index: number) =>
    index === box.defaultButton ? 1 : index === box.cancelButton ? -1 : 0;
  // With the buttons Save, Discard, Cancel, a default of 0 and a cancel of 2, the places are 1, 0
  // and -1. The page then shows Cancel, Discard, Save with the values 2, 1, 0. Buttons with equal
  // places keep the caller's order.
  const buttons = box.buttons
    .map((label, index) => ({ label, index }))
    .sort((one, other) => place(one.index) - place(other.index))
    .map(({ label, index }) => {
      const primary = index === box.defaultButton ? ' class="primary" autofocus' : "";
      return `<button value="${index}"${primary}>${escapeHtml(label)}</button>`;
    });
  return dialogPage({
    title: box.title,
    theme,
    style: STYLE,
    body: `
<div role="alertdialog" aria-labelledby="message" aria-describedby="detail">
  <main>
    <i class="${box.kind}"></i>
    <div>
      <h1 id="message">${escapeHtml(box.message)}</h1>
      <p id="detail">${escapeHtml(box.detail ?? "")}</p>
    </div>
  </main>
  <div class="buttons">${buttons.join("")}</div>
</div>`,
    script: `(${answerByButton})(${box.cancelButton}, ${box.quitButton});`,
  });
}

/** Waits for the choice. Closing the window counts as Cancel. */
export async function chosenButton(window: DialogWindow, box: MessageBox): Promise<number> {
  const closed = box.over ? Promise.race([window.closed, box.over]) : window.closed;
  const cancelled = closed.then(() => box.cancelButton);
  // A failed evaluation must not reject the whole call, so it waits for the closing and then
  // counts as Cancel.
  const chosen = window.evaluate("answer").catch(() => cancelled);
  const answer = await Promise.race([chosen, cancelled]);
  window.destroy();
  // The answer comes from the page, so anything but a number becomes Cancel.
  return typeof answer === "number" ? answer : box.cancelButton;
}

/**
 * Inserted into the page as text, so it can use only its arguments and the page's globals. A
 * missing quit button is written into the call as the word undefined, which is still valid script.
 */
function answerByButton(cancelButton: number, quitButton?: number): void {
  const buttons = [...document.querySelectorAll("button")];
  const answer = new Promise<number>((resolve) => {
    for (const button of buttons) {
      button.addEventListener("click", () => resolve(Number(button.value)));
    }
    addEventListener("keydown", (event) => {
      if (event.key === "Escape") resolve(cancelButton);
      const quits = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === "q";
      // Whoever holds the keys that opened this box hasn't pressed them again.
      if (quits && !event.repeat && quitButton !== undefined) resolve(quitButton);
      const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
      if (!step) return;
      const current = buttons.indexOf(document.activeElement as HTMLButtonElement);
      // Adding the length keeps the index from going negative: with three buttons, left from 0
      // gives 2, and right from 2 gives 0. If no button has the focus, current is -1 and right
      // leads to the first.
      buttons[(current + step + buttons.length) % buttons.length]?.focus();
    });
  });
  Object.assign(window, { answer });
}

const STYLE = `
/* Its height is measured in this width, also while a scroll bar or a wider window is there. */
html { overflow-x: hidden; }
body { width: min(${MESSAGE_BOX_WIDTH}px, 100vw); }
main { display: grid; grid-template-columns: 9px 1fr; gap: 12px; }
i { width: 9px; height: 9px; margin-top: 5px; }
.warning { border-radius: 1px; background: var(--pending); }
.information { border-radius: 50%; background: var(--live); }
p { margin: 12px 0 0; color: var(--text-muted); user-select: text; cursor: text; }
h1, p { white-space: pre-line; overflow-wrap: anywhere; }
p:empty { display: none; }
/* A text longer than the display scrolls above the buttons. */
.buttons {
  position: sticky; bottom: 0; margin: 0 -24px -24px; padding: 16px 24px 24px; background: var(--surface);
}
`;
