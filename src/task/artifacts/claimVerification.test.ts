/*
 * Checks how an agent's text is prepared for the claims service and how the service's answer is
 * turned into counts and a verdict. A fake service notes each request in a shared list, and the
 * tests look at the last entry to see what was really sent. The other cases cover refusals,
 * artifacts without checkable text, answers without claims and the wording for different counts.
 */
import { expect, it } from "vitest";
import { playEvidence } from "../../board/testing/evidenceService.js";
import type { Artifact, ArtifactContent } from "../../project/artifact.js";
import { claimVerdictView, verifyReturn } from "./claimVerdict.js";
import { checkableArtifactText, hostedVerifyClient } from "./claimVerification.js";

const asked: { address: URL; request: RequestInit | undefined }[] = [];
const service = playEvidence(async (url, request) => {
  asked.push({ address: new URL(String(url)), request });
  return Response.json({ claims: {} });
});

it.each([
  ["a short text", "All 12 tests pass.", false],
  ["a long text", "x".repeat(3000), true],
  ["a text that grows in the address", "ж€".repeat(1200), true],
])("sends as much of %s as fits into an address", async (_, text, truncated) => {
  // The prompt is cut to 500 characters, and each of these takes nine in the address. That makes
  // 4500, so less than 1500 of the 6000 remain for the response. The 18 characters of the short
  // text still fit, while the 3000 of the long one are cut to 2500 and then further.
  const prompt = "語".repeat(600);
  const answer = await hostedVerifyClient.verifyResponse(text, { prompt }, service);
  expect(answer).toEqual({ overlay: { claims: {} }, truncated });
  const { address, request } = asked.at(-1) ?? {};
  // The limit of 6000 applies to the query alone; search also counts the question mark.
  expect(address?.search.length).toBeLessThanOrEqual(6001);
  const sent = address?.searchParams.get("response") ?? "";
  // Needed because every text starts with an empty one, so the next check alone would pass if
  // nothing were sent.
  expect(sent).not.toBe("");
  expect(text.startsWith(sent)).toBe(true);
  expect(address?.pathname).toBe("/v1/veldrum/verify");
  expect(request).toMatchObject({ method: "POST", headers: { "X-JWT-Token": "token" } });
});

// The first call falls back to the default service, so it relies on none being configured where
// the tests run.
it("refuses without a service, and says why the service refused", async () => {
  await expect(hostedVerifyClient.verifyResponse("x")).rejects.toThrow("is not configured");
  const busy = playEvidence(async () => Response.json({ detail: "too busy" }, { status: 503 }));
  await expect(hostedVerifyClient.verifyResponse("x", {}, busy)).rejects.toMatchObject({
    status: 503,
    message: "Veldrum 503: too busy",
  });
});

const FINDINGS = [
  { severity: "P1", title: "Leak" },
  { severity: "P2", title: "Slow" },
] as const;

it.each<[ArtifactContent, string | undefined]>([
  [{ kind: "prose", payload: { text: " " } }, undefined],
  [{ kind: "report", payload: { markdown: "", findings: FINDINGS } }, "Leak\nSlow"],
  [{ kind: "code", payload: { diff: "+ x" } }, undefined],
])("finds the text with claims in %j", (content, text) => {
  const artifact: Artifact = { id: "a", author: "codex", summary: "", createdAt: "", ...content };
  expect(checkableArtifactText(artifact)).toBe(text);
});

it("ignores an answer without claims, and sends no credentials", async () => {
  const answering = (answer: object) => playEvidence(async () => Response.json(answer));
  const text = "All 12 tests pass.";
  expect(await verifyReturn({ text })).toBeNull();
  expect(await verifyReturn({ text }, answering({ summary: "Fine" }))).toBeNull();
  expect(await verifyReturn({ text }, answering({ claims: { total: "2" } }))).toMatchObject({
    claims: { total: 2, verified: 0 },
  });
  // The token starts at character 2400 and reaches past the cut at 2500. If it were still in the
  // text, 96 of its k's would be sent.
  await verifyReturn({ text: `${"x ".repeat(1200)}ghp_${"k".repeat(200)}` }, service);
  expect(String(asked.at(-1)?.address)).not.toContain("kkk");
});

it.each([
  [{ total: 5, verified: 3 }, "flagged", "3 of 5 checked", "2 were not checked"],
  [{ total: 5, verified: 3, unverifiable: 2 }, "flagged", "2 not established", "2 could not be"],
  [{ total: 2, verified: 2 }, "clean", "Supported", "2 factual claims were checked"],
  [{ total: 2 }, "opinion", "nothing checked", "the 2 extracted claims were"],
  [{}, "opinion", "no factual claims", "Nothing checkable"],
  [{ total: 9, verified: 8, contradicted: 1 }, "refuted", "1 conflicts", "1 claim conflicts"],
])("describes the counts %j as %s", (counts, status, label, detail) => {
  // Counts that a row leaves out are 0. In the first row, 5 claims less 3 verified leave the 2
  // that were not checked.
  const claims = { total: 0, verified: 0, contradicted: 0, unverifiable: 0, ...counts };
  expect(claimVerdictView({ claims, truncated: true })).toEqual({
    status,
    label: expect.stringContaining(label),
    detail: expect.stringMatching(`${detail}.*truncated before checking`),
  });
});
