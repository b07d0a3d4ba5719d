/**
 * Places where a credential of any form stands: addresses, requests, commands, code and documents.
 * Each pattern has two groups, what precedes the credential and the credential. It begins with a
 * fixed text and looks only a limited way ahead for the next one, so that it takes linear time.
 */
import { looksRandom, SIGN } from "./namedCredentials.js";

interface CredentialPlace {
  pattern: RegExp;
  /** By default, whatever stands there is secret. */
  isSecret?(found: string): boolean;
}

/** Never several words, or an agent could hide what it says from its reviewers. */
const VALUE = "([^\\s\"'`]+)";
const WORD =
  "(?:passw(?:or)?d|passphrase|[_-]pass|secret|token|(?:api|access|secret|auth)[_-]?key)";
/** Ends with the credential's word. */
const NAME = `[\\w.-]*${WORD}`;

const IN_ADDRESSES: readonly CredentialPlace[] = [
  // `https://user:password@host`, where the password can hold another `@`
  { pattern: /(:\/\/[^\s:/@]*:)([^\s/@]+(?:@[^\s/@"'`,;<>()]+(?=@))*)(?=@)/g },
  // The same with a slash in it, but not a port and a path
  { pattern: /(:\/\/[^\s:/@]*:(?!\d{1,5}\/|\/))([^\s@"'`<>]{1,128})(?=@)/g },
  // `https://key@host`
  { pattern: /(:\/\/)([^\s:/@]+)(?=@)/g, isSecret: looksRandom },
  // `user:password@tcp(host)` in Go, and `thin:user/password@host` in Java
  { pattern: /((?<![\w.-])[\w.-]{1,64}:)([^\s:@"']{1,128})(?=@(?:tcp|unix)\()/g },
  { pattern: /(\bthin:[^\s/@]{1,64}\/)([^\s/@]{1,128})(?=@)/g },
  // Whoever knows a signed address can use it.
  { pattern: /([?&](?:sig|[\w-]*signature)=)([\w%.~+/=-]{16,})/gi },
];

const IN_REQUESTS: readonly CredentialPlace[] = [
  // `Cookie: session=…; theme=…`, but not `Path=/` and what else a server says about a cookie
  {
    pattern:
      /(\bcookie["']?:[ \t]*["']?)([\w.-]+=[^\s;"']+(?:;[ \t]*(?!(?:path|domain|expires|max-age|samesite)=)[\w.-]+=[^\s;"']+)*)/gi,
  },
  {
    pattern: new RegExp(
      `(\\bauthorization${SIGN}\\\\?["']?(?:bearer|basic|token)[ \\t]+)([\\w.~+/=-]{8,})`,
      "gi",
    ),
  },
  {
    pattern: new RegExp(
      `(\\bauthorization${SIGN}\\\\?["']?(?:[\\w-]+[ \\t]+)?)([\\w.~+/=-]{12,})`,
      "gi",
    ),
    isSecret: looksRandom,
  },
  // Without the header's name, such words also occur in sentences.
  { pattern: /(\b(?:bearer|basic|token)[ \t]+)([\w.~+/=-]{8,})/gi, isSecret: looksRandom },
];

/** The flag that takes a password, by program. Elsewhere, `-p` is a port or a path. */
const PASSWORD_FLAGS: Readonly<Record<string, string>> = {
  "(?:docker|podman|nerdctl|helm registry|oc|az) login": "-p[ \\t]+",
  // With a blank after it, `-p` asks for the password, and the name of a database follows.
  "(?:mysql|mariadb)[\\w-]*": "-p",
  sshpass: "-p[ \\t]*",
  "(?:mongosh|mongo(?:dump|restore|export|import)|twine upload)": "-p[ \\t]+",
  "(?:redis|valkey)-cli": "-a[ \\t]+",
  "(?:(?:un)?zip|sqlcmd|mosquitto_\\w+)": "-P[ \\t]+",
  "7z\\w*": "-p",
  "ldap(?:add|delete|modify|search|whoami)": "-w[ \\t]+",
  openssl: "-k[ \\t]+",
};

const COMMANDS = Object.entries(PASSWORD_FLAGS)
  .map(
    ([program, flag]) =>
      `${program}(?=[ \\t"'])[^\\r\\n|;&]{0,200}?[ \\t"',](?:${flag}|--password[ \\t=]+)`,
  )
  .join("|");

const IN_COMMANDS: readonly CredentialPlace[] = [
  // `docker login -u user -p …`
  {
    pattern: new RegExp(`((?<![\\w-])(?:${COMMANDS})["']?)${VALUE}`, "g"),
    isSecret: isWritten,
  },
  // `-storepass …`, and `requirepass …` in `redis.conf`
  {
    pattern: new RegExp(
      `((?:^[-+# \\t]{0,9}|--)(?:requirepass|masterauth)[ \\t]+["']?|-(?:store|key)pass[ \\t]+["']?|-pass(?:in|out)?[ \\t]+["']?pass:)${VALUE}`,
      "gm",
    ),
    isSecret: isWritten,
  },
  // `echo … | docker login --password-stdin`
  {
    pattern:
      /(\becho[ \t]+["']?)([^\s"'|]{4,})(?=["']?[ \t]*\|[^\r\n|]{1,200}?(?:--password-stdin|sudo -S))/g,
    isSecret: isWritten,
  },
  // `vault login …`, and `-Password …` in PowerShell
  {
    pattern: /((?:\bvault login|(?<!\S)-\w{0,64}Password)[ \t]+["']?)([^\s"'`=]+)(?![=\w])/g,
    isSecret: (value) => isMixed(value) && isWritten(value),
  },
  // `curl -u user:password`, but not the numbers in `docker run -u 1000:1000`
  {
    pattern: /((?<!\S)(?:-u|--user)[ \t=]*["']?[^\s:"']+:)([^\s"']+)/g,
    isSecret: (password) => !/^\d+$/.test(password),
  },
  // `--db-password …`, `config set api_key …`, and `ENV DB_PASSWORD …` in the recipe of a container
  {
    pattern: new RegExp(
      `((?<!\\S)(?:--|ENV[ \\t]+|(?:config|configure) set[ \\t]+(?:\\S{1,99}:)?)${NAME}[ \\t]+["']?)([^\\s"']{4,})`,
      "gi",
    ),
    isSecret: (value) => isMixed(value) && isWritten(value) && !/^(?:[/.~]|\w+=\S)/.test(value),
  },
  // As a whole name, this is also what a test does.
  { pattern: /((?<![\w-])(?:PASS|PW)=["']?)([^\s"']{4,})/g, isSecret: isMixed },
];

const IN_CODE: readonly CredentialPlace[] = [
  // `env.DB_PASSWORD || "…"`
  {
    pattern: new RegExp(
      `(\\benv(?:\\.|\\[["'])${NAME}["']?\\]?[ \\t]*(?:\\|\\||\\?\\?)[ \\t]*["'\`])([^\\s"'\`]+)`,
      "gi",
    ),
  },
  // `getenv("DB_PASSWORD", "…")`, `define( 'DB_PASSWORD', '…' )`, `headers.set("X-Api-Key", "…")`
  {
    pattern: new RegExp(
      `((?:env|environ\\.(?:get|setdefault)|headers?(?:\\.(?:set|add|append))?|define)\\([ \\t]*["']${NAME}["'],[ \\t]*["'])([^\\s"']{4,})`,
      "gi",
    ),
  },
  // `define('AUTH_KEY', '…')` in WordPress, where the key can hold blanks, but isn't a sentence
  {
    pattern: /(\bdefine\([ \t]*'\w{1,64}_(?:KEY|SALT)',[ \t]*')([^'\r\n]{24,128})(?=')/g,
    isSecret: (value) => value.replace(/[\w\s.,:;!?"()-]/g, "").length > 5,
  },
  // `${DB_PASSWORD:-…}`, and `${db.password:…}` in Spring
  { pattern: new RegExp(`(\\$\\{${NAME}:-?)([^\\s"'{}?$-][^\\s"'{}]*)(?=\\})`, "gi") },
  // `dataSource.setPassword("…")`
  {
    pattern: new RegExp(
      `(\\.(?:(?:set|with)\\w*${WORD}|password)\\(["'])([^\\s"']{4,})(?=["']\\))`,
      "gi",
    ),
    isSecret: isMixed,
  },
  // `HTTPBasicAuth("user", "…")` and `auth=("user", "…")`
  {
    pattern:
      /((?:BasicAuth|auth=|NetworkCredential|UsernamePasswordCredentials)\(["'][^\s"']{1,64}["'],[ \t]*["'])([^\s"']+)/g,
  },
  // `getConnection(address, "user", "…")`
  {
    pattern:
      /((?:getConnection|new PDO|mysqli(?:_connect)?)\([^\r\n()]{1,200}?,[ \t]*["'][^\s"',]{1,64}["'],[ \t]*["'])([^\s"']+)/g,
  },
  // `IDENTIFIED BY '…'` in SQL, `storePassword "…"` in Gradle, and a function of PowerShell
  {
    pattern:
      /(\b(?:PASSWORD|IDENTIFIED BY|identified by|(?:store|key)Password|ConvertTo-SecureString)[ \t]+["'])([^\s"']+)/g,
  },
];

/** Between two members of an object */
const NEXT = "(?:,\\s{0,99}|\\s{1,99})";

const IN_DOCUMENTS: readonly CredentialPlace[] = [
  // `host:5432:database:user:password` in `.pgpass`, but not an address of IPv6
  {
    pattern:
      /((?<![^\s"'+])(?!(?:[\da-fA-F]{0,4}:){4,8}[\da-fA-F]{0,4}(?:$|[\s"'`,;.)\]}%/\\<]))[\w.*-]{1,253}:(?:\d{4,5}|\*):[\w*-]{1,64}:[\w.*-]{1,64}:)([^\s"']+)/g,
  },
  // `machine host login user password …` in `.netrc`
  {
    pattern:
      /((?<!\S)(?:machine[ \t]+\S+|default)(?:\s+(?:login|account)\s+\S+){1,2}\s+password[ \t]+)(\S+)/g,
  },
  // `"name": "DB_PASSWORD", "value": "…"`, also as attributes and in YAML
  {
    pattern: new RegExp(
      `(\\b(?:name|key)${SIGN}["']?${NAME}["']?${NEXT}["']?value${SIGN}["']?)${VALUE}`,
      "gi",
    ),
    isSecret: (value) => isMixed(value) && isWritten(value),
  },
  // A text in quotes for the variable of a program, also without digits
  {
    pattern: new RegExp(
      `(\\b[Nn]ame${SIGN}["']?[A-Z\\d_]*(?:PASS(?:WORD|WD)?|PWD|SECRET|TOKEN)["']?${NEXT}["']?[Vv]alue${SIGN}["'])${VALUE}(?=["'])`,
      "g",
    ),
    isSecret: isWritten,
  },
  // `variable "db_password" { default = "…" }` in Terraform
  {
    pattern: new RegExp(
      `(\\bvariable[ \\t]+"${NAME}"[ \\t]*\\{[^}]{0,400}?\\bdefault[ \\t]*=[ \\t]*")([^"\\s]+)`,
      "g",
    ),
  },
  // `<password>…</password>`, and `<property name="password">…</property>`
  {
    pattern: new RegExp(`(<(?:property name=["'])?${NAME}["']?>)([^\\s<]{4,})(?=</)`, "gi"),
    isSecret: (value) => isMixed(value) && isWritten(value),
  },
  // "**Password:** …" and "`password`: `…`"
  {
    pattern: /((?:\*\*|`)[\w-]*passw(?:or)?d(?::\*\*|(?:\*\*|`):)[ \t]+`?)([^\s`]*[^\s`.,;:!?)])/gi,
    isSecret: isMixed,
  },
];

export const CREDENTIAL_PLACES: readonly CredentialPlace[] = [
  ...IN_ADDRESSES,
  ...IN_REQUESTS,
  ...IN_COMMANDS,
  ...IN_CODE,
  ...IN_DOCUMENTS,
];

function isMixed(value: string): boolean {
  return /\d/.test(value) && /[a-z]/i.test(value);
}

/** Not a variable, a placeholder, another flag or two ports. */
function isWritten(value: string): boolean {
  return !/^(?:[-$<{[(|]|\*+$|\d+:\d+$)/.test(value);
}
