import { displayText } from "./displayText.js";

const MAX_LENGTH = 1000;

/**
 * What a service said, as it can be shown and kept: on one line, without hidden characters and without
 * the secrets that it was sent. Only then is it cut, since half a secret isn't recognised.
 */
export function serviceWords(text: string, secrets: Secrets = []): string {
  const words = scrubSecrets(
    plainLine(text),
    secrets.map((secret) => secret && plainLine(secret)),
  );
  return words.length > MAX_LENGTH ? `${words.slice(0, MAX_LENGTH - 1)}…` : words;
}

/** Somebody else's text on one line, with nothing in it that changes how its neighbours are shown. */
export function plainLine(text: string): string {
  return displayText(text.replace(/\s+/g, " ")).trim();
}

type Secrets = readonly (string | null | undefined)[];

/** Shorter ones stay: they would blot out parts of ordinary words. */
const SHORTEST_SECRET = 4;

export function scrubSecrets(message: string, secrets: Secrets): string {
  return secrets.reduce<string>(
    (text, secret) =>
      secret && secret.length >= SHORTEST_SECRET
        ? text.replaceAll(secret, () => "[redacted]")
        : text,
    message,
  );
}
