/**
 * The credential files of one account: sealed tokens, the session record, and a marker that blocks
 * them all. Nothing is cached in memory. To change several files, or read several that belong
 * together, hold the lock of `credentialLock.ts`.
 */
import { join } from "node:path";
import type {
  CredentialWriteOutcome,
  OperatorJwtDescription,
} from "../../common/account/account.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import type { Secrets } from "../platform/desktop.js";
import { readBytes } from "../platform/wholeFiles.js";
import {
  isProvenAbsent,
  readSealed,
  removeOwnFile,
  STORE_UNAVAILABLE_MESSAGE,
  writeOwnFile,
  writeSealed,
} from "./sealedFiles.js";
import {
  type AccountIdentity,
  type Issuer,
  identityFromRecord,
  type SessionIdentity,
  sessionRecordText,
} from "./sessionRecord.js";

export interface CredentialStore {
  folder: string;
  secrets: Secrets;
  /** A developer's own token. Installed builds have none. */
  devToken: string | null;
  /** Whether sessions of the second identity provider are accepted. */
  acceptSupabase: boolean;
}

/** In the order in which files that couldn't be removed are reported. */
const FILE_NAMES = {
  access: "operator-creds.bin",
  refresh: "operator-refresh.bin",
  oidc_access: "operator-oidc-access.bin",
  oidc_refresh: "operator-oidc-refresh.bin",
  session: "operator-session.json",
} as const;
type CredentialFile = keyof typeof FILE_NAMES;
const MARKER_NAME = "operator-quarantine.json";

/** Each issuer's tokens have their own files, so that they are never sent to the other issuer. */
const PAIRS = {
  orvel: { access: "access", refresh: "refresh" },
  supabase: { access: "oidc_access", refresh: "oidc_refresh" },
} as const;
type TokenKind = keyof (typeof PAIRS)[Issuer];

// Tokens

export async function setToken(
  store: CredentialStore,
  issuer: Issuer,
  kind: TokenKind,
  token: string,
): Promise<CredentialWriteOutcome> {
  const file = pathOf(store, PAIRS[issuer][kind]);
  const text = token.trim();
  if (!text) {
    if (await removeOwnFile(file)) return { ok: true, cleared: true };
    return { ok: false, reason: "write_failed", message: `${file} could not be removed.` };
  }
  if (!(await store.secrets.available())) {
    return { ok: false, reason: "unavailable", message: STORE_UNAVAILABLE_MESSAGE };
  }
  try {
    await writeSealed(file, text, store.secrets);
    return { ok: true, cleared: false };
  } catch (error) {
    return { ok: false, reason: "write_failed", message: errorMessageOf(error) };
  }
}

/** Null when there is none. Rejects when there is one that can't be read at the moment. */
export async function getToken(
  store: CredentialStore,
  issuer: Issuer,
  kind: TokenKind,
): Promise<string | null> {
  const file = PAIRS[issuer][kind];
  const content = await readSealed(pathOf(store, file), store.secrets);
  if (content.state === "out_of_reach") {
    console.error(`[operatorCreds] ${FILE_NAMES[file]} can't be read:`, content.reason);
    throw new Error("OS secure store is unavailable for the stored account tokens.");
  }
  if (content.state === "damaged") {
    console.error(`[operatorCreds] ${FILE_NAMES[file]} doesn't open any more.`);
  }
  return content.state === "read" ? content.text.trim() || null : null;
}

// The session as a whole

/** The access token of a complete session that isn't blocked. */
export async function getStoredAccountAccessToken(store: CredentialStore): Promise<string | null> {
  return (await readAccountSession(store))?.access ?? null;
}

/** Null while the account is blocked or any part of the session is missing. */
export async function readAccountSession(
  store: CredentialStore,
): Promise<{ identity: AccountIdentity; access: string } | null> {
  if (await isAccountQuarantined(store)) return null;
  const identity = await readSessionIdentity(store);
  if (identity.kind === "absent" || identity.kind === "unreadable") return null;
  const [access, refresh] = await Promise.all([
    getToken(store, identity.kind, "access"),
    getToken(store, identity.kind, "refresh"),
  ]);
  return access && refresh ? { identity, access } : null;
}

// The operator's token outside a session

/** The stored access token, even of an incomplete session, or the developer's own. */
export async function getOperatorJwt(store: CredentialStore): Promise<string | null> {
  return (await getToken(store, "orvel", "access").catch(() => null)) ?? store.devToken;
}

export async function hasOperatorJwt(store: CredentialStore): Promise<boolean> {
  return (await getOperatorJwt(store)) !== null;
}

export async function describeOperatorJwt(store: CredentialStore): Promise<OperatorJwtDescription> {
  const stored = await getToken(store, "orvel", "access").catch(() => null);
  const source = stored ? "secure_store" : store.devToken ? "env_var" : "none";
  return {
    configured: source !== "none",
    source,
    storeAvailable: await store.secrets.available(),
  };
}

// The session record

/** While the second identity provider is switched off, its session record counts as absent. */
export async function readSessionIdentity(store: CredentialStore): Promise<SessionIdentity> {
  let bytes: Buffer | undefined;
  try {
    bytes = await readBytes(pathOf(store, "session"));
  } catch {
    return { kind: "unreadable" };
  }
  if (!bytes) return { kind: "absent" };
  const identity = identityFromRecord(bytes.toString());
  return identity.kind === "supabase" && !store.acceptSupabase ? { kind: "absent" } : identity;
}

export async function writeSessionIdentity(
  store: CredentialStore,
  identity: AccountIdentity,
): Promise<void> {
  await writeOwnFile(pathOf(store, "session"), sessionRecordText(identity));
}

// The marker that blocks the account. In case of doubt, the account counts as blocked.

type QuarantineReason =
  "credential_update_in_progress" | "credential_clear_unverified" | "logout_pending";

/** Only the file's existence matters. Its content is for people who look into the folder. */
export async function markAccountQuarantined(
  store: CredentialStore,
  reason: QuarantineReason,
): Promise<boolean> {
  const marker = { blocked: true, reason, updatedAt: new Date().toISOString() };
  try {
    await writeOwnFile(markerPath(store), JSON.stringify(marker, null, 2));
    return true;
  } catch {
    return false;
  }
}

export async function isAccountQuarantined(store: CredentialStore): Promise<boolean> {
  return !(await isProvenAbsent(markerPath(store)));
}

/** True only when the marker is certainly gone. */
export function clearAccountQuarantine(store: CredentialStore): Promise<boolean> {
  return removeOwnFile(markerPath(store));
}

// All files together

/**
 * Removes the tokens of every issuer, but not the marker. Returns the files that aren't certainly
 * gone.
 */
export async function clearTokens(
  store: CredentialStore,
  { keepSessionEmail }: { keepSessionEmail: boolean },
): Promise<CredentialFile[]> {
  const files = credentialFiles().filter((file) => file !== "session" || !keepSessionEmail);
  const gone = await Promise.all(files.map((file) => removeOwnFile(pathOf(store, file))));
  return files.filter((_file, index) => !gone[index]);
}

export async function removeTokenPair(store: CredentialStore, issuer: Issuer): Promise<boolean> {
  const { access, refresh } = PAIRS[issuer];
  const gone = [access, refresh].map((file) => removeOwnFile(pathOf(store, file)));
  return (await Promise.all(gone)).every(Boolean);
}

/** The sealed bytes of every credential file, so that they can be restored exactly. */
export type CredentialSnapshot = ReadonlyMap<CredentialFile, Buffer | undefined>;

export async function snapshotCredentials(store: CredentialStore): Promise<CredentialSnapshot> {
  const read = credentialFiles().map(
    async (file) => [file, await readBytes(pathOf(store, file))] as const,
  );
  return new Map(await Promise.all(read));
}

export async function restoreCredentials(
  store: CredentialStore,
  snapshot: CredentialSnapshot,
): Promise<void> {
  for (const [file, bytes] of snapshot) {
    const target = pathOf(store, file);
    if (bytes) await writeOwnFile(target, bytes);
    else if (!(await removeOwnFile(target))) throw new Error(`${target} could not be removed.`);
  }
}

/** The path of something that can't be read in place of a credential file, such as a folder. */
export async function unreadableCredential(store: CredentialStore): Promise<string | undefined> {
  const places = [...credentialFiles().map((file) => pathOf(store, file)), markerPath(store)];
  const failures = await Promise.all(
    places.map((place) =>
      readBytes(place).then(
        () => false,
        () => true,
      ),
    ),
  );
  return places.find((_place, index) => failures[index]);
}

function credentialFiles(): CredentialFile[] {
  return ["access", "refresh", "oidc_access", "oidc_refresh", "session"];
}

function pathOf(store: CredentialStore, file: CredentialFile): string {
  return join(store.folder, FILE_NAMES[file]);
}

function markerPath(store: CredentialStore): string {
  return join(store.folder, MARKER_NAME);
}
