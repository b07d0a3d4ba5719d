/**
 * A hosted service for tests: sign-in grants, rotating tokens, the second identity provider and one
 * hosted call. It validates requests like the real one and stores them. Other subjects add their
 * own answers.
 */
import { createHash, randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  parseJson,
} from "../../../common/lib/json.js";
import { VERIFICATION_ORIGINS } from "../../../common/product.js";
import { serveLocally } from "../../platform/testing/localServer.js";

export interface ReceivedRequest {
  method: string;
  path: string;
  headers: NodeJS.Dict<string | string[]>;
  text: string;
  body: JsonObject;
}

export interface ServiceAnswer {
  status: number;
  headers?: Record<string, string>;
  body?: JsonValue;
  /** Used in place of a body by answers that aren't JSON. */
  text?: string | Buffer;
  /** Closes the connection in the middle of the answer. */
  breaksOff?: boolean;
}

export interface AccountService {
  origin: string;
  /** All requests, oldest first. */
  requests: ReceivedRequest[];
  /** All tokens that it issued. */
  tokens: string[];
  /** By path: called before the service answers. It can delay the answer, or return another one. */
  before: Map<string, (request: ReceivedRequest) => Promise<ServiceAnswer | undefined>>;
  /** Delays the next request to a path. `arrived` resolves when it is there. */
  hold(path: string): { arrived: Promise<void>; release(): void };
  /** The account that confirms the next sign-in. */
  email: JsonValue;
  /** The same for every account. */
  password: string;
  /** The origin of the page for browsers, which alone may read the service's answers there. */
  pageOrigin: string | undefined;
  /** The balance of every account. */
  credits: () => JsonObject;
  /** Additional claims in its tokens. */
  claims: JsonObject;
  /** Passes on sign-ins of a second identity provider at this address. */
  project: string | undefined;
  /** Confirms a sign-in like the operator, at the address that the browser got. */
  confirm(address: string): void;
  /** Answers of other subjects' tests, for requests with a valid token. */
  hosted: (request: ReceivedRequest) => ServiceAnswer | undefined;
  /** The same for the outside services that it replaces. */
  outside: (request: ReceivedRequest) => ServiceAnswer | undefined;
  /** Lets the access tokens of all sessions expire. */
  expireAccessTokens(): void;
  close(): void;
}

interface Grant {
  challenge: string;
  confirmed: boolean;
  /** The one-time code of the second identity provider. */
  code: string;
}

const PROJECT_KEY = "publishable-key";
/** The application's own confirmation address can't be reached while the product has no website. */
export const OWN_CONFIRMATION = "/confirm";

export async function startAccountService(port = 0): Promise<AccountService> {
  const grants = new Map<string, Grant>();
  const validAccess = new Set<string>();
  const validRefresh = new Set<string>();

  const listener = (request: IncomingMessage, response: ServerResponse) =>
    void answer(request, response);
  const { origin, close } = await serveLocally(listener, port);

  const service: AccountService = {
    origin,
    requests: [],
    tokens: [],
    before: new Map(),
    hold(path) {
      let release = () => {};
      const released = new Promise<undefined>((resolve) => {
        release = () => resolve(undefined);
      });
      const arrived = new Promise<void>((resolve) => {
        service.before.set(path, () => {
          service.before.delete(path);
          resolve();
          return released;
        });
      });
      return { arrived, release };
    },
    email: "ada@example.com",
    password: "open sesame",
    pageOrigin: undefined,
    credits: () => ({ provisioned: false, is_metered: false }),
    claims: { sub: "user-1", tenant_id: "tenant-1" },
    project: undefined,
    confirm(address) {
      const grant = grants.get(new URL(address).searchParams.get("request_token") ?? "");
      if (!grant) throw new Error(`Nobody asked for ${address}.`);
      grant.confirmed = true;
    },
    hosted: () => undefined,
    outside: () => undefined,
    expireAccessTokens: () => validAccess.clear(),
    close,
  };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const text = Buffer.concat(chunks).toString();
    const body = parseJson(text);
    const url = new URL(request.url ?? "/", origin);
    if (service.pageOrigin) {
      response.setHeader("access-control-allow-origin", service.pageOrigin);
      response.setHeader("access-control-allow-headers", "content-type, x-jwt-token");
      if (request.method === "OPTIONS") {
        response.writeHead(204).end();
        return;
      }
    }
    const received = {
      method: request.method ?? "",
      path: url.pathname,
      headers: request.headers,
      text,
      body: isJsonObject(body) ? body : {},
    };
    service.requests.push(received);
    const replaced = await service.before.get(url.pathname)?.(received);
    const own = replaced ?? ownAnswer(received, url);
    const { status, headers, body: answered, text: plain = "", breaksOff } = own;
    const content = answered === undefined ? plain : JSON.stringify(answered);
    response.writeHead(status, { "content-type": "application/json", ...headers });
    if (breaksOff) response.write(content.slice(0, content.length / 2), () => response.destroy());
    else response.end(content);
  }

  function ownAnswer(request: ReceivedRequest, url: URL): ServiceAnswer {
    const { path, body, headers } = request;
    switch (path) {
      case "/v1/corvane/desktop-auth/device":
        return openGrant(String(body.code_challenge));
      case "/v1/corvane/desktop-auth/token":
        return redeemGrant(String(body.request_token), String(body.code_verifier));
      case "/v1/auth/login":
        return body.password === service.password
          ? { status: 200, body: { ...newTokens(), user: { email: String(body.email) } } }
          : { status: 401 };
      case "/v1/auth/m365/exchange":
      case "/v1/auth/google/exchange":
        return { status: 200, body: { ...newTokens(), email: service.email } };
      case "/v1/auth/refresh":
        return rotate(String(body.refresh_token), 401);
      case "/v1/public/corvane/auth-config":
        return { status: 200, body: authConfig() };
      case "/v1/admin/credits":
        return validAccess.has(String(headers["x-jwt-token"]))
          ? { status: 200, body: service.credits() }
          : { status: 401 };
      case OWN_CONFIRMATION:
        for (const grant of grants.values()) grant.confirmed = true;
        return { status: 200, body: "Confirmed. Ostrand signs you in now." };
      case "/auth/v1/token":
        if (headers.apikey !== PROJECT_KEY) return { status: 401 };
        return url.searchParams.get("grant_type") === "pkce"
          ? exchange(String(body.auth_code), String(body.code_verifier))
          : rotate(String(body.refresh_token), 400);
      case "/auth/v1/logout":
        validAccess.delete(String(headers.authorization).replace("Bearer ", ""));
        return { status: 204 };
      default:
        return path.startsWith("/v1/")
          ? hostedAnswer(request)
          : (service.outside(request) ?? { status: 404 });
    }
  }

  function hostedAnswer(request: ReceivedRequest): ServiceAnswer {
    const { headers, path } = request;
    // The hosting in front of the real service uses this header itself.
    if (headers.authorization) return { status: 400, body: { detail: "Authorization was sent." } };
    const isPublic = path.startsWith("/v1/public/");
    if (isPublic === (headers["x-jwt-token"] !== undefined)) return { status: 401 };
    if (!isPublic && !validAccess.has(String(headers["x-jwt-token"]))) return { status: 401 };
    return service.hosted(request) ?? { status: 404 };
  }

  function openGrant(challenge: string): ServiceAnswer {
    const requestToken = randomBytes(24).toString("base64url");
    grants.set(requestToken, { challenge, confirmed: false, code: randomBytes(9).toString("hex") });
    return {
      status: 200,
      body: {
        request_token: requestToken,
        verification_uri_complete: `${VERIFICATION_ORIGINS[0]}/account?request_token=${requestToken}`,
        expires_at: new Date(Date.now() + 10 * 60_000).toISOString(),
        interval: 2,
      },
    };
  }

  function redeemGrant(requestToken: string, verifier: string): ServiceAnswer {
    const grant = grants.get(requestToken);
    if (!grant || !isAnswered(grant, verifier)) {
      return { status: 400, body: { detail: "This sign-in request isn't known." } };
    }
    if (!grant.confirmed) return { status: 202, body: { status: "pending" } };
    if (service.project) {
      const { supabase_url, issuer } = authConfig();
      return {
        status: 200,
        body: { grant: "supabase_pkce", auth_code: grant.code, supabase_url, issuer },
      };
    }
    grants.delete(requestToken);
    return { status: 200, body: { ...newTokens(), email: service.email } };
  }

  function exchange(code: string, verifier: string): ServiceAnswer {
    const [requestToken, grant] = [...grants].find(([, { code: own }]) => own === code) ?? [];
    if (!requestToken || !grant || !isAnswered(grant, verifier)) {
      return { status: 400, body: { msg: "invalid code" } };
    }
    grants.delete(requestToken);
    return { status: 200, body: newTokens() };
  }

  function rotate(refreshToken: string, refusal: number): ServiceAnswer {
    if (!validRefresh.delete(refreshToken)) {
      return { status: refusal, body: { detail: "This refresh token is spent." } };
    }
    return { status: 200, body: newTokens() };
  }

  /** In the format of real tokens. They are recognised by their random part. */
  function newTokens(): { access_token: string; refresh_token: string } {
    const claims = {
      iss: authConfig().issuer,
      email: service.email,
      ...service.claims,
      jti: randomBytes(12).toString("hex"),
    };
    const payload = Buffer.from(JSON.stringify(claims)).toString("base64url");
    const access = `e30.${payload}.${randomBytes(12).toString("hex")}`;
    const refresh = `refresh-${randomBytes(12).toString("hex")}`;
    validAccess.add(access);
    validRefresh.add(refresh);
    service.tokens.push(access, refresh);
    return { access_token: access, refresh_token: refresh };
  }

  function authConfig() {
    if (!service.project) return { enabled: false };
    return {
      enabled: true,
      issuer: `${service.project}/auth/v1`,
      supabase_url: service.project,
      anon_key: PROJECT_KEY,
    };
  }

  return service;
}

function isAnswered({ challenge }: Grant, verifier: string): boolean {
  return createHash("sha256").update(verifier).digest("base64url") === challenge;
}

/** What the service says about an account that pays for each review. */
export function meteredCredits(available_usd: number): JsonObject {
  return { provisioned: true, is_metered: true, lifetime_added_usd: 20, available_usd };
}
