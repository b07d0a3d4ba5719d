/*
 * Feeds fixed values to the two functions that decide whether a published project may be used,
 * without a server or a request. The address rows cover spelling alone, the body rows the verdict
 * on a whole auth-config.
 */
import { expect, it } from "vitest";
import { authConfigFromBody, canonicalProjectUrl } from "./supabaseSignin.js";

const SERVICE = "https://api.example.com";
const LOCAL_SERVICE = "http://127.0.0.1:8790";

// Parsing lowercases the host and drops the default port 443, so the rebuilt address differs from
// such an input and the result is undefined. Plain http needs a local host on both sides.
it.each([
  ["https://p.example.com", SERVICE, "https://p.example.com"],
  ["https://p.example.com/base/", SERVICE, "https://p.example.com/base"],
  ["https://P.example.com", SERVICE, undefined],
  ["https://p.example.com:443", SERVICE, undefined],
  ["https://p.example.com?x=1", SERVICE, undefined],
  ["https://ada@p.example.com", SERVICE, undefined],
  ["http://localhost:9999", SERVICE, undefined],
  ["http://localhost:9999", LOCAL_SERVICE, "http://localhost:9999"],
  ["http://p.example.com", LOCAL_SERVICE, undefined],
])(
  "accepts a project address only in its canonical spelling: %s for %s",
  (address, service, canonical) => {
    expect(canonicalProjectUrl(address, service)).toBe(canonical);
  },
);

/**
 * Both addresses end in a slash, so the enabled row also proves that slashes are removed before
 * the issuer is compared.
 */
const PROJECT = {
  enabled: true,
  issuer: "https://p.example.com/auth/v1/",
  supabase_url: "https://p.example.com/",
  anon_key: "key",
};

it.each([
  [null, { kind: "unconfirmed", refused: false }],
  [{ enabled: false }, { kind: "dark_confirmed" }],
  [
    { ...PROJECT, enabled: "true" },
    { kind: "unconfirmed", refused: false },
  ],
  [
    { ...PROJECT, anon_key: "two words" },
    { kind: "unconfirmed", refused: false },
  ],
  [
    { ...PROJECT, issuer: "orvel" },
    { kind: "unconfirmed", refused: true },
  ],
  [
    { ...PROJECT, issuer: "https://q.example.com/auth/v1" },
    { kind: "unconfirmed", refused: true },
  ],
  [PROJECT, { kind: "enabled", project: { issuer: "https://p.example.com/auth/v1" } }],
])("reads the published offer %j", (body, verdict) => {
  expect(authConfigFromBody(body, SERVICE)).toMatchObject(verdict);
});
