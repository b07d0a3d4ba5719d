import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { parseEnforceVerdict, screenDispatchContent } from "./enforceClient.js";
import { playEvidence } from "./testing/evidenceService.js";
import {
  assembleAndInject,
  bindSignalResponse,
  fnv1aHex,
  recordCanonSnapshot,
  recordDecision,
  verifyBoundInjection,
} from "./wendrelClient.js";

/**
 * A complete proof of a bound response. Tests take fields away from it to show that an incomplete
 * one isn't accepted.
 */
const PROOF = {
  ...{ id: "bound", signature: "s", key_id: "k", tenant_id: "t", project_id: "p" },
  ...{ bundle_hash: "b", agent_name: "a", injected_at: "1", response_recorded_at: "2" },
};
/** The answers by the end of the request's path. */
let answers: Record<string, object>;
let requests: { path: string; body: Record<string, unknown>; token: string | null }[];
const answer = async (url: unknown, init?: RequestInit) => {
  const path = String(url).replace("https://evidence.test", "");
  const token = new Headers(init?.headers).get("X-JWT-Token");
  requests.push({ path, token, body: JSON.parse(String(init?.body ?? "{}")) });
  // Compares the end of the path without its query, so `/v1/wendrel/injections/i%2F1/response`
  // finds "/response" and not "/injections". A path without an entry gets a 404.
  const found = Object.entries(answers).find(([end]) => path.split("?")[0]?.endsWith(end))?.[1];
  return found ? Response.json(found) : Response.json({ detail: "no such thing" }, { status: 404 });
};
const service = playEvidence(answer);
const warn = vi.spyOn(console, "warn");

// Tests overwrite both variables, so they are built anew each time.
beforeEach(() => {
  warn.mockImplementation(() => {});
  requests = [];
  answers = {
    "/bundle": {
      bundle_hash: "h",
      records: [{ id: "r1" }],
      record_count: 1,
      bundle_assembled_at: "t",
    },
    "/records": { id: "r", this_record_hash: "rh" },
    "/injections": { id: "i/1" },
    "/response": PROOF,
    "/verify": { valid: true },
    "/enforce": { action: "allow", module_results: { pii: { status: "flagged" } } },
  };
});
afterEach(() => vi.clearAllMocks());

const paths = () => requests.map(({ path }) => path);
const dispatch = { projectId: "p", agentName: "claude", agentSurface: "desk" };

// These calls use the default service. A build without one is a normal state, so there is neither
// a request nor a warning.
it("sends nothing if the build has no service", async () => {
  const fetch = vi.spyOn(globalThis, "fetch");
  expect(await assembleAndInject(dispatch)).toBeNull();
  expect(await recordDecision({ projectId: "p", decisionText: "d" })).toBeNull();
  expect(await screenDispatchContent({ content: "x" })).toBeNull();
  expect([fetch.mock.calls, warn.mock.calls]).toEqual([[], []]);
});

it("records what an agent was told, and links its return to that", async () => {
  const injection = await assembleAndInject({ ...dispatch, tenantId: "t" }, service);
  expect(injection?.link).toMatchObject({ injectionId: "i/1", bundleHash: "h", recordCount: 1 });
  // The second request records the injection and must name the records that the bundle before it
  // returned.
  expect(requests[1]).toMatchObject({ token: "token", body: { bundle_record_ids: ["r1"] } });
  // The slash in the id shows that it is encoded in the path, as `i%2F1`. The hash has 64 digits;
  // the single "0" further down is refused.
  const bind = { originalInjectionId: "i/1", responseHash: "0".repeat(64) };
  expect(await bindSignalResponse(bind, service)).toMatchObject({ boundAt: "2", signature: "s" });
  expect(paths()).toEqual([
    "/v1/wendrel/bundle?project_id=p&scope=week&tenant_id=t",
    "/v1/wendrel/injections",
    "/v1/wendrel/injections/i%2F1/response",
  ]);
  // JSON leaves out a field that is undefined, so the proof arrives without `injected_at`.
  answers["/response"] = { ...PROOF, injected_at: undefined };
  expect(await bindSignalResponse(bind, service)).toBeNull();
  expect(await bindSignalResponse({ ...bind, responseHash: "0" }, service)).toBeNull();
  // One warning for the incomplete proof and one for the short hash.
  expect(warn).toHaveBeenCalledTimes(2);
});

it("records each text of the canon once, and again if it wasn't signed", async () => {
  const snapshot = () => recordCanonSnapshot({ projectId: "p", canonText: "Keep it" }, service);
  // An answer without a signature gives null and must not mark the text as recorded, or the next
  // call would send nothing.
  answers["/response"] = { id: "bound" };
  expect(await snapshot()).toBeNull();
  answers["/response"] = PROOF;
  const verifyUrl = "https://evidence.test/v1/public/wendrel/injections/bound/verify";
  expect(await snapshot()).toMatchObject({ recordHash: "rh", keyId: "k", verifyUrl });
  requests = [];
  // Here null means that the same text was already recorded, which the empty list of requests
  // confirms.
  expect(await snapshot()).toBeNull();
  expect(requests).toEqual([]);
  expect(await verifyBoundInjection("bound", service)).toEqual({ valid: true });
  // The check of a proof is public, so it goes out without the operator's token.
  expect(requests.map(({ token }) => token)).toEqual([null]);
});

// The second and third path leave the allowed part through `..`, which URL parsing also recognises
// as `%2E%2e`. The last one names another host. They must be refused before anything is sent.
it.each([
  "/v1/other",
  "/v1/wendrel/../other",
  "/v1/wendrel/%2E%2e/other",
  "//other.test/v1/enforce",
])("sends the operator's token nowhere else: %s", async (path) => {
  expect(await service.ask({ path })).toMatchObject({ answered: false });
  expect(requests).toEqual([]);
});

it("checks texts only for a signed-in operator, and sends at most the beginning", async () => {
  // The null stands for an operator who isn't signed in. That isn't a failure either, so nothing
  // is logged.
  const signedOut = playEvidence(answer, null);
  expect(await screenDispatchContent({ content: "x" }, signedOut)).toBeNull();
  expect([requests, warn.mock.calls]).toEqual([[], []]);
  // One character above the limit: 20,000 are sent, and the verdict says that it covers only a
  // part.
  const content = "x".repeat(20_001);
  expect(await screenDispatchContent({ content }, service)).toMatchObject({
    truncated: true,
    modules: [{ module: "pii", status: "flagged", riskScore: 0 }],
    autonomyAdvisory: null,
  });
  expect(requests[0]?.body.content).toHaveLength(20_000);
  expect(parseEnforceVerdict({ action: "quarantine" }, false)).toBeNull();
});

it("logs why the service failed, and continues", async () => {
  // With no answers left each request gets the 404, whose `detail` must appear in the log.
  answers = {};
  expect(await verifyBoundInjection("x", service)).toBeNull();
  expect(warn).toHaveBeenCalledWith(
    "[wendrel] verifyBoundInjection failed (HTTP 404): no such thing",
  );
});

it("hashes texts as FNV-1a does", () => {
  // An empty text mixes in no byte, so its hash is the start value of the 32-bit algorithm.
  expect([fnv1aHex(""), fnv1aHex("foobar")]).toEqual(["811c9dc5", "bf9cf968"]);
});
