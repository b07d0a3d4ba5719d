const MAX_DEPTH = 500;

/** The number of the line in which a text that isn't valid JSON goes wrong. */
export function brokenJsonLine(text: string): number {
  let at = 0;
  const passes = (token: RegExp): boolean => {
    token.lastIndex = at;
    const found = token.exec(text);
    at += found?.[0].length ?? 0;
    return found !== null;
  };
  const passesValue = (depth = 0): boolean => {
    const passesMember = () => passes(STRING) && passes(COLON) && passesValue(depth + 1);
    if (depth > MAX_DEPTH) return false;
    if (passes(OBJECT)) return passes(OBJECT_END) || passesItems(passesMember, OBJECT_END);
    if (passes(LIST))
      return passes(LIST_END) || passesItems(() => passesValue(depth + 1), LIST_END);
    return passes(STRING) || passes(LITERAL);
  };
  const passesItems = (passesItem: () => boolean, end: RegExp): boolean => {
    do if (!passesItem()) return false;
    while (passes(COMMA));
    return passes(end);
  };
  passes(tokenOf(""));
  passesValue();
  return text.slice(0, at).split("\n").length;
}

/** Matches a part of the text together with the blanks behind it. */
function tokenOf(source: string): RegExp {
  return new RegExp(`(?:${source})[ \\t\\r\\n]*`, "y");
}

const OBJECT = tokenOf("\\{");
const OBJECT_END = tokenOf("\\}");
const LIST = tokenOf("\\[");
const LIST_END = tokenOf("\\]");
const COLON = tokenOf(":");
const COMMA = tokenOf(",");
const STRING = tokenOf('"(?:[^"\\\\\\0-\\x1f]|\\\\.)*"');
const LITERAL = tokenOf("-?\\d[\\d.eE+-]*|true|false|null");
