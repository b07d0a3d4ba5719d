import type { AccountFetchResponse } from "../../common/account/accountFetch.js";

type AccountRefreshOutcome<Response> =
  | { ok: true; value: Response }
  | { ok: false; error: "signed_out" | "superseded" | "refresh_failed" };

export interface AccountRefreshDependencies {
  getToken(): Promise<string | null>;
  /** Changes whenever the token may belong to another account. */
  getSessionGeneration?(): number;
  /** The generation when the caller's request began. */
  expectedSessionGeneration?: number;
  /** True when it got new tokens. */
  refreshAuth?(generation: number): Promise<boolean>;
}

/**
 * Makes a call with the account's token and, if that is refused, once more with a new one. An
 * answer to one account's token is never given to another account.
 */
export async function runWithAccountRefresh<Response = AccountFetchResponse>(
  dependencies: AccountRefreshDependencies,
  call: (token: string) => Promise<Response>,
  isUnauthorized: (response: Response) => boolean,
): Promise<AccountRefreshOutcome<Response>> {
  const { getToken, getSessionGeneration, refreshAuth } = dependencies;
  const currentGeneration = () => getSessionGeneration?.() ?? 0;
  const generation = dependencies.expectedSessionGeneration ?? currentGeneration();
  const hasMoved = () => getSessionGeneration !== undefined && currentGeneration() !== generation;
  const superseded = { ok: false, error: "superseded" } as const;
  const callWith = async (token: string): Promise<AccountRefreshOutcome<Response>> => {
    const value = await call(token);
    return hasMoved() ? superseded : { ok: true, value };
  };

  if (hasMoved()) return superseded;
  const firstToken = await getToken();
  if (!firstToken) return { ok: false, error: "signed_out" };
  if (hasMoved()) return superseded;
  const first = await callWith(firstToken);
  if (!first.ok || !refreshAuth || !isUnauthorized(first.value)) return first;

  // Another caller may have renewed the tokens meanwhile, which saves a refresh.
  const present = await getToken();
  if (hasMoved()) return superseded;
  if (present && present !== firstToken) return callWith(present);

  const refreshed = await refreshAuth(generation).catch(() => false);
  if (!refreshed) return { ok: false, error: "refresh_failed" };
  if (hasMoved()) return superseded;
  const rotated = await getToken();
  if (!rotated || rotated === firstToken) return { ok: false, error: "refresh_failed" };
  return callWith(rotated);
}
