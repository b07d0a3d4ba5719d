import { expect, test } from "vitest";
import { beginningOf, redactSecrets, withoutSecrets } from "./redaction.js";
import { measureProcessorTime } from "./testing/processorTime.js";

// Put together from pieces, so that secret scanners don't report this file.
const ANTHROPIC = `sk-${"ant-api03"}-${"a1B2".repeat(6)}`;
const OPENAI = `sk-${"proj"}-${"a1B2".repeat(9)}`;
const JWT = ["eyJhbGciOiJI", "eyJzdWIiOiIx", "c2lnbmF0dXJl"].join(".");
const PEM = (kind: string) => `-----${kind} RSA PRIVATE KEY-----`;
const KEY_LINE = "MIIEowIBAAKCAQEA7bq9".repeat(3);
const SLACK = `https://hooks.slack.com/${"services"}/T0000/B0000/x1y2z3x1y2z3`;
const DISCORD = `https://discord.com/api/${"webhooks"}/1234/x1y2z3x1y2z3`;

test.each([
  // Settings
  ["password=Correct-Horse9.", "password=[REDACTED]."],
  ["ADMIN_PASSWORD=hunter2", "ADMIN_PASSWORD=[REDACTED]"],
  ['"db_password": "hunter2"', '"db_password": "[REDACTED]"'],
  ["DB_PASS=Winter24 next", "DB_PASS=[REDACTED] next"],
  ["export DB_PWD=a;b-c.d next", "export DB_PWD=[REDACTED] next"],
  ["PIN_PASSWORD=1234", "PIN_PASSWORD=[REDACTED]"],
  ["ENCRYPTION_KEY=0f9a8b7c6d5e", "ENCRYPTION_KEY=[REDACTED]"],
  ["AccountKey=Zm9vYmFyMTIz==;Suffix=core", "AccountKey=[REDACTED];Suffix=core"],
  ["DISCORD_TOKEN=a1.b2.c3", "DISCORD_TOKEN=[REDACTED]"],
  ["SENDGRID_API_KEY=SG.x1.y2", "SENDGRID_API_KEY=[REDACTED]"],
  ["API_KEY_2=a9b8c7d6e5", "API_KEY_2=[REDACTED]"],
  ["SHOP_KEY=winter2024", "SHOP_KEY=[REDACTED]"],
  ['{"out":"A=1\\nSHOP_KEY=winter2024"}', '{"out":"A=1\\nSHOP_KEY=[REDACTED]"}'],
  ['accountKey: "winter2024"', 'accountKey: "[REDACTED]"'],
  ['serviceKey: "winter2024"', 'serviceKey: "[REDACTED]"'],
  ['mapKey="xsTwoGqqMi6X"', 'mapKey="[REDACTED]"'],
  ['AUTH_TOKEN="sso-key a9b8c7d6:e5f4"', 'AUTH_TOKEN="[REDACTED]"'],
  ["secret_id: a9b8c7d6e5f4", "secret_id: [REDACTED]"],
  ["AWS_SECRET_ACCESS_KEY=/2ck0EdHf/PzvWz+x==", "AWS_SECRET_ACCESS_KEY=[REDACTED]"],
  ["secret: correcthorse", "secret: [REDACTED]"],
  ["PASSWORD_SHOP=Winter24", "PASSWORD_SHOP=[REDACTED]"],
  ["tokenA=winter2024!", "tokenA=[REDACTED]!"],
  ["//registry/:_auth=c2hvcDpodW50ZXIy", "//registry/:_auth=[REDACTED]"],
  ["password:\n  hunter2\nport: 1", "password:\n  [REDACTED]\nport: 1"],
  ["+  password: |-\n+    hunter2", "+  password: |-\n+    [REDACTED]"],
  ['- name: DB_PASSWORD\n  value: "hunter2"', '- name: DB_PASSWORD\n  value: "[REDACTED]"'],
  ["<add key='ApiKey' value='a8f7e6d5' />", "<add key='ApiKey' value='[REDACTED]' />"],
  [
    'variable "db_password" {\n  default = "hunter2"',
    'variable "db_password" {\n  default = "[REDACTED]"',
  ],
  [`PW_URL: x:\${DB_PASSWORD:-hunter2}`, `PW_URL: x:\${DB_PASSWORD:-[REDACTED]}`],
  ["client-key-data: LS0tLS1CRUdJTiBSU0EgUFJJVkFURSBLRVk=", "client-key-data: [REDACTED]"],
  ["machine host login ana password pw", "machine host login ana password [REDACTED]"],
  ["machine host\n  login ana\n  password pw", "machine host\n  login ana\n  password [REDACTED]"],
  ["ana:$2b$10$a8f7e6d5c4b3a291a8f7e6", "ana:[REDACTED]"],
  ['SESSION_SECRET="keyboard \\"cat\\""', 'SESSION_SECRET="[REDACTED]"'],
  ['{\\"api-key\\":\\"abcdefgh\\"}', '{\\"api-key\\":\\"[REDACTED]\\"}'],
  ['{"name":"DB_PASSWORD","value":"hunter"}', '{"name":"DB_PASSWORD","value":"[REDACTED]"}'],
  ["db.local:5432:*:ana:hunter", "db.local:5432:*:ana:[REDACTED]"],
  // What reads like a variable, a type or a version can still be a secret.
  ["login(password: newPassword, more)", "login(password: [REDACTED], more)"],
  ["token: mySecretToken", "token: [REDACTED]"],
  ["DB_PASSWORD=MY_SECRET", "DB_PASSWORD=[REDACTED]"],
  ["password: readonly", "password: [REDACTED]"],
  ["password=24.12.85 db-password: '24.12.1985'", "password=[REDACTED] db-password: '[REDACTED]'"],
  // Commands and requests
  ["curl -u shop:Tr0ub4dor https://x", "curl -u shop:[REDACTED] https://x"],
  ["Cookie: session=ab12; theme=dark", "Cookie: [REDACTED]"],
  ["Set-Cookie: sid=ab12; Path=/; Secure", "Set-Cookie: [REDACTED]; Path=/; Secure"],
  ["see https://x/?token=abcdefgh12&next=1", "see https://x/?token=[REDACTED]&next=1"],
  ["curl -H 'Authorization: Bearer 0a1b-2c3d.4e'", "curl -H 'Authorization: Bearer [REDACTED]'"],
  ['{"authorization":"Basic YW5hOnB3MTIz"}', '{"authorization":"Basic [REDACTED]"}'],
  ["it sent Bearer a9b8c7d6e5f4 back", "it sent Bearer [REDACTED] back"],
  ["git clone https://ana:pw@host/app", "git clone https://ana:[REDACTED]@host/app"],
  ["https://ana:p@ss@host/x, b@c", "https://ana:[REDACTED]@host/x, b@c"],
  ["postgres://shop:p/ss@db.local/shop", "postgres://shop:[REDACTED]@db.local/shop"],
  ["DSN=https://0f9a8b7c6d5e4f3a@o1.host/12", "DSN=https://[REDACTED]@o1.host/12"],
  ["https://x/f?sv=2020&sig=abcDEF0123%2Bxyz%3D&se=1", "https://x/f?sv=2020&sig=[REDACTED]&se=1"],
  ["Authorization: ApiKey 0f9a8b7c6d5e", "Authorization: ApiKey [REDACTED]"],
  ["shop --db-password hunter2 --fast", "shop --db-password [REDACTED] --fast"],
  ["ENV DB_PASSWORD hunter2", "ENV DB_PASSWORD [REDACTED]"],
  ["PASS=hunter2", "PASS=[REDACTED]"],
  ["docker login -u ana -p hunter host", "docker login -u ana -p [REDACTED] host"],
  ["mysql -u root -phunter shop", "mysql -u root -p[REDACTED] shop"],
  ["mysqldump --password=hunter shop", "mysqldump --password=[REDACTED] shop"],
  ["sshpass -p 'hunter' ssh -p 22 host", "sshpass -p '[REDACTED]' ssh -p 22 host"],
  ["redis-cli -h host -a hunter ping", "redis-cli -h host -a [REDACTED] ping"],
  ["requirepass hunter", "requirepass [REDACTED]"],
  ["keytool -storepass changeit", "keytool -storepass [REDACTED]"],
  ["openssl enc -aes-256-cbc -k hunter -in a", "openssl enc -aes-256-cbc -k [REDACTED] -in a"],
  ["vault login hunter2", "vault login [REDACTED]"],
  ['New-User -Password "hunter2"', 'New-User -Password "[REDACTED]"'],
  ["openssl rsa -passin pass:hunter", "openssl rsa -passin pass:[REDACTED]"],
  [
    "echo hunter2 | docker login --password-stdin",
    "echo [REDACTED] | docker login --password-stdin",
  ],
  ["npm config set //host/:_authToken a8f7e6d5", "npm config set //host/:_authToken [REDACTED]"],
  // Code and documents
  ['password: str = "hunter2"', 'password: str = "[REDACTED]"'],
  ['const apiKey: string = "abcd1234efgh";', 'const apiKey: string = "[REDACTED]";'],
  ['process.env.DB_PASSWORD || "hunter2"', 'process.env.DB_PASSWORD || "[REDACTED]"'],
  ['os.getenv("DB_PASSWORD", "hunter2")', 'os.getenv("DB_PASSWORD", "[REDACTED]")'],
  ["define('DB_PASSWORD', 'hunter2');", "define('DB_PASSWORD', '[REDACTED]');"],
  ["<password>hunter2</password>", "<password>[REDACTED]</password>"],
  ['password: String::from("hunter2"),', 'password: String::from("[REDACTED]"),'],
  ['"host": { "auth": "c2hvcDpodW50ZXIy" }', '"host": { "auth": "[REDACTED]" }'],
  ['const apiKey =\n  "a8f7e6d5c4b3";', 'const apiKey =\n  "[REDACTED]";'],
  ['headers.set("X-Api-Key", "a8f7e6d5")', 'headers.set("X-Api-Key", "[REDACTED]")'],
  ['source.setPassword("hunter2")', 'source.setPassword("[REDACTED]")'],
  ['get(url, auth=("ana", "pw"))', 'get(url, auth=("ana", "[REDACTED]"))'],
  ['getConnection(url, "ana", "pw")', 'getConnection(url, "ana", "[REDACTED]")'],
  ['Open("mysql", "ana:pw@tcp(host)/db")', 'Open("mysql", "ana:[REDACTED]@tcp(host)/db")'],
  ["jdbc:oracle:thin:ana/pw@host", "jdbc:oracle:thin:ana/[REDACTED]@host"],
  ["define('AUTH_KEY', 'q;8 V|w+T#e.R%}0Tz&5h>K-yGn^ 12')", "define('AUTH_KEY', '[REDACTED]')"],
  ["CREATE USER ana IDENTIFIED BY 'pw'", "CREATE USER ana IDENTIFIED BY '[REDACTED]'"],
  ["- **Password:** hunter2.", "- **Password:** [REDACTED]."],
  ["`db_password`: `hunter2`", "`db_password`: `[REDACTED]`"],
  // Keys without a name
  [`key ${ANTHROPIC}, done`, "key [REDACTED anthropic_api_key], done"],
  [`${OPENAI} AKIA${"A1".repeat(8)}`, "[REDACTED openai_api_key] [REDACTED aws_access_key]"],
  [`auth-${JWT}!`, "auth-[REDACTED bearer_jwt]!"],
  [`npm_${"a1B2".repeat(9)}`, "[REDACTED npm_token]"],
  [`pypi-${"a1B2".repeat(9)}`, "[REDACTED pypi_token]"],
  [`hf_${"a1B2".repeat(9)}`, "[REDACTED hugging_face_token]"],
  [`{"text":"The key:\\n${ANTHROPIC}"}`, '{"text":"The key:\\n[REDACTED anthropic_api_key]"}'],
  [`SG.${"a1B2".repeat(5)}.${"a1B2".repeat(9)}`, "[REDACTED sendgrid_api_key]"],
  [`gsk_${"a1B2".repeat(9)} xapp-1-${"A1b2".repeat(9)}`, "[REDACTED] [REDACTED]"],
  [`hvs.${"a1B2".repeat(9)}`, "[REDACTED vault_token]"],
  [`whsec_${"a1B2".repeat(8)}`, "[REDACTED stripe_webhook_secret]"],
  [`GOCSPX-${"a1B2".repeat(7)}`, "[REDACTED google_client_secret]"],
  [
    `https://x/bot123456789:AA${"a1B2".repeat(8)}_/send`,
    "https://x/bot[REDACTED telegram_bot_token]/send",
  ],
  [`ATATT3xFfGF0${"a1B2".repeat(9)}=A1B2C3D4`, "[REDACTED atlassian_token]"],
  [`dapi${"a1b2".repeat(8)}-2`, "[REDACTED databricks_token]"],
  [`glsa_${"a1B2".repeat(8)}_a1b2c3d4`, "[REDACTED grafana_token]"],
  [`ntn_${"a1B2".repeat(11)}`, "[REDACTED notion_token]"],
  [`figd_${"a1-B2_".repeat(7)}`, "[REDACTED figma_token]"],
  [`pat${"a1B2c3D".repeat(2)}.${"a1b2".repeat(16)}`, "[REDACTED airtable_token]"],
  [`PMAK-${"a1b2".repeat(6)}-${"a1".repeat(17)}`, "[REDACTED postman_api_key]"],
  [
    `dp.pt.${"a1B2".repeat(10)} dp.st.dev.${"a1B2".repeat(10)}`,
    "[REDACTED doppler_token] [REDACTED doppler_token]",
  ],
  [`tskey-auth-k${"a1B2".repeat(3)}CNTRL-${"a1B2".repeat(8)}`, "[REDACTED tailscale_key]"],
  [`sb_secret_${"a1B2".repeat(5)}_a1B2c3D4`, "[REDACTED supabase_key]"],
  [`sntrys_eyJ${"a1B2".repeat(9)}=_${"a1B2".repeat(10)}`, "[REDACTED sentry_token]"],
  [`NRAK-${"A1B".repeat(9)}`, "[REDACTED new_relic_key]"],
  [`pscale_tkn_${"a1B2".repeat(8)}`, "[REDACTED planetscale_token]"],
  [`r8_${"a1B2".repeat(9)}c`, "[REDACTED replicate_token]"],
  [
    `FLY_API_TOKEN="FlyV1 fm2_${"a1B/".repeat(12)}==,fm2_${"a1B+".repeat(12)}"`,
    'FLY_API_TOKEN="FlyV1 [REDACTED fly_token],[REDACTED fly_token]"',
  ],
  [`to ${SLACK}`, "to https://[REDACTED slack_webhook]"],
  [`to ${DISCORD}`, "to https://[REDACTED discord_webhook]"],
  [`a\n${PEM("BEGIN")}\n${KEY_LINE}\nab1=\n${PEM("END")}\nb`, "a\n[REDACTED private_key]\nb"],
  [`a ${PEM("BEGIN")}\\n${KEY_LINE}\\nab1=\\n${PEM("END")}\\nb`, "a [REDACTED private_key]\\nb"],
  [`a\n${KEY_LINE}\n${KEY_LINE}\nab1=\n${PEM("END")}\nb`, "a\n[REDACTED private_key]\nb"],
  [
    `+${PEM("BEGIN")}\n+${KEY_LINE}\n+${KEY_LINE}\n+I moved it.`,
    "+[REDACTED private_key]\n+I moved it.",
  ],
])("%j becomes %j", (text, redacted) => {
  const count = redacted.split("[REDACTED").length - 1;
  expect(redactSecrets(text)).toEqual({ text: redacted, count });
  expect(redactSecrets(redacted)).toEqual({ text: redacted, count: 0 });
});

test.each([
  "session_token_expiry=30minutes",
  "max_tokens: 100000000",
  "Password: required",
  "PASSWORD_MIN_LENGTH=12",
  "primary_key: customer_id",
  "design-tokens: src/theme/tokens.css",
  "token: CancellationToken",
  "token: process.env.TOKEN",
  "const api_key = readKey(file);",
  "const tokens = parseTokens(sample?.tail ?? none);",
  // biome-ignore-start lint/suspicious/noTemplateCurlyInString: code that reads a credential
  "API_KEY=${SHOP_KEY}",
  "Authorization: `Bearer ${await readKey()}`",
  // biome-ignore-end lint/suspicious/noTemplateCurlyInString: as above
  "sk-learn-pipeline-with-tests",
  'STORAGE_KEY = "shop.checkOutputs"',
  "I replaced token authentication with sessions.",
  "the password is long",
  'token: "I moved the shop to Postgres."',
  "docker run -u 1000:1000 shop",
  "All tests pass: 12, fail: 0",
  "PASS=12 FAIL=0",
  "http://localhost:5173/@vite/client and file://C:/Users/a@b",
  "PASS: shop2.test.ts",
  "run it with --max-token 4096 --token-file key1.txt --password $PW1",
  'fields("password", "username2")',
  "password: string | undefined = readLine()",
  "<token>$(shop.token2)</token>",
  "- **Password:** at least 12 letters",
  "git@host:shop/app.git and ssh://git@host/app",
  'errors.password || "Enter one of 8 letters"',
  "PASSWORD_FILE=/run/db2 PASSWORD_HASHER=argon2id TOKEN_TTL=30min",
  "ssh -p 2222 host && mkdir -p a1/b2 && mysql -u root -p shop2",
  "docker run --name mysql -p3306:3306 mysql:8",
  "docker login -u ana -p $TOKEN1 && docker login --password-stdin host1",
  "password:\n  type: string2\ntoken:\n  - required2",
  'const WRONG_PASSWORD =\n  "This-is-wrong.";',
  "login({ name, tokens: readonly string[], secrets: readonly (string | null)[] })",
  "2001:4860:db8a:abcd:0:0:0:8888 src/a.ts:1234:5: error: x2",
  "vault login -method=github2 and -Password $PW1",
  'apiKey: "ANTHROPIC_API_KEY", isSecret: looksRandom, TOKEN_RE = /^[a-z]{0,39}$/;',
  '"pbkdf2-password": "1.2.1"',
  "password = random_password.db.result",
  'text.replace(pattern, "$1$2$3$4$5$6$7$8$9$1$2")',
  '<Trans i18nKey="checkout.step2.title" /> <li data-key="row-17-of-20">',
  'storageKey: "cart-items-v2b", eventKey: "orderCreatedV2ForCustomers"',
  'const STORAGE_KEY = "cart-items-v2b";',
  "translationKey='pages.step1.address2.line1.error4' queryKey='orders-2024-12-24'",
  "['2001:4860:4860:0000:0000:0000:0000:8888', \"2001:4860:4860:0:0:0:0:8844/64\"]",
  'cacheKey = "orders2024"; publicKey: "a8f7e6d5c4b3"',
])("%j holds no credential", (text) => {
  expect(redactSecrets(text)).toEqual({ text, count: 0 });
});

test("markers of a key hide no words", () => {
  const words = "line from the docs. I moved the shop to Postgres.";
  const lone = `Removed the sample ${PEM("BEGIN")} ${words}`;
  expect(withoutSecrets(lone)).toBe(`Removed the sample [REDACTED private_key] ${words}`);
  expect(withoutSecrets(`${lone} ${PEM("END")}`)).toContain(words);
  expect(withoutSecrets(`${PEM("BEGIN")}\nNote: ${words}\n\n${KEY_LINE}\n${PEM("END")}`)).toBe(
    `[REDACTED private_key]\nNote: ${words}\n\n[REDACTED private_key]`,
  );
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

test("the name of a member counts as it does in a text", () => {
  const harmless = {
    tokens: ["identifier", "whitespace"],
    max_tokens: 100_000_000,
    primary_key: "customer_id",
    secrets: 12,
    token_type: "Bearer",
    notes: "I replaced the password with a token.",
  };
  const secrets = { password: "x", pwd: 123456, DB_PASSWORD: "correct horse", apiKey: "a8f7e6d5" };
  const headers = { authorization: "Basic YW5hOnB3", cookie: "sid=ab12" };
  expect(withoutSecrets({ ...harmless, findings: [{ ...secrets, headers }] })).toEqual({
    ...harmless,
    findings: [
      {
        password: "[REDACTED]",
        pwd: "[REDACTED]",
        DB_PASSWORD: "[REDACTED]",
        apiKey: "[REDACTED]",
        headers: { authorization: "Basic [REDACTED]", cookie: "[REDACTED]" },
      },
    ],
  });
});

test("a long hostile text takes time in proportion to its length", () => {
  const parts = [
    ..."password= token=a. token=( token=${ _key= a=b& ://a: cookie:a=b; sk- ://a:b@ --password env.token <token &sig= `password`: authorization:a1".split(
      " ",
    ),
    "--token ENV token ",
    "authorization: a ",
    "eyJ-",
    PEM("END"),
    `${KEY_LINE}\n`,
    `${KEY_LINE}\n${PEM("END")}`,
    "password=\" token=' ",
    "password:\n  ",
    "password_a",
    "mysql -p' ",
    "docker login ",
    "echo a|",
    "machine a login ",
    "*:*:",
    "a:1234:a:b:",
    "vault login ",
    "-Password",
    "name:PASSWORD,",
    "token:readonly ",
    "name: token\n",
    'variable "token" { default ',
    "getConnection(a,",
    ".password(",
    "token=/(",
    "$1$",
    ...["+", "a1"].map((part) => PEM("BEGIN") + part.repeat(999)),
  ];
  const timeOf = (length: number, part: string) => {
    const text = part.repeat(length / part.length);
    const spent = measureProcessorTime();
    redactSecrets(text);
    return spent();
  };
  // With quadratic time, 8 times the length would take 64 times as long.
  const isLinear = (part: string) => timeOf(2 ** 18, part) < 32 * timeOf(2 ** 15, part) + 200;
  for (const part of parts) {
    timeOf(2 ** 14, part);
    expect(isLinear(part), part.slice(0, 50)).toBe(true);
  }
});
