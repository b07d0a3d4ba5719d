/** The public check of what a planned roadmap was made from. Anybody can make it, without an account. */

export interface ContextProof {
  /** SHA-256 of everything that went in. */
  bundleHash: string;
  injectionId: string;
  /** A path of the hosted service. */
  verifyUrl: string;
  recordCount: number;
}

const PUBLIC_PREFIX = "/v1/public/wendrel/";
export const NOT_A_VERIFY_PATH_MESSAGE = "verifyUrl must be a public wendrel verify path";

export type ContextProofResult =
  | { ok: true; valid: boolean; reason: string; signingKeyResolved: boolean }
  | {
      ok: false;
      error: "validation" | "not_configured" | "backend_error" | "network";
      message: string;
      status?: number;
    };

/**
 * The address that a stored path stands for; absent unless it is a public one of this service as it
 * is written. Paths come from stored roadmaps, and `..` or an escaped slash would lead elsewhere.
 */
export function publicVerifyAddress(origin: string, path: unknown): string | undefined {
  if (typeof path !== "string" || !path.startsWith(PUBLIC_PREFIX)) return undefined;
  if (/%(?:2f|5c|2e)/i.test(path)) return undefined;
  const { href } = new URL(path, origin);
  return href === origin + path ? href : undefined;
}
