/*
 * Runs `boundedFetch` against real local servers, one for each behaviour, to check its limits on
 * time, size and redirects and what its failures reveal. Most servers misbehave on purpose, for
 * instance by never ending their answer, so a test passes only if the client itself stops.
 */
import type { RequestListener } from "node:http";
import { describe, expect, it, onTestFinished } from "vitest";
import { serveLocally } from "../../main/platform/testing/localServer.js";
import { boundedFetch, type FetchBounds } from "./boundedFetch.js";

/**
 * Must be called while a test is running, because `onTestFinished` ties the closing of the server
 * to that test.
 */
async function serve(listener: RequestListener): Promise<string> {
  const { origin, close } = await serveLocally(listener);
  onTestFinished(close);
  return origin;
}

/**
 * The limit of 100 bytes is what the sizes in the tests below are measured against.
 */
function ask(url: string, bounds: Partial<FetchBounds> = {}, headers = {}) {
  return boundedFetch(
    url,
    { method: "POST", body: "secret body", headers },
    { timeoutMs: 5000, maxBytes: 100, ...bounds },
  );
}

describe("a request within bounds", () => {
  it("follows no redirect, so that nothing reaches another server", async () => {
    let heard = 0;
    const other = await serve((_request, response) => {
      heard += 1;
      response.end();
    });
    // A 307 keeps the method and the body, so a client that followed it would hand "secret body"
    // to the other server.
    const url = await serve((_request, response) => {
      response.writeHead(307, { location: other }).end();
    });
    expect(await ask(url)).toMatchObject({ answered: true, status: 307, ok: false });
    expect(heard).toBe(0);
  });

  it("returns the status alone without waiting for an endless body", async () => {
    // Writes one byte and never ends the response, so waiting for the full body would last until
    // the time limit.
    const answering = (status: number) =>
      serve((_request, response) => void response.writeHead(status).write("x"));
    const bounds = { statusOnly: true, timeoutMs: 1000 };
    // The first request has a limit of 60 seconds, so the test would run out of time if success
    // waited for the body. The refused one would end as `timed_out` after one second.
    const [done, refused] = await Promise.all([
      answering(200).then((url) => ask(url, { ...bounds, timeoutMs: 60_000 })),
      answering(404).then((url) => ask(url, bounds)),
    ]);
    expect(done).toMatchObject({ answered: true, ok: true });
    expect(refused).toMatchObject({ answered: true, status: 404, text: "" });
  });

  it("accepts an answer of exactly the maximum size, and reports a longer one", async () => {
    // Ending with the whole text lets Node declare its length of 101, so the answer is refused
    // with no text kept.
    const declared = await serve((_request, response) => response.end("x".repeat(101)));
    // No length is declared here, so the excess shows only at the second piece: 60 characters and
    // then 40 of the next 60 are kept.
    const streamed = await serve((_request, response) => {
      response.write("x".repeat(60));
      setTimeout(() => response.write("x".repeat(60)), 20);
    });
    // "é" takes two bytes in UTF-8, so 50 of them make exactly 100: the limit counts bytes, not
    // characters.
    const fits = await serve((_request, response) => response.end("é".repeat(50)));
    expect(await ask(declared)).toMatchObject({ tooLong: true, text: "" });
    expect(await ask(streamed)).toMatchObject({ tooLong: true, text: "x".repeat(100) });
    expect(await ask(fits)).toMatchObject({ tooLong: false, text: "é".repeat(50) });
  });

  it("the time limit also applies after the answer has begun", async () => {
    const url = await serve((_request, response) => response.write("a"));
    expect(await ask(url, { timeoutMs: 100 })).toMatchObject({
      answered: false,
      reason: "timed_out",
    });
  });

  it("sends nothing when the build names no service", async () => {
    // Rejects if it is called at all, so `not_set` shows that the address was refused before any
    // request.
    const fetch = () => Promise.reject(new Error("asked"));
    expect(await ask("https://api.ostrand.invalid/v1", { fetch })).toMatchObject({
      answered: false,
      reason: "not_set",
    });
  });

  it("tells why it failed, and never the token that was sent", async () => {
    // Depending on the runtime, `fetch` blocks port 1 itself or the connection is refused; either
    // message will do.
    expect(await ask("http://127.0.0.1:1")).toMatchObject({
      reason: "unreachable",
      message: expect.stringMatching(/bad port|ECONNREFUSED/),
    });
    // A line break isn't allowed in a header value, so the request fails with an error that may
    // quote the token.
    const token = "tok\nen-1234";
    const refused = await ask("http://127.0.0.1:9", { secrets: [token] }, { "X-Token": token });
    expect(refused).toMatchObject({ answered: false, reason: "unreachable" });
    // Looks for the second half only, because JSON writes the line break as an escape and the
    // whole token would never match.
    expect(JSON.stringify(refused)).not.toContain("en-1234");
  });
});
