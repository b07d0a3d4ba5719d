/**
 * The published forms of keys and tokens. They are searched for in text that agents write, so each
 * pattern must take linear time, however long a line is.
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
    // The length of the first part is limited, because the search would otherwise start over at
    // each of its hyphens.
    pattern: /\beyJ[\w-]{8,2048}\.eyJ[\w-]{8,}\.[\w-]{8,}/,
  },
] as const satisfies readonly { kind: string; pattern: RegExp }[];

export type CredentialKind = (typeof CREDENTIAL_FORMS)[number]["kind"];

export interface RedactedText {
  text: string;
  /** How many credentials were removed. */
  count: number;
}

/**
 * Removes credentials of these forms and nothing else, so that an agent's text keeps its value as
 * evidence. A private key without an end marker is removed up to the end of the text.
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
