/** Shared by all calls about a workspace. Each client supplies its own texts. */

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
  /** Further texts to remove from error messages. */
  secrets?: string[];
}

interface CallTexts {
  signedOut: string;
  unconfirmed: string;
  /** The text for a refusal with this status. */
  refused(status: number): string;
}

/**
 * Sends a validated request. A lost answer can't be told from a lost request, so a network error
 * only means that the result isn't confirmed.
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

// Validation of values that become part of a path or body

/** Whether the id is safe as one part of a path. */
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

/** Needed for a workspace that another account owns. */
export function tenantHeader(tenant: unknown): Record<string, string> | undefined {
  return isUuid(tenant) ? { "X-ORVEL-Workspace-Tenant": tenant } : undefined;
}

/** Undefined means any session. Null means that the value is invalid. */
export function sessionGenerationOf({
  expectedSessionGeneration: expected,
}: JsonObject): number | undefined | null {
  if (expected === undefined) return undefined;
  return typeof expected === "number" && Number.isSafeInteger(expected) ? expected : null;
}
