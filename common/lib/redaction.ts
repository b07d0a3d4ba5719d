/**
 * Removes secrets from text that is shown, stored, packed or sent. Agents write most of it, up to a
 * megabyte without a single blank. Each pattern therefore starts at the beginning of a word or at a
 * fixed text, so that it takes linear time.
 */
import { inEachWord, type RedactedText, redactCredentialForms } from "./credentialForms.js";
import { CREDENTIAL_PLACES } from "./credentialPlaces.js";
import { mapLeaves } from "./mapTexts.js";
import { isNamedCredential, redactNamedCredentials } from "./namedCredentials.js";

const REDACTED = "[REDACTED]";

/**
 * A copy of the value with secrets removed from everything in it. The name of a member counts as
 * it does in a text. Redact before cutting or splitting text, because half a key isn't recognised.
 */
export function withoutSecrets<T>(value: T): T {
  return mapLeaves(value, (text, name = "") => {
    if (typeof text !== "string" && typeof text !== "number") return text;
    if (isNamedCredential(name, text)) return REDACTED;
    if (typeof text === "number") return text;
    const [header] = HEADERS.exec(name) ?? [];
    if (!header) return redactSecrets(text).text;
    const lead = `${header}: `;
    return redactSecrets(lead + text).text.slice(lead.length);
  });
}

/** Their credentials are found by the header's name, but aren't all of the value. */
const HEADERS = /(?:authorization|cookie)$/i;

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
  for (const { pattern, isSecret } of CREDENTIAL_PLACES) {
    text = text.replace(pattern, (found, before: string, secret: string) =>
      PLACEHOLDER_RE.test(secret) || isSecret?.(secret) === false ? found : before + redacted(),
    );
  }
  text = redactNamedCredentials(text, redacted);
  for (const pattern of SHORT_FORMS) text = text.replace(pattern, redacted);
  return { text, count };
}

const PLACEHOLDER_RE = /^(?:\[REDACTED|(?:…|\.{3})$)/;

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
  // A private key in base64, as the settings of Kubernetes hold it, but not a certificate
  /\bLS0tLS1CRUdJTiB(?!DRVJU|QVUJM)[\w+/]{20,}={0,2}/g,
  // From the hash of a short password, the password can be guessed.
  /\$(?:2[abxy]?|apr1|[156y]|argon2\w{1,2})\$(?:[\w./=,+]{1,40}\$){0,3}[\w./+]{20,}/g,
].map(inEachWord);
