import { notify } from "./notify.js";

/**
 * Browsers cut a pasted text at the field's limit without a word. The operator must know it, because
 * he expects his agents to read all of it.
 */
export function tellOfCutPastes(): void {
  document.addEventListener("paste", ({ target, clipboardData }) => {
    const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement;
    if (!isField || target.maxLength < 0) return;
    const { value, selectionStart, selectionEnd, maxLength } = target;
    const replaced = (selectionEnd ?? 0) - (selectionStart ?? 0);
    const pasted = clipboardData?.getData("text").replaceAll("\r\n", "\n") ?? "";
    const missing = value.length - replaced + pasted.length - maxLength;
    if (missing <= 0) return;
    notify.warning(
      `This field takes ${maxLength.toLocaleString("en")} characters. The last ${missing.toLocaleString("en")} of your text don't fit and were left out.`,
    );
  });
}
