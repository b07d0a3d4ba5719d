/*
 * Small texts built in memory pin down how fingerprints, key files, paths and checksum lists are
 * read. Accepted and refused input stand side by side, and refusals are mostly compared with their
 * full wording, so a changed message fails here as well.
 */
import { expect, it } from "vitest";
import {
  parseReleasePackManifest,
  releasePackKeyFingerprint,
  releasePackPathProblem,
  resolveReleasePackTrustAnchors,
} from "./releasePackAnchors.js";

const [A, B] = ["a".repeat(64), "b".repeat(64)];
/**
 * The empty default keeps the product's own keys out of the results.
 */
const pinned = (text: string, builtin: string[] = []) =>
  resolveReleasePackTrustAnchors({ CORVANE_RELEASE_PACK_KEY_FINGERPRINTS: text }, builtin);

it("adds the operator's keys to the built-in ones, and refuses ambiguous values", () => {
  // Both keys occur twice, in different forms and sources, and are merged. Comma, semicolon, line
  // end and space all separate values.
  expect(pinned(`sha256:${B}, ${A.toUpperCase()};\n${A} sha256:xyz`, [`sha256:${B}`])).toEqual({
    anchors: [A, B],
    ignored: ["sha256:xyz"],
    configured: true,
    error: null,
  });
  expect(pinned("")).toMatchObject({ anchors: [], configured: false });
  for (const [text, shown] of [
    [`🦊${A}`, "U+1F98A at position 0"],
    [`${A}\u000b`, "U+000B at position 64"],
    ["é", "U+00E9 at position 0"],
  ] as const) {
    // One refused character also discards the valid built-in key. Positions count code points from
    // 0, so the character after 64 letters is at 64.
    const refused = pinned(text, [B]);
    expect(refused).toMatchObject({ anchors: [], configured: true });
    expect(refused.error).toContain(`${shown}, which is not`);
  }
});

/**
 * Not a real key: the fingerprint depends on the PEM form and the decoded bytes, not on the kind
 * of key.
 */
const BODY = Buffer.from("a key of any kind").toString("base64");
const pem = (body: string, end = "\n") =>
  Buffer.from(
    ["-----BEGIN PUBLIC KEY-----", body, "-----END PUBLIC KEY-----", ""].join(end),
    "latin1",
  );

it("recognises a key by its content, and accepts only a single clean block", () => {
  const fingerprint = releasePackKeyFingerprint(pem(BODY));
  expect(fingerprint).toMatch(/^[0-9a-f]{64}$/);
  expect(releasePackKeyFingerprint(pem(BODY, "\r\n"))).toBe(fingerprint);
  // Wrapping the text or changing line ends leaves the decoded bytes alone, and so the
  // fingerprint.
  expect(releasePackKeyFingerprint(pem(`${BODY.slice(0, 8)}\n${BODY.slice(8)}`))).toBe(fingerprint);
  // In order: a blank line, a lone carriage return, a character outside ASCII, no content, and
  // padding in the middle, which encodes differently when written back.
  const others = [`${BODY}\n`, `${BODY.slice(0, 8)}\r${BODY.slice(8)}`, `${BODY}é`, "", "QQ==QQ=="];
  for (const body of others) expect(releasePackKeyFingerprint(pem(body))).toBeUndefined();
  expect(releasePackKeyFingerprint(Buffer.concat([pem(BODY), pem(BODY)]))).toBeUndefined();
});

// Undefined means allowed. `COM0` passes because the reserved numbers run from 1 to 9. The fox is
// shown as U+D83E, the first half of its surrogate pair.
it.each([
  ["root/a/b.txt", undefined],
  ["root/COM0/console", undefined],
  ["", "empty path"],
  ["root//x", "path has an empty component"],
  ["/root/x", "path has an empty component"],
  ["root/../x", "path has a relative component"],
  ["root/x.", "path component ends with a period"],
  ["root/con.json", 'path component "con.json" is a reserved device name'],
  ["root/a b", "path contains U+0020, outside printable ASCII"],
  ["root/🦊", "path contains U+D83E, outside printable ASCII"],
  ["root\\x", 'path contains the reserved character "\\\\"'],
  ["x".repeat(256), "path component is longer than 255 characters"],
])("judges the path %j", (path, problem) => {
  expect(releasePackPathProblem(path)).toBe(problem);
});

it("reads a list of checksums, or says all that is wrong with it", () => {
  const parse = (text: string) => parseReleasePackManifest(Buffer.from(text));
  // Blank lines and a missing last line end are accepted.
  expect(parse(`${A}  a.txt\r\n\r\n${B}  b/c.txt`)).toEqual({
    entries: [
      { name: "a.txt", sha256: A },
      { name: "b/c.txt", sha256: B },
    ],
  });
  expect(parse("")).toEqual({ entries: [] });
  expect(parse(`\n${A} a.txt\n${A.toUpperCase()}  a\n${A}  a\n${B}  a\n${A}  a \n`)).toEqual({
    problems: [
      'malformed SHA256SUMS line 2: expected "<64 hex>  <name>"',
      "malformed SHA256SUMS line 3: digest is not 64 lowercase hex digits",
      "duplicate SHA256SUMS entry: a",
      "malformed SHA256SUMS line 6: path contains U+0020, outside printable ASCII",
    ],
  });
});
