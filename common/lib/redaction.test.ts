import { expect, test } from "vitest";
import { beginningOf, redactContextSecrets, withoutSecrets } from "./redaction.js";

// Assembled here, so that no scanner reports this file as a leak.
const ANTHROPIC = `sk-${"ant-api03"}-${"a1B2".repeat(6)}`;
const OPENAI = `sk-${"proj"}-${"a1B2".repeat(9)}`;
const JWT = ["eyJhbGciOiJI", "eyJzdWIiOiIx", "c2lnbmF0dXJl"].join(".");
const PEM = (kind: string) => `-----${kind} RSA PRIVATE KEY-----`;

test.each([
  [`key ${ANTHROPIC}, done`, "key [REDACTED anthropic_api_key], done"],
  [`${OPENAI} AKIA${"A1".repeat(8)}`, "[REDACTED openai_api_key] [REDACTED aws_access_key]"],
  [`auth-${JWT}!`, "auth-[REDACTED bearer_jwt]!"],
  [`a\n${PEM("BEGIN")}\nMII\n${PEM("END")}\nb`, "a\n[REDACTED private_key]\nb"],
  [`a\n${PEM("BEGIN")}\nMII\nb`, "a\n[REDACTED private_key]"],
  ['"db_password": "hunter2!"', '"db_password": "[REDACTED]"'],
  ['{\\"api-key\\":\\"abcdefgh\\"}', '{\\"api-key\\":\\"[REDACTED]\\"}'],
  ["see https://x/?next=1&token=abcdefgh12", "see https://x/?next=1&token=[REDACTED]"],
  ["SECRET = abcdefgh-ij.klm,", "SECRET = [REDACTED],"],
  ["curl -H 'Authorization: Bearer 0a1b-2c3d.4e'", "curl -H 'Authorization: Bearer [REDACTED]'"],
  ['{"authorization":"Basic YW5hOnB3MTIz"}', '{"authorization":"Basic [REDACTED]"}'],
  ["git clone https://ana:pw@host/app", "git clone https://ana:[REDACTED]@host/app"],
])("%j leaves this computer as %j", (text, redacted) => {
  const count = redacted.split("[REDACTED").length - 1;
  expect(redactContextSecrets(text)).toEqual({ text: redacted, count });
  expect(redactContextSecrets(redacted)).toEqual({ text: redacted, count: 0 });
});

test.each([
  'db_password = "hunter2"',
  "const token = readToken(file);",
  "token: process.env.TOKEN",
  "the password is long",
  // biome-ignore lint/suspicious/noTemplateCurlyInString: code that reads a credential
  "Authorization: `Bearer ${await readKey()}`",
])("%j holds no credential", (text) => {
  expect(redactContextSecrets(text)).toEqual({ text, count: 0 });
});

test("cutting a text never leaves half a key", () => {
  const token = `ghp_${"k".repeat(36)}`;
  const text = `${"I went on. ".repeat(9)}${token} ${"And on. ".repeat(900)}`;
  const before = text.indexOf(token);
  for (const length of [before + 8, before + 30, before + token.length]) {
    const cut = beginningOf(text, length);
    expect(cut).toHaveLength(length);
    expect(cut).not.toContain("ghp_");
  }
  expect(beginningOf(text, text.length)).toBe(text);
});

test("secrets are removed from a whole request, including keys that were cut off", () => {
  const half = `ghp_${"k".repeat(20)}`;
  expect(withoutSecrets({ findings: [{ quote: `with ${half}`, line: 1 }], none: null })).toEqual({
    findings: [{ quote: "with [REDACTED]", line: 1 }],
    none: null,
  });
});
