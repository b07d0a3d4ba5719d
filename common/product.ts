/**
 * What the maker of a build fills in. An address that isn't set has a reserved host that no
 * network knows, and whatever would use it says so (`isSet`).
 */
export const DOCS_URL = "https://docs.ostrand.invalid/";
export const DOWNLOAD_URL = "https://download.ostrand.invalid/";
export const PUBLISHER: string | null = null;

/** Names the application to the system; the installer must use the same. */
export const APPLICATION_ID = "invalid.ostrand.desktop";

export const PRODUCT_NAME = "Ostrand";
/** The title of a window whose page has set none. */
export const WINDOW_TITLE = "Quellan Ostrand";

export function isSet(address: string): boolean {
  return !new URL(address).hostname.endsWith(".invalid");
}
