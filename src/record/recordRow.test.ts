/*
 * Tests that `linkRows` builds a chain which a separate SHA-256 reproduces and `walkRecordChain`
 * accepts.
 */
import { createHash } from "node:crypto";
import { expect, it } from "vitest";
import { linkRows } from "./chainRecordRow.js";
import { walkRecordChain } from "./recordChainWalk.js";

it("links each row to the one before it by a hash that anybody can verify", async () => {
  // Node's own hash over UTF-8 gives the expected values, so the non-ASCII text below also checks
  // how `sha256Hex` encodes it.
  const sha256 = (text: string) => createHash("sha256").update(text, "utf8").digest("hex");
  const row = { type: "signal", missionTag: "Ünicode", time: "—", at: "", text: "" } as const;
  const rows = await linkRows(
    ["first “é”", "second"].map((hashText, at) => ({
      row: { ...row, id: `${at}`, verified: false },
      hashText,
    })),
  );
  // The oldest row has nothing before it, so its hash covers its text alone. The next hash covers
  // these 64 hex digits followed by "second".
  const first = sha256("first “é”");
  const second = sha256(`${first}second`);
  expect(rows).toMatchObject([
    { id: "1", hash: second, prevHash: first },
    { id: "0", hash: first, nextHash: second },
  ]);
  // The outer links must be missing keys, not keys set to undefined, and `toMatchObject` wouldn't
  // notice an extra one.
  expect(rows.map((each) => ["prevHash" in each, "nextHash" in each])).toEqual([
    [true, false],
    [false, true],
  ]);
  expect(walkRecordChain(rows)).toEqual({ verifiedCount: 2, tamperedCount: 0, brokenAt: null });
});
