/**
 * The published forms of keys and tokens. They are searched for in text that agents write, so each
 * pattern must take linear time, however long a line is.
 */

export const PRIVATE_KEY_BEGIN = /-----BEGIN (?:[A-Z]+ )*PRIVATE KEY(?: BLOCK)?-----/;
export const PRIVATE_KEY_END = /-----END (?:[A-Z]+ )*PRIVATE KEY(?: BLOCK)?-----/;

export const CREDENTIAL_FORMS = [
  { kind: "anthropic_api_key", pattern: /\bsk-ant-[\w-]{16,}/ },
  // `sk-learn-pipeline` is a name.
  { kind: "openai_api_key", pattern: /\bsk-(?=[\w-]{0,64}[A-Z0-9])(?:proj-|svcacct-)?[\w-]{32,}/ },
  { kind: "aws_access_key", pattern: /\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/ },
  {
    kind: "github_token",
    pattern: /\b(?:gh[pousr]_[A-Za-z0-9]{30,}|github_pat_\w{40,})/,
  },
  { kind: "slack_token", pattern: /\bxox[abprs]-[A-Za-z0-9-]{10,}/ },
  { kind: "google_api_key", pattern: /\bAIza[\w-]{35}\b/ },
  { kind: "npm_token", pattern: /\bnpm_[A-Za-z0-9]{36}/ },
  { kind: "pypi_token", pattern: /\bpypi-[\w-]{32,}/ },
  { kind: "hugging_face_token", pattern: /\bhf_[A-Za-z0-9]{30,}/ },
  { kind: "sendgrid_api_key", pattern: /\bSG\.[\w-]{16,}\.[\w-]{16,}/ },
  { kind: "vault_token", pattern: /\bhv[bsr]\.[\w-]{24,}/ },
  { kind: "stripe_webhook_secret", pattern: /\bwhsec_[A-Za-z0-9+/]{20,}=*/ },
  { kind: "google_client_secret", pattern: /GOCSPX-[\w-]{20,}/ },
  // In an address, it follows `bot`.
  { kind: "telegram_bot_token", pattern: /(?<!\d)\d{6,12}:AA[\w-]{32,}/ },
  { kind: "atlassian_token", pattern: /ATATT3[\w=-]{32,}/ },
  { kind: "databricks_token", pattern: /\bdapi[a-f\d]{32}(?:-\d)?/ },
  { kind: "grafana_token", pattern: /glsa_\w{32,}|\bglc_eyJ[\w+/]{32,}=*/ },
  { kind: "notion_token", pattern: /\bntn_[A-Za-z\d]{40,}/ },
  { kind: "figma_token", pattern: /figd_[\w-]{32,}/ },
  { kind: "airtable_token", pattern: /\bpat[A-Za-z\d]{14}\.[a-f\d]{32,}/ },
  { kind: "postman_api_key", pattern: /PMAK-[a-f\d]{24}-[a-f\d]{32,}/ },
  { kind: "doppler_token", pattern: /\bdp\.[a-z]{2,5}\.(?:[\w-]{1,64}\.)?[A-Za-z\d]{40,}/ },
  // `tskey-auth` is a name.
  { kind: "tailscale_key", pattern: /tskey-(?=[\w-]{0,64}\d)[\w-]{16,}/ },
  { kind: "supabase_key", pattern: /sb_secret_[\w-]{20,}|\bsbp_[a-f\d]{40}/ },
  { kind: "sentry_token", pattern: /sntry[su]_[\w+/=-]{40,}/ },
  { kind: "new_relic_key", pattern: /NRAK-[A-Z\d]{27}/ },
  { kind: "planetscale_token", pattern: /pscale_(?:tkn|pw|oauth)_[\w.-]{32,}/ },
  { kind: "replicate_token", pattern: /\br8_[A-Za-z\d]{37,}/ },
  { kind: "fly_token", pattern: /\bfm[12][ar]?_[\w+/-]{40,}={0,2}/ },
  // Whoever knows the address can post there.
  { kind: "slack_webhook", pattern: /\bhooks\.slack\.com\/[a-z]+\/[\w/-]{10,}/ },
  {
    kind: "discord_webhook",
    pattern: /\bdiscord(?:app)?\.com\/api(?:\/v\d+)?\/webhooks\/\d+\/[\w-]{10,}/,
  },
  { kind: "private_key", pattern: PRIVATE_KEY_BEGIN },
  {
    kind: "bearer_jwt",
    // The first part ends where another one could begin, so that no part is searched twice.
    pattern: /\beyJ(?:(?!-eyJ)[\w-]){8,2048}\.eyJ[\w-]{8,}\.[\w-]{8,}/,
  },
] as const satisfies readonly { kind: string; pattern: RegExp }[];

export type CredentialKind = (typeof CREDENTIAL_FORMS)[number]["kind"];

export interface RedactedText {
  text: string;
  /** How many credentials were removed. */
  count: number;
}

/** Removes credentials of these forms and nothing else. */
export function redactCredentialForms(original: string): RedactedText {
  let count = 0;
  const redacted = (kind: CredentialKind) => {
    count += 1;
    return `[REDACTED ${kind}]`;
  };
  let text = original.replace(PRIVATE_KEY, (key) =>
    withoutKeyMaterial(key, () => redacted("private_key")),
  );
  text = withoutKeyEnds(text, () => redacted("private_key"));
  for (const { kind, pattern } of SINGLE_WORDS) text = text.replace(pattern, () => redacted(kind));
  return { text, count };
}

const SINGLE_WORDS = CREDENTIAL_FORMS.filter(({ kind }) => kind !== "private_key").map(
  ({ kind, pattern }) => ({ kind, pattern: inEachWord(pattern) }),
);

/** Finds the pattern also after a line break that is written as `\n`, as in the logs of agents. */
export function inEachWord({ source }: RegExp): RegExp {
  return new RegExp(source.replaceAll("\\b", "(?:\\b|(?<=\\\\[nrt]))"), "g");
}

/** Up to the end of the text if the key has no end marker. */
const PRIVATE_KEY = new RegExp(
  `${PRIVATE_KEY_BEGIN.source}[\\s\\S]*?(?:${PRIVATE_KEY_END.source}|$)`,
  "g",
);

/** Letters of both cases and digits, as no word has them, or a full line. */
const LONG_LINE = `(?:${["[a-z]", "[A-Z]", "\\d"]
  .map((sort) => `(?=[A-Za-z0-9+/]{0,63}${sort})`)
  .join("")}[A-Za-z0-9+/]{24,}|[A-Za-z0-9+/]{60,})={0,2}`;
/** Between two lines of a key, which may be quoted, indented or part of a diff. */
const BREAK = /(?:\\[nr]|[\s"'`,+>|-])/.source;
/** The last line, and a checksum below it. */
const SHORT_LINES =
  `(?:${BREAK}+=?[A-Za-z0-9+/]{1,64}={0,2}` +
  `(?=[ \\t"'\`,;+]*(?:\\\\[nr]|[\\r\\n]|-----END|$))){0,2}`;
const LINES = `${LONG_LINE}(?:${BREAK}+${LONG_LINE})*${SHORT_LINES}`;
const END = `(?:${BREAK}*${PRIVATE_KEY_END.source})?`;
const KEY_PARTS = new RegExp(
  `${PRIVATE_KEY_BEGIN.source}(?:${BREAK}*${LINES})?${END}|${LINES}${END}`,
  "g",
);

/**
 * An agent could hide its words behind a marker, so only the markers and what looks like a key's
 * lines are removed.
 */
function withoutKeyMaterial(marked: string, redacted: () => string): string {
  return marked.replace(KEY_PARTS, redacted);
}

const KEY_LINE = /^[^A-Za-z\d+/]*[A-Za-z\d+/]+={0,2}[^A-Za-z\d+/]*$/;
const FULL_KEY_LINE = /^[^A-Za-z\d+/]*[A-Za-z\d+/]{60,}={0,2}[^A-Za-z\d+/]*$/;
const KEY_END = new RegExp(PRIVATE_KEY_END.source, "g");
/** No private key in use is longer. */
const LONGEST_PRIVATE_KEY = 16_384;

/** Removes the rest of a key whose beginning was cut off, as at the end of a log. */
function withoutKeyEnds(text: string, redacted: () => string): string {
  let kept = "";
  let end = 0;
  for (const { 0: marker, index } of text.matchAll(KEY_END)) {
    const lines = text.slice(Math.max(end, index - LONGEST_PRIVATE_KEY), index).split("\n");
    const before = lines.pop() ?? "";
    let start = index;
    // Words on the marker's own line aren't part of a key.
    for (const line of /\w/.test(before) ? [] : lines.toReversed()) {
      // Only the last line is short.
      const isLast = start === index;
      if (!(isLast ? KEY_LINE : FULL_KEY_LINE).test(line)) break;
      start -= line.length + 1 + (isLast ? before.length : 0);
    }
    if (start === index) continue;
    kept += text.slice(end, start) + redacted();
    end = index + marker.length;
  }
  return kept + text.slice(end);
}
