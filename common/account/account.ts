/** What the page may know of the operator's account. Tokens and keys never reach it. */

export interface AccountSessionDescription {
  signedIn: boolean;
  email: string | null;
  source: "session" | "none";
  /** Whether the system's key store can be used. Without one nobody can sign in. */
  storeAvailable: boolean;
  /** Present only while a second identity provider is offered. */
  issuerKind?: "supabase" | "email_link" | null;
}

export interface OperatorJwtDescription {
  configured: boolean;
  source: "secure_store" | "env_var" | "none";
  storeAvailable: boolean;
}

export type BrowserSignInError =
  | "not_configured"
  | "superseded"
  | "network"
  | "backend_error"
  | "invalid_verification_url"
  | "browser_open_failed"
  | "not_started"
  | "expired"
  | "validation"
  | "mismatch"
  | "credential_storage";

export interface BrowserSignInFailure {
  ok: false;
  error: BrowserSignInError;
  message: string;
  status?: number;
}

/** `interval` is the number of seconds to wait between two polls. */
export type BrowserSignInBegun = { ok: true; expiresAt: string; interval: number };

/** A `network` failure leaves a pending sign-in open; every other failure ends it. */
export type BrowserSignInState =
  | { ok: true; state: "pending"; expiresAt: string; interval: number }
  | { ok: true; state: "confirm"; email: string; confirmationId: string }
  | { ok: true; state: "complete"; email: string }
  | { ok: true; state: "declined" }
  | BrowserSignInFailure;

export type LogoutResult = { ok: true } | { ok: false; error: string; message: string };

export type CredentialWriteOutcome =
  | { ok: true; cleared: boolean }
  | { ok: false; reason: "invalid_input" | "unavailable" | "write_failed"; message: string };

/** The model providers for which the operator may store an API key. */
export const BYO_PROVIDERS = ["anthropic", "openai", "google", "kimi"] as const;
export type ByoProvider = (typeof BYO_PROVIDERS)[number];

/** The operator's own API keys. */
export type ProviderKeys = Partial<Record<ByoProvider, string>>;

export interface ProviderKeysDescription {
  configured: Record<ByoProvider, boolean>;
  storeAvailable: boolean;
}

/** In UTF-16 code units, which is how a text field counts. */
export const DRAFT_TEXT_MAX = 4000;

export interface StoredDraft {
  text: string;
  /** Set once sending has begun, so that a retry goes out under the same id. */
  messageId?: string;
  savedAt: string;
}

export interface DraftFailure {
  ok: false;
  reason: "invalid_input" | "signed_out" | "unavailable" | "write_failed";
  message: string;
}

export type DraftResult = { ok: true } | DraftFailure;
export type DraftReadResult = { ok: true; draft: StoredDraft | null } | DraftFailure;

/** `scope` is "team:" with a workspace's id, or "slack:" with a task's id. */
export interface DraftRequest {
  scope: string;
}

export interface SaveDraftRequest extends DraftRequest {
  draft: Omit<StoredDraft, "savedAt">;
}

export interface ClearDraftRequest extends DraftRequest {
  messageId?: string;
}
