import { DAY_OPS_GROUND, NIGHT_OPS_GROUND, type ThemePreference } from "../../../common/theme.js";
import type { Ground } from "./dialogWindow.js";
import { escapeHtml } from "./groundPage.js";

/** The ground colour of a dialog: one for each preference while the theme follows the system. */
export function dialogGround(theme: ThemePreference): Ground {
  return {
    light: theme === "dark" ? NIGHT_OPS_GROUND : DAY_OPS_GROUND,
    dark: theme === "light" ? DAY_OPS_GROUND : NIGHT_OPS_GROUND,
  };
}

/** A whole document in the application's look. It loads nothing and reaches nothing. */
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
  body: string;
  script: string;
}): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy"
  content="default-src 'none'; img-src data:; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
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

/** By day and by night, under the names and with the values of the page's own tokens. */
export const DIALOG_COLOURS: Record<string, [day: string, night: string]> = {
  ground: [DAY_OPS_GROUND, NIGHT_OPS_GROUND],
  surface: ["#fdfcf9", "#12161d"],
  line: ["#dad7cc", "#232933"],
  "line-strong": ["#b5b1a3", "#3d4654"],
  text: ["#1c2027", "#e9e7e0"],
  "text-muted": ["#565b64", "#a6abb4"],
  accent: ["#8a5207", "#e5aa4c"],
  "on-accent": ["#fffdf8", "#1b1203"],
  pending: ["#80560a", "#e0b25a"],
  alarm: ["#a32a1e", "#f0897b"],
  live: ["#1f5d96", "#7fb5e6"],
};

const LOOK = Object.entries(DIALOG_COLOURS)
  .map(([name, [day, night]]) => `--${name}: light-dark(${day}, ${night});`)
  .join(" ");

const BASE_STYLE = `
* { box-sizing: border-box; }
html { height: 100%; background: var(--ground); }
body {
  margin: 0; padding: 20px; color: var(--text); cursor: default; user-select: none;
  font: 14px/1.5 Inter, "Segoe UI", system-ui, "Noto Sans", "DejaVu Sans", sans-serif;
}
button, input { font: inherit; color: inherit; }
button {
  min-width: 88px; padding: 6px 14px; border: 1px solid var(--line); border-radius: 6px;
  background: var(--surface);
}
button:hover:not(:disabled) { border-color: var(--line-strong); }
button.primary { background: var(--accent); border-color: var(--accent); color: var(--on-accent); }
button:disabled { opacity: 0.45; }
input {
  padding: 6px 10px; border: 1px solid var(--line); border-radius: 6px; background: var(--surface);
}
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
.buttons { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; }
`;
