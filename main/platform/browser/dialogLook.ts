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

const LOOK = `
  --ground: light-dark(${DAY_OPS_GROUND}, ${NIGHT_OPS_GROUND});
  --surface: light-dark(#fffefa, #131820);
  --line: light-dark(#d9d6cb, #2a313d);
  --text: light-dark(#1d2026, #e7eaf0);
  --dim: light-dark(#5b5f68, #9aa3b2);
  --accent: light-dark(#2b5fc4, #7aa7ff);
  --on-accent: light-dark(#ffffff, #0b0e13);
  --warning: light-dark(#9a5b00, #f0b45a);
  --error: light-dark(#b3261e, #ff8f84);
`;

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
button:hover:not(:disabled) { border-color: var(--dim); }
button.primary { background: var(--accent); border-color: var(--accent); color: var(--on-accent); }
button:disabled { opacity: 0.45; }
input {
  padding: 6px 10px; border: 1px solid var(--line); border-radius: 6px; background: var(--surface);
}
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px; }
.buttons { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; }
`;
