/** The public check of the sources from which a roadmap was planned. It needs no account. */

export interface ContextProof {
  /** SHA-256 of all sources together. */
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
 * The address for a stored path, or undefined unless it is a public path of this service exactly as
 * written. Paths come from stored roadmaps, and `..` or an escaped slash would lead elsewhere.
 */
export function publicVerifyAddress(origin: string, path: unknown): string | undefined {
  if (typeof path !== "string" || !path.startsWith(PUBLIC_PREFIX)) return undefined;
  if (/%(?:2f|5c|2e)/i.test(path)) return undefined;
  const { href } = new URL(path, origin);
  return href === origin + path ? href : undefined;
}
