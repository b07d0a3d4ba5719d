import { displayText } from "./displayText.js";

const MAX_LENGTH = 1000;

/**
 * A service's message in a form that can be shown and stored: on one line, without hidden
 * characters and without the secrets that were sent to it. It is cut last, because half a secret
 * isn't recognised.
 */
export function serviceWords(text: string, secrets: Secrets = []): string {
  const words = scrubSecrets(
    plainLine(text),
    secrets.map((secret) => secret && plainLine(secret)),
  );
  return words.length > MAX_LENGTH ? `${words.slice(0, MAX_LENGTH - 1)}…` : words;
}

/** Untrusted text on one line, without characters that could disguise the text around it. */
export function plainLine(text: string): string {
  return displayText(text.replace(/\s+/g, " ")).trim();
}

type Secrets = readonly (string | null | undefined)[];

/** Shorter secrets aren't removed, because parts of ordinary words would match them. */
const SHORTEST_SECRET = 4;

function scrubSecrets(message: string, secrets: Secrets): string {
  return secrets.reduce<string>(
    (text, secret) =>
      secret && secret.length >= SHORTEST_SECRET
        ? text.replaceAll(secret, () => "[redacted]")
        : text,
    message,
  );
}
