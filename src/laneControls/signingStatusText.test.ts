/*
 * Covers a refused signature whose reason comes without a full stop.
 */
import { expect, test } from "vitest";
import { signingStatusText } from "./signingStatusText.js";

test("says why an acceptance wasn't signed", () => {
  expect(signingStatusText({ status: "not_signed", reason: "no account" })).toBe(
    "Not signed: no account. Tasks that depend on this one stay held.",
  );
});
