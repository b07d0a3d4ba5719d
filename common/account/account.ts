/** What the page gets to know of the operator's account. Nothing here ever holds a token or a key. */

export interface AccountSessionDescription {
  signedIn: boolean;
  email: string | null;
  source: "session" | "none";
  /** The system's key store can be used. Without one nobody can sign in. */
  storeAvailable: boolean;
  /** Only while a second identity provider is offered. */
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

/** `interval`: the seconds to wait between two looks. */
export type BrowserSignInBegun = { ok: true; expiresAt: string; interval: number };

/** While waiting, only a `network` failure leaves the sign-in open; every other one has ended it. */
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

/** The model providers for which the operator may bring a key of his own. */
export const BYO_PROVIDERS = ["anthropic", "openai", "google", "kimi"] as const;
export type ByoProvider = (typeof BYO_PROVIDERS)[number];

/** The operator's own keys. */
export type ProviderKeys = Partial<Record<ByoProvider, string>>;

export interface ProviderKeysDescription {
  configured: Record<ByoProvider, boolean>;
  storeAvailable: boolean;
}

/** In UTF-16 code units, as a text field counts. */
export const DRAFT_TEXT_MAX = 4000;

export interface StoredDraft {
  text: string;
  /** Of a message whose sending was begun: sent again, it goes out under the same id. */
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

/** `scope`: "team:" and a workspace's id, or "slack:" and a task's id. */
export interface DraftRequest {
  scope: string;
}

export interface SaveDraftRequest extends DraftRequest {
  draft: Omit<StoredDraft, "savedAt">;
}

export interface ClearDraftRequest extends DraftRequest {
  messageId?: string;
}
