export const THEME_PREFERENCES = ["system", "light", "dark"] as const;

/** The operator's choice. */
export type ThemePreference = (typeof THEME_PREFERENCES)[number];
/** The theme on the screen. */
export type ThemeName = Exclude<ThemePreference, "system">;

export const THEME_LABEL: Record<ThemeName, string> = { dark: "Dark", light: "Light" };

/**
 * The background colours of the themes. `--ground` in `src/styles/tokens.css` must have the same
 * values.
 */
export const NIGHT_OPS_GROUND = "#0b0e13";
export const DAY_OPS_GROUND = "#f5f4ef";
