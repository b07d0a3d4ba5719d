/**
 * Searches the texts for the operator's own provider for personal data, since the hosted service
 * never sees them. It finds only obvious forms. It takes linear time for texts of any length.
 */

import type { DataClass } from "../../../common/hosted/roadmapRouting.js";
import { CREDENTIAL_FORMS, type CredentialKind } from "../../../common/lib/credentialForms.js";

export const CONTENT_SCANNER = "ostrand-desktop-patterns";
export const CONTENT_SCANNER_VERSION = "1";

export interface OutboundScanResult {
  detectedDataClasses: DataClass[];
  credentialKinds: CredentialKind[];
}

export function scanOutboundContent(parts: readonly (string | undefined)[]): OutboundScanResult {
  const text = parts.filter((part) => part !== undefined).join("\n");
  const detectedDataClasses: DataClass[] = [];
  if (PII_PATTERNS.some((pattern) => pattern.test(text))) detectedDataClasses.push("pii");
  if (holdsCardNumber(text)) detectedDataClasses.push("financial");
  const credentials = CREDENTIAL_FORMS.filter(({ pattern }) => pattern.test(text));
  return { detectedDataClasses, credentialKinds: credentials.map(({ kind }) => kind) };
}

const PII_PATTERNS = [
  // A US social security number.
  /\b(?!000|666|9\d\d)\d{3}-(?!00)\d{2}-(?!0000)\d{4}\b/,
  // An email address. The search starts close to the `@`, because in a long text an address could
  // begin anywhere.
  /\w[.%+-]*@[A-Za-z0-9.-]+\.[A-Za-z]{2,}\b/,
  // A US or Canadian phone number, with or without a country code.
  /(?:\(\d{3}\)[\s.-]?|\b\d{3}[\s.-])\d{3}[\s.-]\d{4}\b/,
];

const CARD_CANDIDATE = /\b(?:\d[ -]?){12,18}\d\b/g;

function holdsCardNumber(text: string): boolean {
  for (const [candidate] of text.matchAll(CARD_CANDIDATE)) {
    if (passesLuhn(candidate.replace(/\D/g, ""))) return true;
  }
  return false;
}

function passesLuhn(digits: string): boolean {
  const sum = [...digits].reverse().reduce((total, digit, index) => {
    const value = Number(digit) * (index % 2 === 0 ? 1 : 2);
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return sum % 10 === 0;
}
