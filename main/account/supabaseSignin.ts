/**
 * The second identity provider: a Supabase project whose one-time code the hosted service passes
 * on. The project's key and tokens are sent only to the project, and those of the hosted service
 * never are.
 */

import {
  type AccountFetchResponse,
  fetchAccountJson,
  jsonPost,
} from "../../common/account/accountFetch.js";
import { isJsonObject, type JsonObject, type JsonValue } from "../../common/lib/json.js";
import { serviceWords } from "../../common/lib/serviceWords.js";
import { parseUrl } from "../platform/parseUrl.js";
import type { SupabaseProject } from "./sessionRecord.js";
import {
  decodeJwtClaims,
  isBoundedOpaqueToken,
  MAX_SESSION_TOKEN_LENGTH,
} from "./sessionTokens.js";

type Fetch = typeof globalThis.fetch;

export const GRANT_SUPABASE_PKCE = "supabase_pkce";
/** The issuer of the hosted service's own tokens, which no project may use. */
const ISSUER_ORVEL = "orvel";
const AUTH_CONFIG_PATH = "/v1/public/corvane/auth-config";
const AUTH_CONFIG_TIMEOUT_MS = 5000;
const GOTRUE_TIMEOUT_MS = 30_000;
const GOTRUE_REVOKE_TIMEOUT_MS = 10_000;
const MAX_URL_LENGTH = 2048;
const MAX_ANON_KEY_LENGTH = 4096;
const MAX_REASON_LENGTH = 200;
const LOCAL_DEV_HOSTS = ["localhost", "127.0.0.1"];

// Which projects are trusted

/** The project if this application may connect to it, else undefined. */
export function trustedProject(
  { issuer, supabaseUrl, anonKey }: { [Field in keyof SupabaseProject]: unknown },
  apiBase: string,
): SupabaseProject | undefined {
  const address = canonicalProjectUrl(supabaseUrl, apiBase);
  const ownIssuer = withoutSlashes(boundedField(issuer, MAX_URL_LENGTH));
  const key = boundedField(anonKey, MAX_ANON_KEY_LENGTH);
  if (!address || !key || ownIssuer !== `${address}/auth/v1`) return undefined;
  return { issuer: ownIssuer, supabaseUrl: address, anonKey: key };
}

/** Accepts an address only in its canonical spelling. */
export function canonicalProjectUrl(raw: unknown, apiBase: string): string | undefined {
  const text = withoutSlashes(boundedField(raw, MAX_URL_LENGTH));
  const url = text && parseUrl(text);
  if (!url) return undefined;
  if (url.protocol !== "https:" && !(isLocalHttp(url) && isLocalHttp(new URL(apiBase)))) {
    return undefined;
  }
  // Drops a user name or query, so that an address with one doesn't match.
  const canonical = withoutSlashes(url.origin + url.pathname);
  return canonical === text ? canonical : undefined;
}

function isLocalHttp({ protocol, hostname }: URL): boolean {
  return protocol === "http:" && LOCAL_DEV_HOSTS.includes(hostname);
}

function boundedField(value: unknown, maxLength: number): string | undefined {
  const text = typeof value === "string" ? value.trim() : undefined;
  return isBoundedOpaqueToken(text, maxLength) ? text : undefined;
}

function withoutSlashes(text: string | undefined): string | undefined {
  let end = text?.length ?? 0;
  while (text?.[end - 1] === "/") end -= 1;
  return text?.slice(0, end);
}

// Whether the hosted service offers this sign-in

type AuthConfigVerdict =
  | { kind: "enabled"; project: SupabaseProject }
  /** The service stated that it doesn't offer this sign-in. */
  | { kind: "dark_confirmed" }
  /** `refused` means that the published settings can't be trusted. */
  | { kind: "unconfirmed"; refused: boolean; reason: string };

export async function fetchAuthConfig(apiBase: string, fetch: Fetch): Promise<AuthConfigVerdict> {
  const request = { method: "GET", headers: { Accept: "application/json" } };
  const bounds = { timeoutMs: AUTH_CONFIG_TIMEOUT_MS, fetch };
  try {
    const response = await fetchAccountJson(apiBase + AUTH_CONFIG_PATH, request, bounds);
    if (response.status === 200) return authConfigFromBody(response.data, apiBase);
    return unconfirmed(`the server published no auth-config (HTTP ${response.status})`);
  } catch {
    return unconfirmed("the auth-config could not be reached");
  }
}

export function authConfigFromBody(body: JsonObject | null, apiBase: string): AuthConfigVerdict {
  if (!body) return unconfirmed("the auth-config was not a JSON document");
  if (body.enabled === false) return { kind: "dark_confirmed" };
  if (body.enabled !== true) {
    return unconfirmed("malformed auth-config: enabled is neither true nor false");
  }
  const issuer = boundedField(body.issuer, MAX_URL_LENGTH);
  const supabaseUrl = boundedField(body.supabase_url, MAX_URL_LENGTH);
  const anonKey = boundedField(body.anon_key, MAX_ANON_KEY_LENGTH);
  if (!issuer || !supabaseUrl || !anonKey) {
    return unconfirmed("malformed auth-config: enabled without issuer, supabase_url and anon_key");
  }
  if (!canonicalProjectUrl(supabaseUrl, apiBase)) {
    return refused("supabase_url must be an https:// project address");
  }
  if (withoutSlashes(issuer) === ISSUER_ORVEL) {
    return refused('the issuer is the internal "orvel" marker');
  }
  const project = trustedProject({ issuer, supabaseUrl, anonKey }, apiBase);
  return project
    ? { kind: "enabled", project }
    : refused("the issuer must be exactly {supabase_url}/auth/v1");
}

function unconfirmed(reason: string): AuthConfigVerdict {
  return { kind: "unconfirmed", refused: false, reason };
}

function refused(reason: string): AuthConfigVerdict {
  return { kind: "unconfirmed", refused: true, reason: `refused auth-config: ${reason}` };
}

// From the relayed code to a session

type Failure = { ok: false; message: string };

/** Checks what the hosted service passed on, before anything is sent to the project. */
export function checkRelayedAnswer(
  answer: JsonObject,
  project: SupabaseProject,
): { ok: true; code: string } | Failure {
  const { auth_code: code } = answer;
  if (typeof code !== "string" || !/^[\w.~-]{8,512}$/.test(code)) {
    return {
      ok: false,
      message: "Ostrand refused an invalid sign-in code. Nothing was saved; start sign-in again.",
    };
  }
  const isNamed = (value: JsonValue | undefined, expected: string) =>
    typeof value === "string" && withoutSlashes(value.trim()) === expected;
  if (isNamed(answer.supabase_url, project.supabaseUrl) && isNamed(answer.issuer, project.issuer)) {
    return { ok: true, code };
  }
  return {
    ok: false,
    message:
      "The sign-in answer named a different sign-in project than the server published. Nothing was saved; start sign-in again.",
  };
}

interface GoTrueSession {
  accessToken: string;
  refreshToken: string;
  /** Unchanged, so it must be validated before it is shown or stored. */
  rawEmail: unknown;
}

export async function exchangePkceCode(
  project: SupabaseProject,
  code: string,
  verifier: string,
  fetch: Fetch,
): Promise<{ ok: true; session: GoTrueSession } | Failure> {
  const secrets = [code, verifier, project.anonKey];
  let response: AccountFetchResponse;
  try {
    response = await fetchAccountJson(
      `${project.supabaseUrl}/auth/v1/token?grant_type=pkce`,
      jsonPost({ auth_code: code, code_verifier: verifier }, { apikey: project.anonKey }),
      { timeoutMs: GOTRUE_TIMEOUT_MS, secrets, fetch },
    );
  } catch {
    return {
      ok: false,
      message:
        "Ostrand could not reach Supabase to finish sign-in. Nothing was saved; start sign-in again.",
    };
  }
  if (response.status === 200) return goTrueSessionFrom(response.data, project);
  const reason = goTrueReason(response.data, secrets);
  return {
    ok: false,
    message: `Supabase refused the sign-in code (HTTP ${response.status})${reason && `: ${reason}`}. Nothing was saved; start sign-in again.`,
  };
}

/** The signature isn't checked here, because the services check it with every call. */
export function goTrueSessionFrom(
  body: JsonObject | null,
  project: SupabaseProject,
): { ok: true; session: GoTrueSession } | Failure {
  const { access_token: accessToken, refresh_token: refreshToken, user } = body ?? {};
  if (
    !isBoundedOpaqueToken(accessToken, MAX_SESSION_TOKEN_LENGTH) ||
    !isBoundedOpaqueToken(refreshToken, MAX_SESSION_TOKEN_LENGTH)
  ) {
    return { ok: false, message: "Supabase returned an incomplete session. Nothing was saved." };
  }
  const claims = decodeJwtClaims(accessToken) ?? {};
  if (claims.iss !== project.issuer) {
    return {
      ok: false,
      message: "Supabase returned a session from a different issuer. Nothing was saved.",
    };
  }
  const claimed =
    typeof claims.email === "string" && claims.email.trim() ? claims.email : undefined;
  const rawEmail = claimed ?? (isJsonObject(user) ? user.email : undefined);
  return { ok: true, session: { accessToken, refreshToken, rawEmail } };
}

/** The reason that the project gave for a refusal, or an empty text. */
function goTrueReason(body: JsonObject | null, secrets: readonly string[]): string {
  const { msg, error_description, message, error_code, error } = body ?? {};
  for (const words of [msg, error_description, message, error_code, error]) {
    if (typeof words !== "string") continue;
    const reason = serviceWords(words, secrets);
    if (reason) return reason.slice(0, MAX_REASON_LENGTH);
  }
  return "";
}

export function refreshAtGoTrue(
  project: SupabaseProject,
  refreshToken: string,
  fetch: Fetch,
): Promise<AccountFetchResponse> {
  return fetchAccountJson(
    `${project.supabaseUrl}/auth/v1/token?grant_type=refresh_token`,
    jsonPost({ refresh_token: refreshToken }, { apikey: project.anonKey }),
    { timeoutMs: GOTRUE_TIMEOUT_MS, secrets: [refreshToken, project.anonKey], fetch },
  );
}

/** Ends a session that was never stored. A failure doesn't matter, since the token also expires. */
export async function revokeSupabaseSession(
  project: SupabaseProject,
  accessToken: string,
  fetch: Fetch,
): Promise<void> {
  const headers = {
    "Content-Type": "application/json",
    apikey: project.anonKey,
    Authorization: `Bearer ${accessToken}`,
  };
  await fetchAccountJson(
    `${project.supabaseUrl}/auth/v1/logout?scope=local`,
    { method: "POST", headers },
    { timeoutMs: GOTRUE_REVOKE_TIMEOUT_MS, secrets: [accessToken, project.anonKey], fetch },
  ).catch(() => {});
}
