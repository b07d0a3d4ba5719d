/**
 * An unencrypted file that says which service issued the stored tokens, and to whom. The second
 * identity provider has its own format, so that a version which doesn't know it sees no account and
 * never sends those tokens to the hosted service.
 */
import { isJsonObject, parseJson, trimmedText } from "../../common/lib/json.js";

const ACCOUNT_SESSION_PROVENANCE = "browser_account_v1";
const OIDC_SESSION_PROVENANCE = "browser_account_oidc_v1";

/** A project of the second identity provider. `anonKey` is public. */
export interface SupabaseProject {
  issuer: string;
  supabaseUrl: string;
  anonKey: string;
}

export type AccountIdentity =
  { kind: "orvel"; email: string } | { kind: "supabase"; email: string; project: SupabaseProject };

/** The service that issued the tokens. */
export type Issuer = AccountIdentity["kind"];

/** A record that exists but can't be understood must not count as absent. */
export type SessionIdentity = AccountIdentity | { kind: "absent" } | { kind: "unreadable" };

export function sessionRecordText(identity: AccountIdentity): string {
  const isOwn = identity.kind === "orvel";
  const record = {
    email: identity.email,
    updatedAt: new Date().toISOString(),
    provenance: isOwn ? ACCOUNT_SESSION_PROVENANCE : OIDC_SESSION_PROVENANCE,
    ...(!isOwn && {
      issuer: identity.project.issuer,
      supabase_url: identity.project.supabaseUrl,
      anon_key: identity.project.anonKey,
    }),
  };
  return JSON.stringify(record, null, 2);
}

export function identityFromRecord(text: string): SessionIdentity {
  const record = parseJson(text);
  if (!isJsonObject(record)) return { kind: "unreadable" };
  const email = trimmedText(record.email);
  if (!email) return { kind: "unreadable" };
  if (record.provenance === ACCOUNT_SESSION_PROVENANCE) return { kind: "orvel", email };
  const issuer = trimmedText(record.issuer);
  const supabaseUrl = trimmedText(record.supabase_url);
  const anonKey = trimmedText(record.anon_key);
  if (record.provenance !== OIDC_SESSION_PROVENANCE || !issuer || !supabaseUrl || !anonKey) {
    return { kind: "unreadable" };
  }
  return { kind: "supabase", email, project: { issuer, supabaseUrl, anonKey } };
}
