/*
 * Checks how an answer of the service becomes data or a message, and how a refused token is
 * replaced. The first group feeds made-up responses through `fetchAccountJson` without a network;
 * the last test drives `runWithAccountRefresh` with plain strings as both token and response.
 */
import { describe, expect, it, test } from "vitest";
import { accountResponseMessage, fetchAccountJson } from "../../common/account/accountFetch.js";
import type { JsonObject } from "../../common/lib/json.js";
import { runWithAccountRefresh } from "./accountAuthRetry.js";

const answer = (body: string, init?: ResponseInit) => async () => new Response(body, init);
const ask = (fetch: typeof globalThis.fetch) =>
  fetchAccountJson("https://api.example.com", { method: "GET" }, { fetch });

describe("an answer of the account's service", () => {
  it.each([
    ['{"a":1}', { a: 1 }],
    ["\uFEFF{}", {}],
    ["[1]", null],
    ["null", null],
    ["<html>", null],
    ["", null],
  ])("is read as an object or as none: %j", async (body, data) => {
    // The status 418 shows that the body of a failed answer is read too.
    expect(await ask(answer(body, { status: 418 }))).toMatchObject({
      status: 418,
      ok: false,
      data,
    });
  });

  it("has at most 64 KiB, and a short time to wait", async () => {
    const headers = { "retry-after": ` ${"9".repeat(200)} ` };
    // 65,536 blanks are exactly the limit and pass, while one more is rejected below.
    const full = await ask(answer(" ".repeat(65_536), { headers }));
    expect(full.retryAfter).toBe("9".repeat(128));
    expect(await ask(answer("", { headers: { "retry-after": " " } }))).not.toHaveProperty(
      "retryAfter",
    );
    await expect(ask(answer(" ".repeat(65_537)))).rejects.toThrow("exceeded the safe size limit");
  });

  // A null `detail` gives way to `message`, but a list doesn't and leads to the fallback.
  it.each<[JsonObject | null, string]>([
    [{ detail: null, message: " Closed. " }, "Closed."],
    [{ detail: ["x"], message: "Closed." }, "It failed."],
    [{ detail: " " }, "It failed."],
    [{ detail: "Token abcd is bad" }, "Token [redacted] is bad"],
    [null, "It failed."],
  ])("gives its own reason if it has one: %j", (data, message) => {
    expect(accountResponseMessage({ data }, "It failed.", ["abcd"])).toBe(message);
  });
});

test("a call doesn't refresh a token that another call has already renewed", async () => {
  // `getToken` gives "old" until the first call raises the counter, and "new" from then on. The
  // retry therefore finds a different token and uses it. If it went on to `refreshAuth`, the
  // rejection would end in `refresh_failed`.
  const tokens = ["old", "new"];
  let calls = 0;
  const outcome = await runWithAccountRefresh(
    {
      getToken: async () => tokens[calls] ?? null,
      refreshAuth: () => Promise.reject(new Error("refreshed")),
    },
    async (token) => {
      calls += 1;
      return token;
    },
    (token) => token === "old",
  );
  expect(outcome).toEqual({ ok: true, value: "new" });
});
