/** For every call to an address that the maker of the build hasn't filled in. */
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
