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
  surface: ["#ffffff", "#151a21"],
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
