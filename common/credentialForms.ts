/**
 * Keys and tokens, as their makers publish their forms. Text that agents wrote is searched for them,
 * so none may take more than linear time, however long a line is.
 */

export const PRIVATE_KEY_BEGIN = /-----BEGIN (?:[A-Z]+ )*PRIVATE KEY(?: BLOCK)?-----/;
export const PRIVATE_KEY_END = /-----END (?:[A-Z]+ )*PRIVATE KEY(?: BLOCK)?-----/;

export const CREDENTIAL_FORMS = [
  { kind: "anthropic_api_key", pattern: /\bsk-ant-[\w-]{16,}/ },
  { kind: "openai_api_key", pattern: /\bsk-(?:proj-|svcacct-)?[\w-]{32,}/ },
  { kind: "aws_access_key", pattern: /\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/ },
  {
    kind: "github_token",
    pattern: /\b(?:gh[pousr]_[A-Za-z0-9]{30,}|github_pat_\w{40,})/,
  },
  { kind: "slack_token", pattern: /\bxox[abprs]-[A-Za-z0-9-]{10,}/ },
  { kind: "google_api_key", pattern: /\bAIza[\w-]{35}\b/ },
  { kind: "private_key", pattern: PRIVATE_KEY_BEGIN },
  {
    kind: "bearer_jwt",
    // A first part that never ends could begin at each of its hyphens, so it has a limit.
    pattern: /\beyJ[\w-]{8,2048}\.eyJ[\w-]{8,}\.[\w-]{8,}/,
  },
] as const satisfies readonly { kind: string; pattern: RegExp }[];

export type CredentialKind = (typeof CREDENTIAL_FORMS)[number]["kind"];
