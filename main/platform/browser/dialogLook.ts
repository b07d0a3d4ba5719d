/*
 * Builds the complete HTML document of a dialog from a title, style, body and script, and names
 * the background colours for its window. The colour table becomes CSS variables and the fonts
 * become embedded data once, while the module loads, and each document then carries both. The
 * caller's style follows the base style, so it wins between rules of equal specificity.
 */
import { createRequire } from "node:module";
import { escapeHtml } from "../../../common/lib/html.js";
import {
  DAY_OPS_GROUND,
  NIGHT_OPS_GROUND,
  type ThemePreference,
} from "../../../common/lib/theme.js";
import type { Ground } from "./dialogWindow.js";
import { imageAddress } from "./groundPage.js";

/**
 * The background colours of a dialog, for light and dark. If the theme is fixed, both are the same.
 */
export function dialogGround(theme: ThemePreference): Ground {
  // With "dark", both values are `#151a21`; with "system", light is `#ffffff` and dark is
  // `#151a21`.
  const [day, night] = SURFACE;
  return { light: theme === "dark" ? night : day, dark: theme === "light" ? day : night };
}

/** A complete HTML document in the application's style. It loads nothing else. */
export function dialogPage({
  title,
  theme,
  style,
  body,
  script,
}: {
  title: string;
  theme: ThemePreference;
  style: string;
  /**
   * Inserted as HTML without escaping, unlike the title, so the caller has to escape any text in
   * it.
   */
  body: string;
  /**
   * Runs inside a block. Its outermost `const` and `let` names stay there, so they don't become
   * globals of the page.
   */
  script: string;
}): string {
  // In the script, a backslash goes between `<` and `/`. Within a JavaScript string this means the
  // same, but it can't end the script element early. The script may also call `__name`, which just
  // returns its first argument.
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy"
  content="default-src 'none'; img-src data:; font-src data:; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
<title>${escapeHtml(title)}</title>
<style>
:root { color-scheme: ${theme === "system" ? "light dark" : theme}; ${LOOK} }
${BASE_STYLE}
${style}
</style>
<body>${body}</body>
<script>{ const __name = (named) => named; ${script.replaceAll("</", "<\\/")} }</script>
</html>`;
}

/**
 * Has to stand above the table, which reads it while the module loads.
 */
const SURFACE: [day: string, night: string] = ["#ffffff", "#151a21"];

/**
 * The colours of the light and the dark theme, with the names and values of the page's own tokens.
 */
export const DIALOG_COLOURS: Record<string, [day: string, night: string]> = {
  ground: [DAY_OPS_GROUND, NIGHT_OPS_GROUND],
  surface: SURFACE,
  hover: ["rgb(23 27 34 / 4%)", "rgb(233 235 239 / 5%)"],
  selected: ["#e6e4dc", "#232a34"],
  line: ["#dfdcd3", "#242b35"],
  "line-strong": ["#bcb9ae", "#3f4958"],
  "line-field": ["#87867f", "#6b7585"],
  text: ["#171b22", "#e7e9ed"],
  "text-muted": ["#4d535d", "#a9afb9"],
  accent: ["#171b22", "#e7e9ed"],
  "accent-hover": ["#363d49", "#ffffff"],
  "on-accent": ["#ffffff", "#10141a"],
  pending: ["#855000", "#e3b255"],
  alarm: ["#a92b1d", "#f28c7e"],
  live: ["#1b5c97", "#82b7e8"],
};

/**
 * Gives entries such as `--text: light-dark(#171b22, #e7e9ed);`. Which of the two applies depends
 * on the `color-scheme` that `dialogPage` sets, so a fixed theme needs no other variables.
 */
const LOOK = Object.entries(DIALOG_COLOURS)
  .map(([name, [day, night]]) => `--${name}: light-dark(${day}, ${night});`)
  .join(" ");

/** The fonts are embedded, because the document can't load any files. */
const TYPEFACES = [
  ["Inter", "inter", "100 900"],
  ["JetBrains Mono", "jetbrains-mono", "100 800"],
].map(([family, name, weights]) => {
  const file = `@fontsource-variable/${name}/files/${name}-latin-wght-normal.woff2`;
  // An uninstalled font package throws here, while the module loads. A file that is found but
  // can't be read only gives an empty address, and the text then uses the next font of its list.
  const address = imageAddress(createRequire(import.meta.url).resolve(file));
  return `@font-face { font-family: "${family}"; font-weight: ${weights}; src: url("${address}"); }`;
});

const BASE_STYLE = `
${TYPEFACES.join("\n")}
* { box-sizing: border-box; }
html { height: 100%; background: var(--surface); }
body {
  margin: 0; padding: 24px; color: var(--text); cursor: default; user-select: none;
  font: 13px/1.5 Inter, "Segoe UI", system-ui, "Noto Sans", "DejaVu Sans", sans-serif;
}
h1 { margin: 0; font-size: 15px; font-weight: 600; line-height: 1.25; }
button, input { font: inherit; color: inherit; }
button {
  height: 30px; padding: 0 12px; border: 1px solid var(--line-strong); border-radius: 6px;
  background: var(--surface); font-weight: 500; line-height: 1; white-space: nowrap;
}
button:hover:not(:disabled) { border-color: var(--text-muted); }
button.primary { background: var(--accent); border-color: var(--accent); color: var(--on-accent); }
button.primary:hover:not(:disabled) {
  background: var(--accent-hover); border-color: var(--accent-hover);
}
button.quiet { border-color: transparent; background: none; color: var(--text-muted); }
button:disabled { opacity: 0.45; }
input {
  height: 30px; padding: 4px 8px; border: 1px solid var(--line-field); border-radius: 6px;
  background: var(--surface);
}
input[aria-invalid="true"] { border-color: var(--alarm); }
.measured { font-family: "JetBrains Mono", ui-monospace, monospace; font-size: 12px; }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
input:focus-visible { border-color: var(--accent); outline-width: 1px; outline-offset: 0; }
.buttons { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; }
`;
