import { readFileSync } from "node:fs";
import { escapeHtml } from "../../../common/lib/html.js";
import type { WindowOptions } from "../desktop.js";

/** What a new window shows until its page is there: nothing but its colour. */
export function groundPage({
  title,
  background,
}: Pick<WindowOptions, "title" | "background">): string {
  const { light, dark } =
    typeof background === "string" ? { light: background, dark: background } : background;
  return `<!doctype html><title>${escapeHtml(title)}</title><style>
html { background: ${light}; }
@media (prefers-color-scheme: dark) { html { background: ${dark}; } }
</style>`;
}

/** A page as an address that needs no file. Half a character, left by cutting a text, fits in none. */
export function htmlAddress(html: string): string {
  return `data:text/html;charset=utf-8,${encodeURIComponent(html.toWellFormed())}`;
}

/** An image as an address that needs no file: a page may not be able to read one. Empty without. */
export function imageAddress(file: string | undefined): string {
  if (!file) return "";
  try {
    return `data:;base64,${readFileSync(file, "base64")}`;
  } catch {
    return "";
  }
}

/** Runs in the page. The system takes a window's icon from its page. */
export function showIcon(address: string): void {
  if (!address || document.querySelector("link[rel~=icon]")) return;
  const link = document.createElement("link");
  link.rel = "icon";
  link.href = address;
  document.head.append(link);
}
