import { parseJson } from "../../common/lib/json.js";

/**
 * JSON whose objects keep their members in the file's order, also members named `10` or
 * `__proto__`, which a plain object would move or lose. A file that somebody else wrote comes back
 * as it was, except for what was changed in it.
 */
export type OrderedJson = null | boolean | number | string | OrderedJson[] | OrderedObject;
export type OrderedObject = Map<string, OrderedJson>;

interface ReadDocument {
  value: OrderedJson;
  /** Every number is written as it would be written back. */
  exact: boolean;
}

/** Deeper files can't be read: every reader has some such limit. */
const MAX_DEPTH = 500;

/** Undefined when the text isn't strict JSON. A member named twice counts with its last value. */
export function readOrderedJson(text: string): ReadDocument | undefined {
  // The syntax is checked here, so that the walk below can trust it.
  if (parseJson(text) === undefined) return undefined;
  let at = 0;
  let exact = true;

  const next = (): string => {
    while (/\s/.test(text.charAt(at))) at++;
    return text.charAt(at);
  };
  const take = (end: number): string => {
    const token = text.slice(at, end);
    at = end;
    return token;
  };
  const readString = (): string => {
    next();
    let end = at + 1;
    while (text[end] !== '"') end += text[end] === "\\" ? 2 : 1;
    return JSON.parse(take(end + 1));
  };
  /** Reads the items up to the closing bracket. */
  const readItems = (close: string, readItem: () => void) => {
    at++;
    while (next() !== close) {
      if (text[at] === ",") at++;
      readItem();
    }
    at++;
  };

  const readValue = (depth: number): OrderedJson => {
    if (depth > MAX_DEPTH) throw new RangeError("nested too deeply");
    const first = next();
    if (first === '"') return readString();
    if (first === "[") {
      const list: OrderedJson[] = [];
      readItems("]", () => list.push(readValue(depth + 1)));
      return list;
    }
    if (first === "{") {
      const object: OrderedObject = new Map();
      readItems("}", () => {
        const name = readString();
        next();
        at++;
        object.set(name, readValue(depth + 1));
      });
      return object;
    }
    let end = at;
    while (/[\w.+-]/.test(text.charAt(end))) end++;
    const token = take(end);
    const value = JSON.parse(token);
    if (typeof value === "number" && String(value) !== token) exact = false;
    return value;
  };

  try {
    const value = readValue(0);
    return { value, exact };
  } catch {
    return undefined;
  }
}

/** Two blanks for each level, one line for each member and item, and a last line feed. */
export function writeOrderedJson(value: OrderedJson): string {
  return `${written(value, "")}\n`;
}

function written(value: OrderedJson, indent: string): string {
  const inner = `${indent}  `;
  const block = (open: string, items: string[], close: string) =>
    items.length === 0
      ? open + close
      : `${open}\n${items.map((item) => inner + item).join(",\n")}\n${indent}${close}`;
  if (Array.isArray(value)) {
    return block(
      "[",
      value.map((item) => written(item, inner)),
      "]",
    );
  }
  if (value instanceof Map) {
    const members = [...value].map(
      ([name, member]) => `${JSON.stringify(name)}: ${written(member, inner)}`,
    );
    return block("{", members, "}");
  }
  return JSON.stringify(value);
}
