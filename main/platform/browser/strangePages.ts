/** A page that appeared in the browser although nobody here asked for it. */
export interface StrangePage {
  /** The program that runs the browser. */
  browser: string;
  address: string;
  /** Another page opened it. */
  hasOpener: boolean;
}

/** Edge has an address of its own, and loads the page from another one. */
const NEW_TAB = /^(?:(?:chrome|edge):\/\/new-?tab|https:\/\/ntp\.msn\.com\/edge\/)/;

/**
 * What the operator wants on a Mac, where the Dock icon, the menu bar and links from other programs
 * lead to the browser that draws the windows.
 */
export function wishBehind({
  address,
  hasOpener,
}: Pick<StrangePage, "address" | "hasOpener">): "window" | "visit" | "nothing" {
  if (hasOpener) return "nothing";
  if (NEW_TAB.test(address)) return "window";
  return /^https?:/.test(address) ? "visit" : "nothing";
}
