/**
 * Removes secrets from text that leaves this computer or is meant to be passed on. Agents write
 * most of it, up to a megabyte without a single blank. Each pattern therefore starts at the
 * beginning of a word or at a fixed text, so that it takes linear time.
 */
import { type RedactedText, redactCredentialForms } from "./credentialForms.js";
import { mapTexts } from "./mapTexts.js";

export const REDACTED = "[REDACTED]";

/**
 * A copy of the value with secrets removed from every string in it. Redact before cutting or
 * splitting text, because half a key isn't recognised.
 */
export function withoutSecrets<T>(value: T): T {
  return mapTexts(value, (text) => redactShortForms(redactContextSecrets(text).text));
}

/** No credential is longer, except for kinds whose end can be found by their beginning. */
const LONGEST_KEY = 4096;

/**
 * Shortens a text that may be sent somewhere later. Credentials are removed before the cut, because
 * half of one might not be recognized any more.
 */
export function beginningOf(text: string, maxLength: number): string {
  if (text.length <= maxLength) return text;
  return withoutSecrets(text.slice(0, maxLength + LONGEST_KEY)).slice(0, maxLength);
}

export function redactContextSecrets(original: string): RedactedText {
  const { text: withoutForms, count: forms } = redactCredentialForms(original);
  let count = forms;
  const text = withoutForms
    .replace(ASSIGNMENT_RE, (assignment, name: string, value: string) => {
      const quote = /^\\?["']/.exec(value)?.[0] ?? "";
      if (value.startsWith(`${quote}[REDACTED`)) return assignment;
      count += 1;
      return name + quote + REDACTED + quote;
    })
    .replace(URL_PASSWORD_RE, (password, address: string) => {
      if (password.startsWith(`${address}[REDACTED`)) return password;
      count += 1;
      return address + REDACTED;
    })
    .replace(AUTHORIZATION_RE, (_header, beginning: string) => {
      count += 1;
      return beginning + REDACTED;
    });
  return { text, count };
}

/** The sign between a name and its value. Inside JSON text, a backslash precedes each quote. */
export const SIGN = /\\?["']?[ \t]*[:=][ \t]*/.source;
const CREDENTIAL_NAME =
  /(?<![\w-])(?=[\w-]*(?:secret|token|passw(?:or)?d|(?:api|access|private)[_-]?key))[\w-]+/.source;
/**
 * At least 8 characters. An unquoted value that continues with a call, a member or an index is
 * code, not a secret.
 */
const CREDENTIAL_VALUE =
  /\\?"[^"\r\n]{8,}"|\\?'[^'\r\n]{8,}'|[^\s"'`,;[\]{}().]{8,}(?![\w(.[])[^\s"'`,;[\]{}()]*/.source;
/** The password in `https://user:password@host`. */
const URL_PASSWORD_RE = /(:\/\/[^\s:/@]*:)[^\s/@]+(?=@)/g;
/** The credential in the header `Authorization: Bearer …`, whatever its form. */
const AUTHORIZATION_RE = new RegExp(
  `(\\bauthorization${SIGN}\\\\?["']?(?:bearer|basic|token)[ \\t]+)(?!\\[REDACTED)[\\w.~+/=-]{8,}`,
  "gi",
);
const ASSIGNMENT_RE = new RegExp(`(${CREDENTIAL_NAME}${SIGN})(${CREDENTIAL_VALUE})`, "gi");

/** Removes the beginnings of keys that were cut off earlier, and keys of shorter forms. */
export function redactShortForms(text: string): string {
  return SHORT_FORMS.reduce((rest, pattern) => rest.replace(pattern, REDACTED), text);
}

const SHORT_FORMS = [
  /(?:sk|rk|pk)_(?:live|test)_[A-Za-z0-9]{8,}/g,
  /(?<![A-Za-z0-9])sk-(?!\[)[\w-]{16,}/g,
  /glpat-[\w-]{10,}/g,
  /gh[pousr]_[A-Za-z0-9]{16,}/g,
  /xox[abprs]-[A-Za-z0-9-]{8,}/g,
  /(?:AKIA|ASIA)[A-Z0-9]{12,}/g,
  /AIza[\w-]{20,}/g,
];
