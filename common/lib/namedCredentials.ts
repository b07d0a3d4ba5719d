/** Finds credentials by the name before them, as in `DB_PASSWORD=…` and `"api-key": "…"`. */

/**
 * A copy of the text in which `replacement` stands for each credential. Its name, its quotation
 * marks and the punctuation after it stay.
 */
export function redactNamedCredentials(text: string, replacement: () => string): string {
  let redacted = "";
  let end = 0;
  for (const { 0: beginning, 1: name = "", index } of text.matchAll(NAME_RE)) {
    const signEnd = index + beginning.length;
    const named = namedBy(name);
    if (signEnd < end || !named) continue;
    const start = startBelow(text, index, beginning) ?? signEnd;
    const isSpaced = /\s$/.test(beginning) || start > signEnd;
    const { quote, value } = valueAt(text, start);
    if (!isCredential({ ...named, isSpaced, quote, value })) continue;
    const valueStart = start + quote.length;
    redacted += text.slice(end, valueStart) + replacement();
    const whole = quote ? value : wordAt(text, start).replace(CLOSING_RE, "");
    end = valueStart + whole.length;
  }
  return redacted + text.slice(end);
}

/** Whether the member of an object holds a credential, as if both stood in a text. */
export function isNamedCredential(name: string, value: string | number): boolean {
  const named = namedBy(name);
  if (named === undefined) return false;
  const quote = typeof value === "string" ? '"' : "";
  return isCredential({ ...named, isSpaced: false, quote, value: String(value) });
}

// Names

/** The sign between a name and its value. Inside JSON text, a backslash precedes each quote. */
export const SIGN = /\\?["']?\]?[ \t]*(?::=|=>|={1,3}|:(?!:))[ \t]*/.source;
/** In code before the value, as in `password: str = "…"` and `password: String::from("…")`. */
const TYPE =
  /(?:(?:&(?:'static )?str|[Ss]tr(?:ing)?|bytes|Final|Optional\[str\])(?:[ \t]*\|[ \t]*(?:None|null|undefined))?[ \t]*=[ \t]*|[A-Z]\w{0,32}::(?:from|make|new)\((?=["']))/
    .source;
/** In code, a type follows. Alone, it could be a password. */
const READONLY = /[ \t]*readonly[ \t]+[\w(]/.source;
/** A line break that is written as `\n` isn't part of the name after it. */
const NAME_RE = new RegExp(
  `(?<![\\w-]|\\$\\{)(?:(?<=\\\\)[nrt](?=[A-Z]))?([\\w-]+)${SIGN}(?!${READONLY})(?:${TYPE})?`,
  "g",
);

/** What tells several of a kind apart, as in `API_KEY_2`, `TOKEN_PROD` and `tokenA`. */
const WHICH_RE =
  /(?:[_-]?(?:v?\d+|base|value|hash|salt|live|test|prod(?:uction)?|staging|dev|old|new|confirm(?:ation)?)|[_-][a-z])+$/i;
const WHICH_LETTER_RE = /(?<=[a-z])[A-Z]$/;

/** Whether there is a credential, and keys that only tell entries apart. */
const HARMLESS = [
  /^(?:is|has)[A-Z]/,
  /(?:cache|foreign|idempotency|partition|public|sort)[_-]?key$/i,
];

/** What is known about a credential, as in `PASSWORD_FILE`. */
const FACTS = (
  "algorithm audience bucket column cookie count dir encryption endpoint expiry field file " +
  "format hasher header host id issuer label length limit manager max method min mode name " +
  "path pattern placeholder policy prefix provider re regex reset scope store symbol table " +
  "ttl type uri url version"
).replaceAll(" ", "|");

/** What a key opens or signs, as in `accountKey`. */
const LOCKS = (
  "account activation admin auth cipher consumer cookie decryption deploy encryption hmac jwt " +
  "license master recovery registration server service shared signing ssh stripe webhook wifi"
).replaceAll(" ", "|");

/** The credential's word ends the name: `TOKEN_TTL` is none. The first kind that fits counts. */
const KINDS = {
  password: /(?:passw(?:or)?d|passphrase|pwd|secret(?:[_-]?key)?|[_-]pass)s?$/i,
  token: /(?:token|(?:api|access|private)[_-]?key|_credential|^_auth)s?$/i,
  /** The name says what the key is for. */
  key: new RegExp(`(?:${LOCKS})[_-]?key$`, "i"),
  pass: /(?:[a-z\d]Pass|^pass)$/,
  /** Also the key of a list, a translation or a stored value. */
  anyKey: /(?:[_-]key|[_-]KEY|[a-z\d]Key)$/,
  /** One of several, as in `PASSWORD_SHOP`. */
  oneOf: new RegExp(`(?:passw(?:or)?d|pwd|secret|token|api_key)_(?!(?:${FACTS})s?$)[a-z]+$`, "i"),
  /** Anything about a credential, such as `secret_id`, and `auth` in the settings of Docker. */
  other: /secret|token|passw(?:or)?d|(?:api|access|private)[_-]?key|^auth$/i,
};
type Kind = keyof typeof KINDS;

interface Named {
  kind: Kind;
  /** The name is written in capitals, as in the settings of a program. */
  isVariable: boolean;
  /** It could be the name of a package. */
  isPackage: boolean;
}

function namedBy(name: string): Named | undefined {
  const kind = kindOf(name);
  if (!kind) return undefined;
  const isPackage = kind !== "password" || /^[a-z\d]+(?:-[a-z\d]+)+$/.test(name);
  return { kind, isVariable: /^[A-Z\d_]+$/.test(name), isPackage };
}

const LONGEST_NAME = 128;

function kindOf(name: string): Kind | undefined {
  const word = name.slice(-LONGEST_NAME).replace(WHICH_RE, "").replace(WHICH_LETTER_RE, "");
  if (HARMLESS.some((pattern) => pattern.test(word))) return undefined;
  return (Object.keys(KINDS) as Kind[]).find((kind) => KINDS[kind].test(word));
}

// Values

const QUOTED_RE =
  /(\\["'])((?:(?!\1)[^\r\n])+)\1|"((?:[^"\\\r\n]|\\.)+)"|'((?:[^'\\\r\n]|\\.)+)'|`([^`\r\n]+)`/y;
/** A long word can hold thousands of names, so only the beginning of a value is judged. */
const JUDGED_LENGTH = 256;
/** Ends before the next name, as in `AccountKey=…;EndpointSuffix=…`. */
const BARE_RE = /(?:[^\s"'`,;&]|[,;&](?![\w-]*["']?[:=]))+/y;
const CLOSING_RE = /[.,;:!?()[\]{}>\\]+$/;

interface Value {
  /** Empty if the value isn't quoted. */
  quote: string;
  value: string;
}

function valueAt(text: string, start: number): Value {
  QUOTED_RE.lastIndex = start;
  const [whole = "", escapedQuote, ...values] = QUOTED_RE.exec(text) ?? [];
  const quoted = values.find((value) => value !== undefined);
  if (quoted !== undefined) return { quote: escapedQuote ?? whole.charAt(0), value: quoted };
  return { quote: "", value: wordAt(text.slice(start, start + JUDGED_LENGTH), 0) };
}

/**
 * In YAML, and in code that is broken for its width, the value can stand alone on the next line.
 * Undefined if it doesn't.
 */
function startBelow(text: string, nameStart: number, beginning: string): number | undefined {
  const signEnd = nameStart + beginning.length;
  BELOW_RE.lastIndex = signEnd;
  const [found, gap = "", indentation = "", line = ""] = BELOW_RE.exec(text) ?? [];
  if (found === undefined) return undefined;
  const before = text.slice(text.lastIndexOf("\n", nameStart) + 1, nameStart);
  const [own = ""] = INDENTATION_RE.exec(before) ?? [];
  const isValue = /:\s*$/.test(beginning) ? YAML_VALUE_RE : CODE_VALUE_RE;
  return indentation.length > own.length && isValue.test(line) ? signEnd + gap.length : undefined;
}

/** The gap, which ends with the indentation, and the rest of the line. */
const BELOW_RE = /((?:[|>][+-]?)?[ \t]*\r?\n([-+]?[ \t]+))(\S[^\r\n]*)/y;
/** The mark of a diff counts too. */
const INDENTATION_RE = /^[-+]?[ \t]*/;
const YAML_VALUE_RE = /^(?:(["'])[^\s"']+\1,?|[^\s"'`]*[^\s"'`,;:.(){}[\]|&?])[ \t]*$/;
/** Only what has digits like a key is certainly no message. */
const CODE_VALUE_RE = /^(["'])(?=\D*\d\D*\d)[^\s"']+\1[,;]?$/;

function wordAt(text: string, start: number): string {
  BARE_RE.lastIndex = start;
  return BARE_RE.exec(text)?.[0] ?? "";
}

interface Assignment extends Value, Named {
  /** A blank precedes the value, as in code and sentences. */
  isSpaced: boolean;
}

function isCredential(assignment: Assignment): boolean {
  const { kind, isVariable, isPackage, isSpaced, quote } = assignment;
  const value = quote ? assignment.value : assignment.value.replace(CLOSING_RE, "");
  if (value === "" || value.startsWith("[REDACTED") || WORDS_RE.test(value)) return false;
  if (isCode(assignment, value) || isPath(value)) return false;
  if (isPackage && quote && VERSION_RE.test(value)) return false;
  const isNumber = /^[\d._]+$/.test(value);
  if (kind === "password") {
    if (quote || (isVariable && !(isSpaced && isNumber))) return true;
    return value.length >= (/^[A-Za-z]+$/.test(value) ? 8 : 4);
  }
  // Only passwords can be numbers, or have blanks. The name of its kind can precede a token.
  if (isNumber || /\s/.test(value)) return looksRandom(/^[\w-]+ (\S+)$/.exec(value)?.[1] ?? "");
  if (kind === "other") return looksRandom(value);
  if (kind === "oneOf") return /^(?=.*[a-z])(?=.*\d)[^()[\]]{6,}$/i.test(value);
  // `shop.orders.v2` is a name.
  if (kind !== "token" && !/\d/.test(value.replace(/[.:_-]v\d+$/, ""))) return false;
  // `SHOP_KEY=…` is a setting, but `const STORAGE_KEY = "…"` is code.
  const isSetting = isVariable && !(isSpaced && quote);
  if (kind === "anyKey" && !isSetting && isReadable(value)) return false;
  return isVariable || value.length >= 8;
}

/** In a list of packages, where `pbkdf2-password` is one. A date could be a password. */
const VERSION_RE = /^[~^=]*\d{1,3}\.\d{1,3}\.\d{1,3}(?:-[a-z]+(?:\.\d+)?)?$/;
const WORDS_RE =
  /^(?:required|optional|none|null|nil|undefined|true|false|string|str|bytes|boolean|await|new|\*+)(?:[)\]}>|,;].*)?$/i;

/** A reference to a value, or a type, instead of the value itself. */
function isCode({ kind, isVariable, isSpaced, quote, value }: Assignment, word: string): boolean {
  if (/^(?:\$\{[^}:]*\}+|\$[A-Z_][A-Z\d_]*)+$|^\$\{.*\[REDACTED/.test(value)) return true;
  // The name of a variable, such as `ANTHROPIC_API_KEY`. A password could read like one.
  if (kind !== "password" && /^[A-Z]+(?:_[A-Z]+)+$/.test(word) && kindOf(word)) return true;
  if (quote) return quote === "`" && value.includes("${");
  if (CODE_BEGINNINGS.some((beginning) => beginning.test(value))) return true;
  // A call or an index. At a blank or a quotation mark, the value ends within it.
  const call = isSpaced && !isVariable ? /^[\w$.?!#:]+[([]/ : /^[\w$.?!#:]+[([](?:.*[([\]{}),;])?$/;
  if (call.test(value)) return true;
  // `session.token`, and `random_password.db.result` in Terraform
  const isMember = /^[\w$]+(?:[?!]?\.#?[A-Za-z_$]+)+$/.test(word);
  if (isMember && kindOf(isSpaced ? word : word.slice(word.lastIndexOf(".") + 1))) return true;
  if (isVariable) return false;
  if (kind === "password") return false;
  return (isMember && !/\d/.test(word)) || /^(?:[A-Z][a-z]{2,}){2,}$/.test(word);
}

const CODE_BEGINNINGS = [
  // Of a variable, a list, a choice or an element
  /^(?:\$\{[^}]*$|\$?\(|[{[(|]|<\/)/,
  // Of a search pattern
  /^\/.*[()[\]\\^]/,
  // Of a type, as in `Map<string, string>`
  /^(?:[A-Z][a-z]+)+<[A-Za-z.]+,?$/,
  // Of a tag in YAML
  /^!(?:vault|Ref|Sub|GetAtt)$/,
];

/** Keys can have slashes too, but not only readable names between them. */
function isPath(value: string): boolean {
  if (!/^(?:~|\.{0,2})\/|^[\w.-]+\/.*\.\w{1,5}$|^[A-Z]:\\|^\.[a-z.]+$/.test(value)) return false;
  return value
    .split(/[\\/]/)
    .every((name) => /^[\w.~: -]*$/.test(name) && !(/\d/.test(name) && /[A-Z]/.test(name)));
}

/** Whether a word was made by a machine: letters and digits change more often than in a name. */
export function looksRandom(word: string): boolean {
  if (word.length < 12 || /\s|:\/\//.test(word)) return false;
  if (/^[\w+=-]{20,}$/.test(word) && [/\d/, /[a-z]/, /[A-Z]/].every((sort) => sort.test(word))) {
    return true;
  }
  const changes = word.match(/[A-Za-z](?=\d)|\d(?=[A-Za-z])/g) ?? [];
  return changes.length >= 4;
}

/** `step2`, `V2b`, or between two signs also a number, `TASK` and `v2` */
const NAME_PART_RE =
  /[A-Z]?[a-z]{2,32}(?:\d{1,4}[a-z]?)?(?![a-z\d])|(?<![A-Za-z\d])(?:\d+|[A-Z]{1,32}\d{0,4}|[A-Za-z\d]{1,3})(?![A-Za-z\d])/g;

/** Whether a word with digits reads like a name, as `checkout.step2.title` and `row-17-of-20` do. */
function isReadable(word: string): boolean {
  const rest = word.replace(NAME_PART_RE, "").replace(/[^A-Za-z\d]/g, "");
  return rest.length < word.length / 4;
}
