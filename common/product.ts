/**
 * Values that whoever builds the product fills in. An address that isn't set has a reserved host
 * that can't exist, and the feature that needs it says so (see `isSet`).
 */
export const DOCS_URL = "https://docs.ostrand.invalid/";
export const DOWNLOAD_URL = "https://download.ostrand.invalid/";
export const PUBLISHER: string | null = null;
/** The maker's website, as named in evidence packs. */
export const MAKER_URL = "https://www.ostrand.invalid/";
/** The address for questions. */
export const SUPPORT_EMAIL: string | null = null;

/** The origin of the hosted service, without a final slash. */
export const DEFAULT_API_BASE = "https://api.ostrand.invalid";
/**
 * Signing in to the web workspace with other accounts. With an empty id, that account can't be
 * used.
 */
export const MICROSOFT_CLIENT_ID: string = "";
export const MICROSOFT_AUTHORITY = "https://login.microsoftonline.com/common";
export const MICROSOFT_SCOPES: readonly string[] = ["User.Read"];
export const GOOGLE_CLIENT_ID: string = "";
export const GOOGLE_SIGN_IN_SCRIPT = "https://accounts.google.com/gsi/client";
/**
 * The sites on which the operator can confirm a sign-in: the product's own, and its former address.
 */
export const VERIFICATION_ORIGINS: readonly string[] = [
  "https://www.ostrand.invalid",
  "https://app.ostrand.invalid",
];
/** The service that signs what agents were told and what they answered. */
export const EVIDENCE_SERVICE_ADDRESS = "https://evidence.ostrand.invalid";
/**
 * The keys with which the hosted service seals packs and signs acceptances, each as "sha256:" and
 * the SHA-256 of its DER form. Add a new key before the old one retires.
 */
export const BUILTIN_RELEASE_PACK_TRUST_ANCHORS: readonly string[] = [];
/** When empty, the service derives the tenant from the operator's token. */
export const EVIDENCE_TENANT_ID: string = "";
/** Whether that service may turn the narration of a board into prose. */
export const NARRATIVE_ENABLED: boolean = false;
/**
 * The prefix of the service's invitation codes. Null accepts any three lower-case letters and `_`.
 */
export const INVITATION_PREFIX: string | null = null;
/** Receives usage events, once the operator has agreed to send them. */
export const ANALYTICS_TRACK_URL = "https://analytics.ostrand.invalid/track";
/** Identifies the project there and only permits adding events. When empty, nothing is sent. */
export const BUILT_IN_ANALYTICS_TOKEN: string = "";
/** The folder that holds `releases.json`. */
export const UPDATE_FEED_URL = "https://updates.ostrand.invalid/";
/** The public half of the key that signs releases: Ed25519, SPKI in base64. */
export const UPDATE_KEY: string | null = null;

/** Identifies the application to the system. The installer must use the same id. */
export const APPLICATION_ID = "invalid.ostrand.desktop";

export const PRODUCT_NAME = "Ostrand";
/** The title of a window whose page hasn't set one. */
export const WINDOW_TITLE = "Quellan Ostrand";

export function isSet(address: string): boolean {
  return !new URL(address).hostname.endsWith(".invalid");
}
