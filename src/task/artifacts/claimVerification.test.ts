import { expect, it } from "vitest";
import type { Artifact, ArtifactContent } from "./artifact.js";
import { checkableArtifactText, hostedVerifyClient } from "./claimVerification.js";

const asked: { address: URL; request: RequestInit | undefined }[] = [];
const service = {
  address: "https://evidence.test/",
  tenantId: "",
  fetch: async (url: unknown, request?: RequestInit) => {
    asked.push({ address: new URL(String(url)), request });
    return Response.json({ claims: {} });
  },
};

it.each([
  ["a short text", "All 12 tests pass.", false],
  ["a long text", "x".repeat(3000), true],
  ["a text that grows in the address", "ж€".repeat(1200), true],
])("sends the beginning of %s that fits into an address", async (_, text, truncated) => {
  const prompt = "語".repeat(600);
  const answer = await hostedVerifyClient.verifyResponse(text, { jwt: "token", prompt }, service);
  expect(answer).toEqual({ overlay: { claims: {} }, truncated });
  const { address, request } = asked.at(-1) ?? {};
  expect(address?.search.length).toBeLessThanOrEqual(6001);
  const sent = address?.searchParams.get("response") ?? "";
  expect(sent).not.toBe("");
  expect(text.startsWith(sent)).toBe(true);
  expect(address?.pathname).toBe("/v1/veldrum/verify");
  expect(request).toMatchObject({ method: "POST", headers: { "X-JWT-Token": "token" } });
});

it("refuses without a service, and says why the service refused", async () => {
  await expect(hostedVerifyClient.verifyResponse("x")).rejects.toThrow("is not configured");
  const fetch = async () => Response.json({ detail: "too busy" }, { status: 503 });
  await expect(
    hostedVerifyClient.verifyResponse("x", {}, { ...service, fetch }),
  ).rejects.toMatchObject({ status: 503, message: "Veldrum 503: too busy" });
});

const FINDINGS = [
  { severity: "P1", title: "Leak" },
  { severity: "P2", title: "Slow" },
] as const;

it.each<[ArtifactContent, string | undefined]>([
  [{ kind: "prose", payload: { text: " " } }, undefined],
  [{ kind: "report", payload: { markdown: "", findings: FINDINGS } }, "Leak\nSlow"],
  [{ kind: "code", payload: { diff: "+ x" } }, undefined],
])("takes the claims out of %j", (content, text) => {
  const artifact: Artifact = { id: "a", author: "codex", summary: "", createdAt: "", ...content };
  expect(checkableArtifactText(artifact)).toBe(text);
});
