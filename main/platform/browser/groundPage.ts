import { readFileSync } from "node:fs";
import type { WindowOptions } from "../desktop.js";

/** Stays below what a command line can hold. */
const LARGEST_ICON_BYTES = 60_000;

/** What a new window shows until its page is there: nothing but its colour. */
export function groundPage({
  title,
  background,
  icon,
}: Pick<WindowOptions, "title" | "background" | "icon">): string {
  const { light, dark } =
    typeof background === "string" ? { light: background, dark: background } : background;
  return `<!doctype html><title>${escapeHtml(title)}</title>${iconLink(icon)}<style>
html { background: ${light}; }
@media (prefers-color-scheme: dark) { html { background: ${dark}; } }
</style>`;
}

function iconLink(icon: string | undefined): string {
  if (!icon) return "";
  try {
    const bytes = readFileSync(icon);
    if (bytes.length > LARGEST_ICON_BYTES) return "";
    return `<link rel="icon" href="data:;base64,${bytes.toString("base64")}">`;
  } catch {
    return "";
  }
}

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
