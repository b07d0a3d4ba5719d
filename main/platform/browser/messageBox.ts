import type { ThemePreference } from "../../../common/theme.js";
import type { MessageBox } from "../desktop.js";
import { dialogPage } from "./dialogLook.js";
import type { DialogWindow } from "./dialogWindow.js";
import { escapeHtml } from "./groundPage.js";

export const MESSAGE_BOX_WIDTH = 540;

/** The page of a message box. Its `answer` is the index of the button that was chosen. */
export function messageBoxPage(box: MessageBox, theme: ThemePreference): string {
  const buttons = box.buttons.map((label, index) => {
    const primary = index === box.defaultButton ? ' class="primary" autofocus' : "";
    return `<button${primary}>${escapeHtml(label)}</button>`;
  });
  return dialogPage({
    title: box.title,
    theme,
    style: STYLE,
    body: `
<main role="alertdialog" aria-labelledby="message" aria-describedby="detail">
  ${box.kind === "warning" ? WARNING_SIGN : INFORMATION_SIGN}
  <div>
    <h1 id="message">${escapeHtml(box.message)}</h1>
    <p id="detail">${escapeHtml(box.detail ?? "")}</p>
  </div>
</main>
<div class="buttons">${buttons.join("")}</div>`,
    script: `(${answerByButton})(${box.cancelButton});`,
  });
}

/** Waits for the choice. Closing the box is the cancel button. */
export async function chosenButton(window: DialogWindow, box: MessageBox): Promise<number> {
  const cancelled = window.closed.then(() => box.cancelButton);
  const chosen = window.evaluate("answer").catch(() => cancelled);
  const answer = await Promise.race([chosen, cancelled]);
  window.destroy();
  return typeof answer === "number" ? answer : box.cancelButton;
}

function answerByButton(cancelButton: number): void {
  const buttons = [...document.querySelectorAll("button")];
  const answer = new Promise<number>((resolve) => {
    for (const [index, button] of buttons.entries()) {
      button.addEventListener("click", () => resolve(index));
    }
    addEventListener("keydown", (event) => {
      if (event.key === "Escape") resolve(cancelButton);
      const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
      if (!step) return;
      const current = buttons.indexOf(document.activeElement as HTMLButtonElement);
      buttons[(current + step + buttons.length) % buttons.length]?.focus();
    });
  });
  Object.assign(window, { answer });
}

const STYLE = `
main { display: grid; grid-template-columns: 32px 1fr; gap: 16px; }
svg { width: 32px; height: 32px; fill: none; stroke-width: 1.75; stroke-linecap: round; }
h1 { margin: 4px 0 0; font-size: 16px; font-weight: 600; line-height: 1.4; }
p { margin: 6px 0 0; color: var(--text-muted); user-select: text; cursor: text; }
h1, p { white-space: pre-line; overflow-wrap: anywhere; }
p:empty { display: none; }
/* A text longer than the display scrolls above the buttons. */
.buttons {
  position: sticky; bottom: 0; margin: 4px -20px -20px; padding: 20px; background: var(--ground);
}
`;

const WARNING_SIGN = `<svg viewBox="0 0 24 24" stroke="var(--pending)" aria-hidden="true">
<path stroke-linejoin="round" d="M12 3.5 2.5 20h19L12 3.5ZM12 10v4.5M12 17.2v.1"/></svg>`;
const INFORMATION_SIGN = `<svg viewBox="0 0 24 24" stroke="var(--live)" aria-hidden="true">
<circle cx="12" cy="12" r="9"/><path d="M12 11v5.5M12 7.7v.1"/></svg>`;
