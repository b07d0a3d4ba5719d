/*
 * Checks that an exact key wins over its prefix, as chain:verify does over chain:verify-extra, and
 * that an unknown key comes back unchanged.
 */
import { expect, test } from "vitest";
import { provenanceLabel } from "./provenance.js";

test("names the source of a fact for the operator", () => {
  const keys = [
    "packet:objective",
    "packet:proposal",
    "chain:verify",
    "chain:verify-extra",
    "machine:burn",
    "other",
  ];
  expect(keys.map(provenanceLabel)).toEqual([
    "your request",
    "the agent's own words",
    "re-checked against the record",
    "on the record",
    "measured",
    "other",
  ]);
});
