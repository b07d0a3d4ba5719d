/*
 * Checks the chain from outside, by recomputing a hash with Node's own crypto instead of the code
 * under test.
 */
import { createHash } from "node:crypto";
import { expect, it } from "vitest";
import { daySpanLabel } from "../../lib/times.js";
import type { ChatMessage } from "../../project/projectRecord.js";
import { buildProjectChainFeed, projectChainStats } from "./projectChainFeed.js";

const message = (id: string, rest: Partial<ChatMessage>): ChatMessage => ({
  id,
  role: "operator",
  label: "You",
  body: id,
  ...rest,
});

it("links a conversation by hashes that anybody can verify, with the original times", async () => {
  const records = await buildProjectChainFeed({
    id: "p-1",
    title: "Shop",
    preview: {},
    chat: [
      message("old", {}),
      message("one", { body: "x".repeat(80), at: "2026-03-02T23:30:00.000Z" }),
      message("two", { role: "crew", label: "Claude Code", at: "2026-03-04T09:00:00.000Z" }),
    ],
  });
  // The chat goes in oldest first and the feed comes out newest first.
  const [newest, middle, oldest] = records;
  expect(newest).toMatchObject({ type: "audit", agent: "claude-code", text: "Crew · two" });
  expect(middle).toMatchObject({ type: "signal", text: `Operator · ${"x".repeat(59)}…` });
  expect(oldest).toMatchObject({ time: "—", at: "" });

  // Written out by hand because the hash depends on the exact text, including the order of the
  // keys. The previous hash is put in front as hex text.
  const line = `{"type":"chat","projectId":"p-1","msgId":"two","role":"crew","body":"two","label":"Claude Code"}`;
  expect(newest?.hash).toBe(createHash("sha256").update(`${middle?.hash}${line}`).digest("hex"));

  const stats = projectChainStats(records);
  expect(stats).toMatchObject({ totalRecords: 3, verifiedCount: 3, tamperedCount: 0 });
  // The count depends on the time zone: in UTC the messages touch 2, 3 and 4 March, but one hour
  // further east the first falls on 3 March.
  expect(daySpanLabel(stats.oldestAt, stats.newestAt)).toMatch(/^[23] days$/);
  expect(projectChainStats([])).toMatchObject({ totalRecords: 0, chainHead: "—" });
});
