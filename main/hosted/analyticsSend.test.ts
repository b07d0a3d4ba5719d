/*
 * Sends usage events to a local server and checks both the verdict and what arrives there.
 * `serveTracking` starts a server for each case, records its requests and hands out a transport
 * that points to it. The table covers how answers are judged, and the last test covers the content
 * of a request and the cases in which nothing is sent.
 */
import { expect, it, onTestFinished, test } from "vitest";
import { parseJson } from "../../common/lib/json.js";
import { serveLocally } from "../platform/testing/localServer.js";
import { analyticsTransport, sendAnalytics } from "./analyticsSend.js";

async function serveTracking(status: number, answer: string | null) {
  const bodies: string[] = [];
  const server = await serveLocally(async (request, response) => {
    let body = "";
    for await (const chunk of request) body += chunk;
    // The last test splits this entry at blanks, which works because the compact JSON of its event
    // contains none.
    bodies.push(`${request.url} ${body}`);
    if (answer !== null) response.writeHead(status).end(answer);
  });
  onTestFinished(() => server.close());
  const transport = analyticsTransport(server.origin, { OSTRAND_MIXPANEL_TOKEN: " project " });
  if (!transport) throw new Error("There is no transport.");
  // With a null answer the server reads the request but never replies, so a short limit ends the
  // case after 300 ms instead of ten seconds.
  return { bodies, transport: answer === null ? { ...transport, timeoutMs: 300 } : transport };
}

/**
 * It brings its own `token` and `ip`, so that the last test can show that both are overwritten.
 */
const event = { event: "opened", properties: { distinct_id: "i", token: "mine", ip: 1 } };

it.each([
  [200, "1", { ok: true, sent: 50 }],
  [200, '{"error":null,"status":1}', { ok: true, sent: 50 }],
  [200, "0", { reason: "rejected", detail: "0" }],
  [200, '{"error":"bad time","status":0}', { reason: "rejected", detail: "bad time" }],
  [400, "no", { reason: "rejected", detail: "HTTP 400" }],
  [307, "", { reason: "rejected", detail: "HTTP 307" }],
  [200, null, { ok: false, sent: 0, reason: "network" }],
])("an endpoint that answers %s %s", async (status, answer, verdict) => {
  const { transport } = await serveTracking(status, answer);
  // More than one batch holds: of the 120 events only the first 50 are sent, hence `sent: 50`
  // above.
  const batch = Array.from({ length: 120 }, () => event);
  expect(await sendAnalytics(batch, transport)).toMatchObject(verdict);
});

test("every event names the project and no address, and without a project nothing is sent", async () => {
  const { bodies, transport } = await serveTracking(200, "1");
  await sendAnalytics([event], transport);
  const [path, body] = bodies[0]?.split(" ") ?? [];
  expect(path).toBe("/analytics/track");
  expect(parseJson(body ?? "")).toEqual([
    { event: "opened", properties: { distinct_id: "i", token: "project", ip: 0 } },
  ]);
  expect(await sendAnalytics([], transport)).toMatchObject({ reason: "empty" });
  expect(analyticsTransport(null, { OSTRAND_MIXPANEL_TOKEN: "project" })).toBeNull();
  expect(analyticsTransport("http://127.0.0.1:1", { OSTRAND_MIXPANEL_TOKEN: " " })).toBeNull();
  expect(await sendAnalytics([event], null)).toMatchObject({ reason: "no_token" });
});
