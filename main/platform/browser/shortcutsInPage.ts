import type { PageKey } from "./menuKeys.js";

/**
 * Decides for each key whether the menu gets it, the page or nobody, because the browser has shortcuts
 * of its own. `pageScript` inserts this function into pages as text.
 */
export function takeShortcuts(
  tell: (pressed: [kind: "key", index: number]) => void,
  keys: readonly PageKey[],
  macOS: boolean,
): void {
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
}
