/**
 * Takes credentials out of text. Agents write most of what comes here, up to a megabyte of anything
 * without a blank: every pattern begins where a word begins or at a fixed text, so that none takes
 * more than linear time.
 */
import { type RedactedText, redactCredentialForms } from "../../common/lib/credentialForms.js";

const MARK = "[REDACTED]";

/** For text that leaves this computer. */
export function redactContextSecrets(original: string): RedactedText {
  const { text: withoutForms, count: forms } = redactCredentialForms(original);
  let count = forms;
  const text = withoutForms
    .replace(ASSIGNMENT_RE, (assignment, name: string, value: string) => {
      const quote = /^\\?["']/.exec(value)?.[0] ?? "";
      if (value.startsWith(`${quote}[REDACTED`)) return assignment;
      count += 1;
      return name + quote + MARK + quote;
    })
    .replace(URL_PASSWORD_RE, (password, address: string) => {
      if (password.startsWith(`${address}[REDACTED`)) return password;
      count += 1;
      return address + MARK;
    });
  return { text, count };
}

/** What stands between a name and its value. Text inside JSON has a backslash before each quote. */
const SIGN = /\\?["']?[ \t]*[:=][ \t]*/.source;
const CREDENTIAL_NAME =
  /(?<![\w-])(?=[\w-]*(?:secret|token|passw(?:or)?d|(?:api|access|private)[_-]?key))[\w-]+/.source;
/** At least 8 characters. A bare value that goes on with a call, a member or an index is code. */
const CREDENTIAL_VALUE =
  /\\?"[^"\r\n]{8,}"|\\?'[^'\r\n]{8,}'|[^\s"'`,;[\]{}().]{8,}(?![\w(.[])[^\s"'`,;[\]{}()]*/.source;
/** `https://user:password@host` */
const URL_PASSWORD_RE = /(:\/\/[^\s:/@]*:)[^\s/@]+(?=@)/g;
const ASSIGNMENT_RE = new RegExp(`(${CREDENTIAL_NAME}${SIGN})(${CREDENTIAL_VALUE})`, "gi");

/** For text that is shown: stronger, and it may take out more than credentials. */
export function redactSecrets(original: string): string {
  const text = redactContextSecrets(original)
    .text.replace(/((?:bearer|basic|token)[ \t]+)(?!\[REDACTED)[\w.~+/=-]{8,}/gi, `$1${MARK}`)
    .replace(ENVIRONMENT_RE, (assignment, name: string, value: string) =>
      WHOLLY_REDACTED_RE.test(value) ? assignment : name + MARK,
    );
  return SHORT_CREDENTIALS.reduce((rest, pattern) => rest.replace(pattern, MARK), text);
}

/** `MY_TOKEN=…`, with a value of any length. */
const ENVIRONMENT_NAME = /\b\w*_(?:KEY|TOKEN|SECRET|PASSWORD|PASSWD|PWD|CREDENTIALS?)/.source;
const ANY_VALUE = /\[REDACTED[^\]\r\n]*\][^\s"']*|"[^"\r\n]*"|'[^'\r\n]*'|[^\s"']+/.source;
const ENVIRONMENT_RE = new RegExp(`(${ENVIRONMENT_NAME}${SIGN})(${ANY_VALUE})`, "gi");
const WHOLLY_REDACTED_RE = /^(["']?)\[REDACTED[^\]]*\]\1$/;

/** Also what is cut short or unusual. */
const SHORT_CREDENTIALS = [
  /(?:sk|rk|pk)_(?:live|test)_[A-Za-z0-9]{8,}/g,
  /(?<![A-Za-z0-9])sk-(?!\[)[\w-]{16,}/g,
  /glpat-[\w-]{10,}/g,
  /gh[pousr]_[A-Za-z0-9]{16,}/g,
  /xox[abprs]-[A-Za-z0-9-]{8,}/g,
  /(?:AKIA|ASIA)[A-Z0-9]{12,}/g,
  /AIza[\w-]{20,}/g,
];

const ESCAPE_SEQUENCES = [
  // Links and window titles. One that isn't closed on its line must not take the next lines along.
  /\x1b\][^\x07\x1b\n]*(?:\x07|\x1b\\)/g,
  // Colours and movements of the cursor.
  /\x1b\[[0-?]*[ -/]*[@-~]/g,
  // Character sets.
  /\x1b[ -/]+[0-~]/g,
  /[\x00-\x08\x0b\x0c\x0e-\x1f\x7f]/g,
];

/** Leaves tabs and line breaks. */
export function stripTerminalEscapes(text: string): string {
  return ESCAPE_SEQUENCES.reduce((rest, pattern) => rest.replace(pattern, ""), text);
}

/** The last lines that say something. */
export function sanitizeLogTail(text: string | null | undefined, lineCount = 12): string {
  return redactSecrets(stripTerminalEscapes(text ?? ""))
    .split("\n")
    .map((line) => line.trimEnd())
    .filter((line) => line !== "")
    .slice(-lineCount)
    .join("\n");
}
