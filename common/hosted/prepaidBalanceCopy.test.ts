/*
 * Checks `paymentRequired` from both ends. When the service names insufficient credits, its own
 * message is ignored and a text is built from the amounts. For other details, the service's words
 * are kept apart from sentences that tell the reader to buy credits.
 */
import { expect, it } from "vitest";
import { paymentRequired } from "./prepaidBalanceCopy.js";

const SHORT = "Not enough prepaid balance to run this";

// The cost is rounded up and the balance to the nearest cent, so 0.018 against 0.016 gives 2 cents
// on both sides and the amounts are left out. A negative balance shows as $0.00.
it.each([
  [0.0149, 0.004, `${SHORT}: it can cost up to $0.02 and $0.00 is available.`],
  [0.018, 0.016, `${SHORT}.`],
  [0.07, 0.05, `${SHORT}: it can cost up to $0.07 and $0.05 is available.`],
  [1.1, -3, `${SHORT}: it can cost up to $1.10 and $0.00 is available.`],
  [undefined, 1, `${SHORT}.`],
])("tells what is missing: %s of %s dollars", (required_usd, available_usd, message) => {
  const detail = { error: "insufficient_credits", message: "Buy.", required_usd, available_usd };
  expect(paymentRequired(detail)).toEqual({ error: "insufficient_credits", message });
});

// Sentences end only at punctuation followed by a blank, so "$2.50" and "shop.example" don't
// split. When each sentence is dropped, a fixed text takes their place.
it.each([
  [" The limit of $2.50 is reached. ", " The limit of $2.50 is reached. "],
  [
    { message: "You have $0.10 left. Please top up your account. Ask again." },
    "You have $0.10 left. Ask again.",
  ],
  ["Add more credits to continue!", "The server refused this hosted call."],
  ["You have none left. Get more credits at shop.example.", "You have none left."],
  ["Reload your balance. Get $5.00 more credits.", "The server refused this hosted call."],
  [
    "This plan can't buy compute time in region EU.",
    "This plan can't buy compute time in region EU.",
  ],
  [{ message: " " }, "The server refused this hosted call and gave no reason."],
  [undefined, "The server refused this hosted call and gave no reason."],
])("keeps the service's words, and tells nobody to buy: %j", (detail, message) => {
  expect(paymentRequired(detail)).toEqual({ error: "backend_error", message });
});
