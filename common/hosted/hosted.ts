/** The answer to every call while the build names no hosted service. */
export const NO_HOSTED_SERVICE_MESSAGE =
  "This build of Ostrand has no hosted service. Nothing was sent.";

type HostedError =
  | "not_configured"
  | "validation"
  | "auth_missing"
  | "auth_expired"
  | "insufficient_credits"
  | "backend_error"
  | "network";

/** `Kind` adds error codes that only one operation has. */
export interface HostedFailure<Kind extends string = never> {
  ok: false;
  error: HostedError | Kind;
  message: string;
  status?: number;
}

/** The answer of every call to the hosted service. Such calls never throw. */
export type HostedResult<Payload extends object, Kind extends string = never> =
  ({ ok: true } & Payload) | HostedFailure<Kind>;
