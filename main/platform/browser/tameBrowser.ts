import type { PageKey } from "./menuKeys.js";

/** The page's wishes that the browser would otherwise carry out itself. */
type Wish = [kind: "key", index: number] | [kind: "newWindow", address: string];

/**
 * Switches off what is typical of a browser: its shortcuts, context menu, new windows and dropped
 * files. `pageScript` inserts this function into pages as text.
 */
export function tameBrowser(
  tell: (wish: Wish) => void,
  keys: readonly PageKey[],
  macOS: boolean,
): void {
  const isTextField = (event: Event) =>
    event
      .composedPath()
      .some(
        (node) =>
          node instanceof HTMLTextAreaElement ||
          node instanceof HTMLInputElement ||
          (node instanceof HTMLElement && node.isContentEditable),
      );
  const editingKeys = /^([vz]|arrow.*|home|end|backspace|insert|enter|tab|pageup|pagedown)$/;
  // With Shift, these keys would open the element inspector or clear browsing data.
  const editingKeysWithoutShift = /^([acxy]|delete)$/;

  /** Closes, minimises, hides or switches windows, fills the screen, or shows the emoji. */
  const belongsToMac = ({ key, metaKey, ctrlKey, shiftKey, altKey }: KeyboardEvent) =>
    metaKey && !shiftKey && !altKey && (ctrlKey ? /^[f ]$/i : /^[wmh`<]$/i).test(key);

  addEventListener(
    "keydown",
    (event) => {
      if (!event.isTrusted) return;
      const name = event.key.toLowerCase();
      const index = keys.findIndex(
        (key) =>
          (key.key === name || key.code === event.code) &&
          key.ctrl === event.ctrlKey &&
          key.meta === event.metaKey &&
          key.shift === event.shiftKey &&
          key.alt === event.altKey,
      );
      const key = keys[index];
      if (key) {
        if (key.browser) return;
        event.preventDefault();
        if (!event.repeat) tell(["key", index]);
        return;
      }
      const command = macOS ? event.metaKey : event.ctrlKey;
      // On many keyboards, Ctrl and Alt together type a character.
      const writes = event.getModifierState("AltGraph") || (event.ctrlKey && event.altKey);
      const edits =
        editingKeys.test(name) || (!event.shiftKey && editingKeysWithoutShift.test(name));
      const browserCommand = command && !writes && !edits;
      const browserMenu = !macOS && event.altKey && !command && /^[a-z]$/.test(name);
      const functionKey = /^f\d+$/.test(name) && !event.altKey;
      const taskManager = event.shiftKey && name === "escape";
      if (macOS && belongsToMac(event)) return;
      if (browserCommand || browserMenu || functionKey || taskManager) event.preventDefault();
    },
    true,
  );

  addEventListener("contextmenu", (event) => {
    if (!isTextField(event)) event.preventDefault();
  });

  // Otherwise, dropping a file or link would replace the page.
  for (const type of ["dragover", "drop"] as const) {
    addEventListener(type, (event) => {
      const files = event.dataTransfer?.types.includes("Files");
      if (event.defaultPrevented || (isTextField(event) && !files)) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
    });
  }

  const askForWindow = (address: string) => tell(["newWindow", address]);
  window.open = (address) => {
    askForWindow(new URL(address ?? "", document.baseURI).href);
    return null;
  };
  for (const type of ["click", "auxclick"] as const) {
    addEventListener(
      type,
      (event) => {
        const link = event
          .composedPath()
          .find((node) => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement);
        if (!link?.href || event.button === 2) return;
        const here = ["", "_self", "_top", "_parent"].includes(link.target.toLowerCase());
        const plain = event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey;
        if (here && plain) return;
        event.preventDefault();
        askForWindow(link.href);
      },
      true,
    );
  }
}
