import { expect, it, test } from "vitest";
import { redactCredentialForms } from "../../../common/lib/credentialForms.js";
import { measureProcessorTime } from "../../../common/lib/testing/processorTime.js";
import { scanOutboundContent } from "./byoContentScan.js";

it.each([
  ["4111 1111 1111 1111", ["financial"]],
  ["4111 1111 1111 1112", []],
  ["x4111111111111111", []],
  ["4".repeat(20), []],
  ["078-05-1120", ["pii"]],
  ["666-12-3456", []],
  ["(555) 123-4567", ["pii"]],
  ["5551234567", []],
  ["-ada.b+c@mail.example.org and 4111-1111-1111-1111", ["pii", "financial"]],
])("finds in %s: %j", (text, classes) => {
  expect(scanOutboundContent([text, undefined]).detectedDataClasses).toEqual(classes);
});

test("a long hostile text takes time in proportion to its length", () => {
  const parts = ["a.", "a@", "a.b@c.", "1-", "1 ", "eyJ", "eyJabcdefgh-", "sk-", "-----BEGIN "];
  const timeOf = (length: number) => {
    const spent = measureProcessorTime();
    for (const part of parts) {
      const text = part.repeat(length / part.length);
      scanOutboundContent([text]);
      redactCredentialForms(text);
    }
    return spent();
  };
  timeOf(2 ** 16);
  // With quadratic time, 8 times the length would take 64 times as long.
  expect(timeOf(2 ** 20)).toBeLessThan(32 * timeOf(2 ** 17) + 200);
});
