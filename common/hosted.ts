export type HostedError =
  | "validation"
  | "auth_missing"
  | "auth_expired"
  | "insufficient_credits"
  | "backend_error"
  | "network";

/** `Kind`: what one client refuses for besides. */
export interface HostedFailure<Kind extends string = never> {
  ok: false;
  error: HostedError | Kind;
  message: string;
  status?: number;
}

/** The answer of every call to the hosted service. It never fails by an error. */
export type HostedResult<Payload extends object, Kind extends string = never> =
  ({ ok: true } & Payload) | HostedFailure<Kind>;
