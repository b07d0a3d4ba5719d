import type { BrowserSignInState } from "../../common/account/account.js";
import type { KeyedQueue } from "../../common/lib/keyedQueue.js";
import type { CredentialStore } from "./operatorCreds.js";
import type { AccountIdentity, SupabaseProject } from "./sessionRecord.js";

/** The operator's account with one hosted service, as this process knows it. */
export interface Account {
  /** The origin of the service. Its credentials go nowhere else. */
  apiBase: string;
  isPackaged: boolean;
  fetch: typeof globalThis.fetch;
  store: CredentialStore;

  /** One at a time: whatever reads or writes several credential files. */
  queue: KeyedQueue;
  /** Written by `credentialLock`, sign-in and sign-out. */
  credentials: CredentialMutationState;
  refreshInFlight: Promise<TokenRefreshResult> | undefined;
  signIn: BrowserSignInProgress;
}

/** What an operation compares to learn whether something newer overtook it. */
export interface CredentialMutationState {
  /** Advances when tokens are written, put back or cleared, and when a sign-out begins. */
  version: number;
  /** Advances when a session ends. A sign-in under way must not commit over that. */
  invalidation: number;
  /**
   * The account session generation: advances when the stored credentials may come to belong to
   * another account, and never when their tokens are merely renewed.
   */
  accountEpoch: number;
  /** Stands for the marker, and outlives one that couldn't be written. */
  isQuarantined: boolean;
  /** Only the sign-out itself may lift the quarantine then. */
  logoutPending: boolean;
}

interface BrowserSignInProgress {
  /** Advances with every begin and cancel: whoever still works for an older one is superseded. */
  generation: number;
  pending?: PendingBrowserSignIn | undefined;
  /** All who ask at once share one look at the service. */
  poll?: { grant: PendingBrowserSignIn; answer: Promise<BrowserSignInState> } | undefined;
  /** The last question that nobody answered in time, so that a late answer is told why. */
  expiredConfirmationId?: string | undefined;
}

export interface PendingBrowserSignIn {
  /** With the verifier it is worth a session: both are secrets. */
  requestToken: string;
  verifier: string;
  expiresAt: string;
  interval: number;
  /** How the account stood when this sign-in began. It commits only if nothing came in between. */
  generation: number;
  credentialInvalidation: number;
  accountEpoch: number;
  /** Only while a second identity provider is offered. */
  plan?: SignInPlan;
  /** A session that waits for the operator's answer. */
  awaiting?: HeldBrowserSession | undefined;
}

export interface SignInPlan {
  project?: SupabaseProject;
  /** The operator is asked whether this is the account he means. */
  confirm: boolean;
}

export interface SessionTokens {
  accessToken: string;
  refreshToken: string;
}

export interface MintedSession {
  tokens: SessionTokens;
  identity: AccountIdentity;
  /** Ends the session where it was made. Its failure changes nothing. */
  revoke(): Promise<void>;
}

export interface HeldBrowserSession extends MintedSession {
  mintedAt: number;
  /** Set before the first wait, so that nobody revokes a session that is being stored. */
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
