import { readFileSync } from "node:fs";
import { escapeHtml } from "../../../common/lib/html.js";
import type { WindowOptions } from "../desktop.js";

/** What a new window shows until its page is loaded: only the background colour. */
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

/**
 * Turns HTML into a `data:` address. A lone surrogate, as left by cutting a text, would make the
 * encoding fail.
 */
export function htmlAddress(html: string): string {
  return `data:text/html;charset=utf-8,${encodeURIComponent(html.toWellFormed())}`;
}

/**
 * Turns an image into a `data:` address, because a page may not be able to read files. Empty
 * without an image.
 */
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
