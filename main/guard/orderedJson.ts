import { parseJson } from "../../common/lib/json.js";

/**
 * JSON that keeps the order of an object's members. A plain object would move a member named `10`
 * and lose one named `__proto__`. This allows changing somebody else's file without touching the
 * rest of it.
 */
export type OrderedJson = null | boolean | number | string | OrderedJson[] | OrderedObject;
export type OrderedObject = Map<string, OrderedJson>;

interface ReadDocument {
  value: OrderedJson;
  /** Every number would be written back exactly as it was. */
  exact: boolean;
}

/** Deeper files are refused. */
const MAX_DEPTH = 500;

/** Undefined when the text isn't valid JSON. If a member occurs twice, the last value counts. */
export function readOrderedJson(text: string): ReadDocument | undefined {
  // This checks the syntax, so that the parser below can rely on it.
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
  /** Reads items until the closing bracket. */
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

/** Writes two blanks for each level, one line for each member or item, and a final line feed. */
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
