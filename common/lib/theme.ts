export const THEME_PREFERENCES = ["system", "light", "dark"] as const;

/** What the operator chose. */
export type ThemePreference = (typeof THEME_PREFERENCES)[number];
/** What is on the screen. */
export type ThemeName = Exclude<ThemePreference, "system">;

export const THEME_LABEL: Record<ThemeName, string> = { dark: "Dark", light: "Light" };

/** The ground colours of the themes; `--ground` in `src/styles/tokens.css` must equal them. */
export const NIGHT_OPS_GROUND = "#0b0e13";
export const DAY_OPS_GROUND = "#f5f4ef";
