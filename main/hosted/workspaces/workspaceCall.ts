/** What the calls about a shared workspace have in common. Each client brings its own sentences. */

import { fetchAccountJson } from "../../../common/account/accountFetch.js";
import { NO_HOSTED_SERVICE_MESSAGE } from "../../../common/hosted/hosted.js";
import { uuidPattern, type WorkspaceCallResult } from "../../../common/hosted/workspaces.js";
import type { JsonObject } from "../../../common/lib/json.js";
import { isSet } from "../../../common/product.js";
import { runWithAccountRefresh } from "../../account/accountAuthRetry.js";
import type { Account } from "../../account/accountState.js";
import {
  accountRefreshDependencies,
  getAccountSessionGeneration,
} from "../../account/tokenRefresh.js";

export interface RequestRoute {
  method: "GET" | "POST" | "DELETE";
  path: string;
  body?: JsonObject;
  headers?: Record<string, string>;
  /** Whatever else must not stand in an error's text. */
  secrets?: string[];
}

interface CallTexts {
  signedOut: string;
  unconfirmed: string;
  /** By the status of a refusal. */
  refused(status: number): string;
}

/**
 * Sends a request that was found in order. Nothing tells a lost answer from a lost request, so a
 * failure on the way only says that it isn't confirmed.
 */
export async function callWorkspaceService(
  account: Account,
  route: RequestRoute,
  expectedSessionGeneration: number | undefined,
  texts: CallTexts,
): Promise<WorkspaceCallResult> {
  const { apiBase, fetch } = account;
  if (!isSet(apiBase)) return refusal(0, NO_HOSTED_SERVICE_MESSAGE);
  const generation = expectedSessionGeneration ?? getAccountSessionGeneration(account);
  const { method, path, body, headers, secrets = [] } = route;
  try {
    const outcome = await runWithAccountRefresh(
      accountRefreshDependencies(account, generation),
      (token) =>
        fetchAccountJson(
          apiBase + path,
          {
            method,
            headers: { "content-type": "application/json", "X-JWT-Token": token, ...headers },
            ...(body && { body: JSON.stringify(body) }),
          },
          { secrets: [token, ...secrets], fetch },
        ),
      ({ status }) => status === 401,
    );
    if (!outcome.ok) return refusal(401, texts.signedOut);
    const { ok, status, data } = outcome.value;
    if (!ok) return refusal(status, texts.refused(status));
    return data ? { ok: true, data, sessionGeneration: generation } : refusal(0, texts.unconfirmed);
  } catch {
    return refusal(0, texts.unconfirmed);
  }
}

export function refusal(status: number, message: string): WorkspaceCallResult {
  return { ok: false, status, message };
}

// The forms of what a request names. All of it becomes part of a path or of a body

/** One plain part of a path: no separator, no escape and no way up. */
export function isWorkspacePathId(id: unknown): id is string {
  return typeof id === "string" && /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/.test(id);
}

export function isUuid(value: unknown): value is string {
  return typeof value === "string" && uuidPattern.test(value);
}

export function isHash(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
}

export function isWholeNumber(value: unknown, min: number, max = Number.MAX_SAFE_INTEGER) {
  return Number.isSafeInteger(value) && Number(value) >= min && Number(value) <= max;
}

/** For a workspace that another account owns. */
export function tenantHeader(tenant: unknown): Record<string, string> | undefined {
  return isUuid(tenant) ? { "X-ORVEL-Workspace-Tenant": tenant } : undefined;
}

/** Absent: whichever session is there. `null`: this is no generation. */
export function sessionGenerationOf({
  expectedSessionGeneration: expected,
}: JsonObject): number | undefined | null {
  if (expected === undefined) return undefined;
  return typeof expected === "number" && Number.isSafeInteger(expected) ? expected : null;
}
