/**
 * What the maker of a build fills in. An address that isn't set has a reserved host that no
 * network knows, and whatever would use it says so (`isSet`).
 */
export const DOCS_URL = "https://docs.ostrand.invalid/";
export const DOWNLOAD_URL = "https://download.ostrand.invalid/";
export const PUBLISHER: string | null = null;
/** The maker's own pages, as evidence packs name them. */
export const MAKER_URL = "https://www.ostrand.invalid/";
/** Where people write who have questions. */
export const SUPPORT_EMAIL: string | null = null;

/** The hosted service: an origin, without a slash at its end. */
export const DEFAULT_API_BASE = "https://api.ostrand.invalid";
/** Signing in to the web workspace with other accounts. An empty id: this build has none of them. */
export const MICROSOFT_CLIENT_ID: string = "";
export const MICROSOFT_AUTHORITY = "https://login.microsoftonline.com/common";
export const MICROSOFT_SCOPES: readonly string[] = ["User.Read"];
export const GOOGLE_CLIENT_ID: string = "";
export const GOOGLE_SIGN_IN_SCRIPT = "https://accounts.google.com/gsi/client";
/** Where the operator confirms a sign-in: the product's site, and its older address. */
export const VERIFICATION_ORIGINS: readonly string[] = [
  "https://www.ostrand.invalid",
  "https://app.ostrand.invalid",
];
/** The service that signs what agents were told and answered. */
export const EVIDENCE_SERVICE_ADDRESS = "https://evidence.ostrand.invalid";
/**
 * The keys that the hosted service seals packs and signs acceptances with: "sha256:" and the SHA-256
 * of each key's DER form. A new key is added before the old one retires.
 */
export const BUILTIN_RELEASE_PACK_TRUST_ANCHORS: readonly string[] = [];
/** Empty: the service knows the tenant from the operator's token. */
export const EVIDENCE_TENANT_ID: string = "";
/** Whether that service may put the narration of a board into prose. */
export const NARRATIVE_ENABLED: boolean = false;
/** What the service's invitation codes begin with. null: any three lower-case letters and `_`. */
export const INVITATION_PREFIX: string | null = null;
/** Where usage events go, once the operator has agreed to them. */
export const ANALYTICS_TRACK_URL = "https://analytics.ostrand.invalid/track";
/** Names the project there; it can only add events. Empty: nothing is ever sent. */
export const BUILT_IN_ANALYTICS_TOKEN: string = "";
/** The folder that holds `releases.json`. */
export const UPDATE_FEED_URL = "https://updates.ostrand.invalid/";
/** Of the key that signs releases, the public half: Ed25519, SPKI in base64. */
export const UPDATE_KEY: string | null = null;

/** Names the application to the system; the installer must use the same. */
export const APPLICATION_ID = "invalid.ostrand.desktop";

export { version as PRODUCT_VERSION } from "../package.json";

export const PRODUCT_NAME = "Ostrand";
/** The title of a window whose page has set none. */
export const WINDOW_TITLE = "Quellan Ostrand";

export function isSet(address: string): boolean {
  return !new URL(address).hostname.endsWith(".invalid");
}
