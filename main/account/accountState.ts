import type { BrowserSignInState } from "../../common/account/account.js";
import type { KeyedQueue } from "../../common/lib/keyedQueue.js";
import type { CredentialStore } from "./operatorCreds.js";
import type { AccountIdentity, SupabaseProject } from "./sessionRecord.js";

/** What this process knows of the operator's account with one hosted service. */
export interface Account {
  /** The origin of the service. Credentials are sent nowhere else. */
  apiBase: string;
  isPackaged: boolean;
  fetch: typeof globalThis.fetch;
  store: CredentialStore;

  /** Whoever reads or writes several credential files waits in this queue. */
  queue: KeyedQueue;
  /** Changed by `credentialLock`, sign-in and sign-out. */
  credentials: CredentialMutationState;
  refreshInFlight: Promise<TokenRefreshResult> | undefined;
  signIn: BrowserSignInProgress;
}

/** Counters that let an operation notice that something newer has overtaken it. */
interface CredentialMutationState {
  /** Increases when tokens are written, restored or cleared, and when signing out begins. */
  version: number;
  /**
   * Increases when a session ends, so that a sign-in in progress doesn't store its result
   * afterwards.
   */
  invalidation: number;
  /**
   * The session generation. Increases whenever the stored credentials may belong to another
   * account, but not when tokens are merely renewed.
   */
  accountEpoch: number;
  /** Blocks the account like the marker file, and still does if that file couldn't be written. */
  isQuarantined: boolean;
  /** While this is true, only signing out may unblock the account. */
  logoutPending: boolean;
}

interface BrowserSignInProgress {
  /** Increases when a sign-in begins or is cancelled. Work for an older one is then dropped. */
  generation: number;
  pending?: PendingBrowserSignIn | undefined;
  /** All callers at the same time share one request to the service. */
  poll?: { grant: PendingBrowserSignIn; answer: Promise<BrowserSignInState> } | undefined;
  /** The last confirmation that wasn't answered in time, so that a late answer can be explained. */
  expiredConfirmationId?: string | undefined;
}

export interface PendingBrowserSignIn {
  /** A secret: together with the verifier, it can be exchanged for a session. */
  requestToken: string;
  verifier: string;
  expiresAt: string;
  interval: number;
  /**
   * The state of the account when this sign-in began. Its result is stored only if nothing has
   * changed since.
   */
  generation: number;
  credentialInvalidation: number;
  accountEpoch: number;
  /** Present only while a second identity provider is offered. */
  plan?: SignInPlan;
  /** A session that waits for the operator's confirmation. */
  awaiting?: HeldBrowserSession | undefined;
}

export interface SignInPlan {
  project?: SupabaseProject;
}

export interface SessionTokens {
  accessToken: string;
  refreshToken: string;
}

export interface MintedSession {
  tokens: SessionTokens;
  identity: AccountIdentity;
  /** Ends the session at the service that created it. A failure is ignored. */
  revoke(): Promise<void>;
}

export interface HeldBrowserSession extends MintedSession {
  mintedAt: number;
  /** Set before anything is awaited, so that a session that is being stored isn't revoked. */
  answered: boolean;
  confirmationId: string;
  expiryTimer: NodeJS.Timeout;
}

export type TokenRefreshResult =
  | { ok: true }
  | {
      ok: false;
      error:
        | "credential_storage"
        | "superseded"
        | "no_refresh_token"
        | "network"
        | "backend_error"
        | "invalid_refresh";
      message: string;
      status?: number;
    };
