/**
 * Removes secrets from text that is shown, stored, packed or sent. Agents write most of it, up to a
 * megabyte without a single blank. Each pattern therefore starts at the beginning of a word or at a
 * fixed text, so that it takes linear time.
 */
import { type RedactedText, redactCredentialForms } from "./credentialForms.js";
import { mapTexts } from "./mapTexts.js";
import { looksRandom, redactNamedCredentials, SIGN } from "./namedCredentials.js";

const REDACTED = "[REDACTED]";

/**
 * A copy of the value with secrets removed from every string in it. Redact before cutting or
 * splitting text, because half a key isn't recognised.
 */
export function withoutSecrets<T>(value: T): T {
  return mapTexts(value, (text) => redactSecrets(text).text);
}

/** How many secrets were removed from a text earlier. */
export function removedPassages(redacted: string): number {
  return redacted.split("[REDACTED").length - 1;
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

export function redactSecrets(original: string): RedactedText {
  let { text, count } = redactCredentialForms(original);
  const redacted = () => {
    count += 1;
    return REDACTED;
  };
  for (const { pattern, isSecret } of [...PLACES, ...NAMED_PLACES]) {
    text = text.replace(pattern, (found, before: string, secret: string) =>
      secret.startsWith("[REDACTED") || isSecret?.(secret) === false ? found : before + redacted(),
    );
  }
  text = redactNamedCredentials(text, redacted);
  for (const pattern of SHORT_FORMS) text = text.replace(pattern, redacted);
  return { text, count };
}

/** Where a credential of any form stands: what precedes it, and the credential. */
const PLACES: readonly { pattern: RegExp; isSecret?: (found: string) => boolean }[] = [
  // `https://user:password@host`, where the password can hold another `@`
  { pattern: /(:\/\/[^\s:/@]*:)([^\s/@]+(?:@[^\s/@"'`,;<>()]+(?=@))*)(?=@)/g },
  // The same with a slash in it, but not a port and a path
  { pattern: /(:\/\/[^\s:/@]*:(?!\d{1,5}\/|\/))([^\s@"'`<>]{1,128})(?=@)/g },
  // `https://key@host`
  { pattern: /(:\/\/)([^\s:/@]+)(?=@)/g, isSecret: looksRandom },
  // Whoever knows a signed address can use it.
  { pattern: /([?&](?:sig|[\w-]*signature)=)([\w%.~+/=-]{16,})/gi },
  // `curl -u user:password`, but not the numbers in `docker run -u 1000:1000`
  {
    pattern: /((?<!\S)(?:-u|--user)[ \t=]*["']?[^\s:"']+:)([^\s"']+)/g,
    isSecret: (password) => !/^\d+$/.test(password),
  },
  // `Cookie: session=…; theme=…`
  { pattern: /(\bcookie["']?:[ \t]*["']?)([\w.-]+=[^\s;"']+(?:;[ \t]*[\w.-]+=[^\s;"']+)*)/gi },
  {
    pattern: new RegExp(
      `(\\bauthorization${SIGN}\\\\?["']?(?:bearer|basic|token)[ \\t]+)([\\w.~+/=-]{8,})`,
      "gi",
    ),
  },
  {
    pattern: new RegExp(
      `(\\bauthorization${SIGN}\\\\?["']?(?:[\\w-]+[ \\t]+)?)([\\w.~+/=-]{12,})`,
      "gi",
    ),
    isSecret: looksRandom,
  },
  // Without the header's name, such words also occur in sentences.
  { pattern: /(\b(?:bearer|basic|token)[ \t]+)([\w.~+/=-]{8,})/gi, isSecret: looksRandom },
];

/** Where only the name before it tells a credential, without a sign between them. */
const NAME =
  /[\w-]*(?:passw(?:or)?d|passphrase|[_-]pass|secret|token|(?:api|access|secret)[_-]?key)/.source;

const NAMED_PLACES: typeof PLACES = [
  // `--db-password …`, and `ENV DB_PASSWORD …` in the recipe of a container
  {
    pattern: new RegExp(`((?<!\\S)(?:--|ENV[ \\t]+)${NAME}[ \\t]+["']?)([^\\s"']{4,})`, "gi"),
    isSecret: (value) => isMixed(value) && !/^(?:[-$<{[(/.~]|\w+=\S)/.test(value),
  },
  // `env.DB_PASSWORD || "…"`
  {
    pattern: new RegExp(
      `(\\benv(?:\\.|\\[["'])${NAME}["']?\\]?[ \\t]*(?:\\|\\||\\?\\?)[ \\t]*["'\`])([^\\s"'\`]+)`,
      "gi",
    ),
  },
  // `getenv("DB_PASSWORD", "…")`
  {
    pattern: new RegExp(
      `((?:env|environ\\.get|define)\\(["']${NAME}["'],[ \\t]*["'])([^\\s"']{4,})`,
      "gi",
    ),
  },
  // `<password>…</password>`
  {
    pattern: new RegExp(`(<${NAME}>)([^\\s<]{4,})(?=</)`, "gi"),
    isSecret: (value) => isMixed(value) && !/^[${]/.test(value),
  },
  // "**Password:** …" and "`password`: `…`"
  {
    pattern: /((?:\*\*|`)[\w-]*passw(?:or)?d(?::\*\*|(?:\*\*|`):)[ \t]+`?)([^\s`]*[^\s`.,;:!?)])/gi,
    isSecret: isMixed,
  },
  // As a whole name, this is also what a test does.
  { pattern: /((?<![\w-])(?:PASS|PW)=["']?)([^\s"']{4,})/g, isSecret: isMixed },
];

function isMixed(value: string): boolean {
  return /\d/.test(value) && /[a-z]/i.test(value);
}

/** The beginnings of keys that were cut off earlier, and keys of shorter forms. */
const SHORT_FORMS = [
  /(?:sk|rk|pk)_(?:live|test)_[A-Za-z0-9]{8,}/g,
  // `sk-learn-pipeline` is a name.
  /(?<![A-Za-z0-9])sk-(?=[\w-]{0,64}[A-Z0-9])[\w-]{16,}/g,
  /glpat-[\w-]{10,}/g,
  /gh[pousr]_[A-Za-z0-9]{16,}/g,
  /xox[abprs]-[A-Za-z0-9-]{8,}/g,
  /(?:AKIA|ASIA)[A-Z0-9]{12,}/g,
  /AIza[\w-]{20,}/g,
  /\b(?:dckr_pat_|dop_v1_|shp(?:at|ca|pa|ss)_|lin_api_|gsk_|xai-|xapp-\d-)[\w-]{24,}/g,
  /\bAGE-SECRET-KEY-1[A-Z0-9]{50,}/g,
];
