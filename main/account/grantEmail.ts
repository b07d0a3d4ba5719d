/**
 * Validates the email address that names an account. Two different addresses must not look alike.
 */
import { isDisplaySafe } from "../../common/lib/displayText.js";

const MAX_EMAIL_LENGTH = 320;
const MAX_LOCAL_PART_LENGTH = 64;
const MAX_DOMAIN_LENGTH = 255;

const HIDDEN_CHARACTER_EMAIL_MESSAGE =
  "Ostrand refused this sign-in because the account email contains hidden or formatting characters that could disguise another address. Nothing was saved; start sign-in again.";
const CASE_FOLDING_EMAIL_MESSAGE =
  'Ostrand refused this sign-in because the account email contains a character that turns into a plain Latin letter when the address is lower-cased (such as the Kelvin sign, which becomes "k"), or unusual spacing at its start or end, either of which could disguise another address. Nothing was saved; start sign-in again.';

/** The address as it is stored, or undefined when it isn't valid. */
function normalizeGrantEmail(raw: unknown): string | undefined {
  if (typeof raw !== "string") return undefined;
  const address = raw.trim().toLowerCase();
  const at = address.lastIndexOf("@");
  const localPart = address.slice(0, at);
  const domain = address.slice(at + 1);
  const isAddress =
    address.length <= MAX_EMAIL_LENGTH &&
    at >= 1 &&
    at <= MAX_LOCAL_PART_LENGTH &&
    !localPart.includes("@") &&
    domain.length <= MAX_DOMAIN_LENGTH &&
    domain.includes(".") &&
    !domain.startsWith(".") &&
    !domain.endsWith(".") &&
    !/\s/.test(address);
  return isAddress ? address : undefined;
}

/** The same for an address that the operator has to confirm. */
export function confirmableGrantEmail(raw: unknown): string | undefined {
  const address = normalizeGrantEmail(raw);
  const isPlain = address !== undefined && isDisplaySafe(address) && !disguisedEmailMessage(raw);
  return isPlain ? address : undefined;
}

/**
 * Why an otherwise valid address is refused. Undefined when nothing disguises it, or when it isn't
 * valid.
 */
export function disguisedEmailMessage(raw: unknown): string | undefined {
  if (typeof raw !== "string" || normalizeGrantEmail(raw) === undefined) return undefined;
  // Checks the original text, because trimming would remove a byte-order mark or a line separator.
  if (!isDisplaySafe(raw)) return HIDDEN_CHARACTER_EMAIL_MESSAGE;
  return normalizesOnlyAscii(raw) ? undefined : CASE_FOLDING_EMAIL_MESSAGE;
}

/** Whether trimming and lower-casing change only ASCII characters. */
function normalizesOnlyAscii(raw: string): boolean {
  const trimmed = raw.trim();
  if (raw.replace(/^[\t-\r ]+|[\t-\r ]+$/g, "") !== trimmed) return false;
  return [...trimmed].every(
    (character) => character <= "\x7f" || !/[\0-\x7f]/.test(character.toLowerCase()),
  );
}
