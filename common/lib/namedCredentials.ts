/** Finds credentials by the name before them, as in `DB_PASSWORD=…` and `"api-key": "…"`. */

/**
 * A copy of the text in which `replacement` stands for each credential. Its name, its quotation
 * marks and the punctuation after it stay.
 */
export function redactNamedCredentials(text: string, replacement: () => string): string {
  let redacted = "";
  let end = 0;
  for (const { 0: beginning, 1: name = "", index } of text.matchAll(NAME_RE)) {
    const start = index + beginning.length;
    const kind = kindOf(name);
    if (start < end || !kind) continue;
    const { quote, value } = valueAt(text, start);
    const isVariable = /^[A-Z\d_]+$/.test(name);
    const isSpaced = /\s$/.test(beginning);
    if (!isCredential({ kind, isVariable, isSpaced, quote, value })) continue;
    const valueStart = start + quote.length;
    redacted += text.slice(end, valueStart) + replacement();
    const whole = quote ? value : wordAt(text, start).replace(CLOSING_RE, "");
    end = valueStart + whole.length;
  }
  return redacted + text.slice(end);
}

// Names

/** The sign between a name and its value. Inside JSON text, a backslash precedes each quote. */
export const SIGN = /\\?["']?\]?[ \t]*(?::=|=>|={1,3}|:(?!:))[ \t]*/.source;
/** Between the name and its value in code, as in `password: str = "…"`. */
const TYPE =
  /(?:&(?:'static )?str|[Ss]tr(?:ing)?|bytes|Optional\[str\])(?:[ \t]*\|[ \t]*(?:None|null|undefined))?[ \t]*=[ \t]*/
    .source;
const NAME_RE = new RegExp(`(?<![\\w-])([\\w-]+)${SIGN}(?:${TYPE})?`, "g");

/** What tells several of a kind apart, as in `API_KEY_2` and `TOKEN_PROD`. */
const WHICH_RE =
  /(?:[_-]?(?:v?\d+|base|value|hash|salt|live|test|prod(?:uction)?|staging|dev|old|new)|[_-][a-z])+$/i;

/** The credential's word ends the name: `TOKEN_TTL` is none. The first kind that fits counts. */
const KINDS = {
  password: /(?:passw(?:or)?d|passphrase|pwd|secret(?:[_-]?key)?|[_-]pass)s?$/i,
  token: /(?:token|(?:api|access|private)[_-]?key|_credential)s?$/i,
  /** Also the key of a table, a cache or a list. */
  key: /(?:[_-]key|[_-]KEY|[a-z\d](?:Key|Pass)|^pass)$/,
  /** Anything about a credential, such as `secret_id`. */
  other: /secret|token|passw(?:or)?d|(?:api|access|private)[_-]?key/i,
};
type Kind = keyof typeof KINDS;

function kindOf(name: string): Kind | undefined {
  const word = name.replace(WHICH_RE, "");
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

function wordAt(text: string, start: number): string {
  BARE_RE.lastIndex = start;
  return BARE_RE.exec(text)?.[0] ?? "";
}

interface Assignment extends Value {
  kind: Kind;
  /** The name is written in capitals, as in the settings of a program. */
  isVariable: boolean;
  /** A blank precedes the value, as in code and sentences. */
  isSpaced: boolean;
}

function isCredential(assignment: Assignment): boolean {
  const { kind, isVariable, isSpaced, quote } = assignment;
  const value = quote ? assignment.value : assignment.value.replace(CLOSING_RE, "");
  if (value === "" || value.startsWith("[REDACTED") || WORDS_RE.test(value)) return false;
  if (isCode(assignment, value) || isPath(value)) return false;
  const isNumber = /^[\d._]+$/.test(value);
  if (kind === "password") {
    if (quote || (isVariable && !(isSpaced && isNumber))) return true;
    return value.length >= (/^[A-Za-z]+$/.test(value) ? 8 : 4);
  }
  // Only passwords can be numbers, or have blanks.
  if (isNumber || /\s/.test(value)) return false;
  if (kind === "other") return looksRandom(value);
  // `shop.orders.v2` is a name.
  if (kind === "key" && !/\d/.test(value.replace(/[.:_-]v\d+$/, ""))) return false;
  return isVariable || value.length >= 8;
}

const WORDS_RE =
  /^(?:required|optional|none|null|nil|undefined|true|false|string|str|bytes|boolean|await|new|\*+)(?:[)\]}>|,;].*)?$/i;

/** A reference to a value, or a type, instead of the value itself. */
function isCode({ kind, isVariable, isSpaced, quote, value }: Assignment, word: string): boolean {
  if (/^(?:\$\{[^}:]*\}+|\$[A-Z_][A-Z\d_]*)+$/.test(value)) return true;
  if (quote) return quote === "`" && value.includes("${");
  if (/^(?:\$\{[^}]*$|\$?\(|[{[(|]|<\/)/.test(value)) return true;
  // A call or an index. At a blank or a quotation mark, the value ends within it.
  const call = isSpaced && !isVariable ? /^[\w$.?!#]+[([]/ : /^[\w$.?!#]+[([](?:.*[([\]{}),;])?$/;
  if (call.test(value)) return true;
  const isMember = /^[A-Za-z_$]+(?:[?!]?\.#?[A-Za-z_$]+)+$/.test(word);
  if (isMember && kindOf(word.slice(word.lastIndexOf(".") + 1))) return true;
  if (isVariable || kind === "password") return false;
  return isMember || /^(?:[A-Z][a-z]{2,}){2,}$/.test(word);
}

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
