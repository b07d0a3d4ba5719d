/*
 * Checks which origin a configured address leads to, and that different origins keep their
 * credentials in different folders. The table pairs an address with the origin expected in a
 * development run, and a packaged run has to give the default for the same input.
 */
import { expect, it, test } from "vitest";
import { DEFAULT_API_BASE } from "../../common/product.js";
import { credentialFolder, getApiBase } from "./accountApiBase.js";

it.each([
  [" http://localhost:8790/ ", "http://localhost:8790"],
  ["https://API.example.com:443", "https://api.example.com"],
  ["http://[::1]:8790", "http://[::1]:8790"],
  ["https://api.example.com/v1", DEFAULT_API_BASE],
  ["https://api.example.com?x=1", DEFAULT_API_BASE],
  ["https://ada@api.example.com", DEFAULT_API_BASE],
  ["http://192.168.0.2", DEFAULT_API_BASE],
  ["api.example.com", DEFAULT_API_BASE],
  [undefined, DEFAULT_API_BASE],
])("a developer's run sends credentials to a plain origin only: %j", (configured, origin) => {
  expect(getApiBase(false, { CORVANE_API_BASE: configured })).toBe(origin);
  expect(getApiBase(true, { CORVANE_API_BASE: configured })).toBe(DEFAULT_API_BASE);
});

test("each service has its own credentials", () => {
  const folders = [DEFAULT_API_BASE, "http://localhost:1", "http://localhost:2"].map((origin) =>
    credentialFolder("/data", origin),
  );
  expect(folders[0]).toBe("/data");
  // The dots match the path separators, which differ between platforms.
  expect(folders[1]).toMatch(/^.data.account-[0-9a-f]{12}$/);
  expect(new Set(folders).size).toBe(3);
});
