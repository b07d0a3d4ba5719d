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

export interface RedactedText {
  text: string;
  /** How many credentials were taken out. */
  count: number;
}

/**
 * Takes out what has one of these forms, and nothing else: text that agents wrote stays whole as
 * evidence. A private key without its end goes on to the end of the text.
 */
export function redactCredentialForms(original: string): RedactedText {
  let count = 0;
  const text = WHOLE_CREDENTIALS.reduce(
    (rest, { kind, pattern }) =>
      rest.replace(pattern, () => {
        count += 1;
        return `[REDACTED ${kind}]`;
      }),
    original,
  );
  return { text, count };
}

const PRIVATE_KEY = `${PRIVATE_KEY_BEGIN.source}[\\s\\S]*?(?:${PRIVATE_KEY_END.source}|$)`;
const WHOLE_CREDENTIALS = [
  { kind: "private_key", pattern: new RegExp(PRIVATE_KEY, "g") },
  ...CREDENTIAL_FORMS.filter(({ kind }) => kind !== "private_key").map(({ kind, pattern }) => ({
    kind,
    pattern: new RegExp(pattern, "g"),
  })),
];
