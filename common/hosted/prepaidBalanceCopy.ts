/**
 * The texts for a hosted call that isn't paid for (HTTP 402), on the desktop and on the web. The
 * application sells nothing: an administrator adds credits, so the texts never tell anybody to buy
 * some.
 */

import { isFiniteNumber } from "../lib/json.js";

interface PaymentRefusal {
  error: "insufficient_credits" | "backend_error";
  message: string;
}

/** `detail` is that member of the service's answer, which can have any shape. */
export function paymentRequired(detail: unknown): PaymentRefusal {
  const fields = new Map<string, unknown>(
    typeof detail === "object" && detail !== null ? Object.entries(detail) : [],
  );
  if (fields.get("error") === "insufficient_credits") {
    const message = insufficientCreditsMessage(
      fields.get("required_usd"),
      fields.get("available_usd"),
    );
    return { error: "insufficient_credits", message };
  }
  const words = typeof detail === "string" ? detail : fields.get("message");
  if (typeof words !== "string" || words.trim() === "") {
    return {
      error: "backend_error",
      message: "The server refused this hosted call and gave no reason.",
    };
  }
  const message = withoutPurchaseInstruction(words) ?? "The server refused this hosted call.";
  return { error: "backend_error", message };
}

function insufficientCreditsMessage(requiredUsd: unknown, availableUsd: unknown): string {
  const ceiling = centsToCover(requiredUsd);
  const available = isFiniteNumber(availableUsd)
    ? Math.max(Math.round(availableUsd * 100), 0)
    : undefined;
  const short = "Not enough prepaid balance to run this";
  // Rounded to cents, the two amounts may show no shortfall.
  if (ceiling === undefined || available === undefined || ceiling <= available) return `${short}.`;
  return `${short}: it can cost up to ${dollars(ceiling)} and ${dollars(available)} is available.`;
}

/**
 * The smallest whole number of cents that covers the amount. Avoids the rounding error that would
 * make 0.07 cost 8 cents.
 */
function centsToCover(usd: unknown): number | undefined {
  if (!isFiniteNumber(usd)) return undefined;
  if (usd <= 0) return 0;
  const cents = Math.ceil(usd * 100);
  if ((cents - 1) / 100 >= usd) return cents - 1;
  return cents / 100 < usd ? cents + 1 : cents;
}

function dollars(cents: number): string {
  return `$${(cents / 100).toFixed(2)}`;
}

/** At most two words or amounts, as in "get 20 more credits". */
const SOME = /(?:(?:[\w-]+|[$€£]?\d+(?:[.,]\d+)*)\s+){0,2}/.source;
const PURCHASE_INSTRUCTIONS = [
  `\\b(?:add|buy|get|purchase)\\s+${SOME}credits?\\b`,
  `\\breload\\s+${SOME}(?:credits?|balance)\\b`,
  "\\b(?:recharg|refill)",
  "\\badd\\s+(?:more\\s+)?funds\\b",
  "\\badd\\s+(?:to\\s+)?(?:your\\s+)?balance\\b",
  "\\btop(?:-|\\s+)?ups?\\b",
].map((pattern) => new RegExp(pattern, "i"));

/** The message without any sentence that says to buy credits. Undefined when nothing remains. */
function withoutPurchaseInstruction(message: string): string | undefined {
  if (!isPurchaseInstruction(message)) return message;
  const rest = sentencesOf(message)
    .filter((sentence) => !isPurchaseInstruction(sentence))
    .join("")
    .trim();
  return rest && !isPurchaseInstruction(rest) ? rest : undefined;
}

function isPurchaseInstruction(text: string): boolean {
  return PURCHASE_INSTRUCTIONS.some((pattern) => pattern.test(text));
}

/** Each sentence keeps the blanks after it, so that joining them restores the text. */
function sentencesOf(message: string): string[] {
  const sentences: string[] = [];
  let start = 0;
  for (const { 0: end, index } of message.matchAll(/[.!?]\s+/g)) {
    sentences.push(message.slice(start, index + end.length));
    start = index + end.length;
  }
  return [...sentences, message.slice(start)];
}
