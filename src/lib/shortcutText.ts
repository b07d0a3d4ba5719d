/** A shortcut as this system's users know it, for example "Ctrl+N", and "Cmd+N" on a Mac. */
export function shortcutText(key: string, userAgent = navigator.userAgent): string {
  return `${userAgent.includes("Macintosh") ? "Cmd" : "Ctrl"}+${key}`;
}
