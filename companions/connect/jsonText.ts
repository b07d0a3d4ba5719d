import {
  getNodeValue,
  type Node,
  type ParseError,
  parseTree,
  printParseErrorCode,
} from "jsonc-parser";
import type { JsonValue } from "../../common/lib/json.js";
import { UnusableSettingsError } from "./settingsFile.js";

/**
 * Changes one place in a JSON text and leaves the rest exactly as written, including comments,
 * order, indentation and numbers.
 */

/** The way to a value: names of members and indexes of items, from the outside in. */
export type Place = readonly (string | number)[];

/** The value at a place, or undefined. */
export function valueAt(text: string, place: Place): unknown {
  const node = nodeAt(text, place);
  return node && getNodeValue(node);
}

/** Sets a member. Missing objects on the way are created, but nothing else is replaced by one. */
export function withMember(text: string, place: Place, value: JsonValue): string {
  const existing = nodeAt(text, place);
  if (existing) {
    const { offset, length } = existing;
    const written = writtenLike(text, value, indentationAt(text, offset));
    return text.slice(0, offset) + written + text.slice(offset + length);
  }
  const around = place.slice(0, -1);
  const name = String(place.at(-1));
  const container = nodeAt(text, around);
  if (!container) return withMember(text, around, { [name]: value });
  requireType(container, "object", around);
  const write = (indent: string) => `${JSON.stringify(name)}: ${writtenLike(text, value, indent)}`;
  return withLast(text, container, write);
}

/** Appends an item to a list, which is created if necessary. */
export function withItem(text: string, place: Place, value: JsonValue): string {
  const list = nodeAt(text, place);
  if (!list) return withMember(text, place, [value]);
  requireType(list, "array", place);
  return withLast(text, list, (indent) => writtenLike(text, value, indent));
}

/** Removes a member or an item. */
export function without(text: string, place: Place): string {
  const value = nodeAt(text, place);
  const entry = value?.parent?.type === "property" ? value.parent : value;
  const container = entry?.parent;
  if (!entry || !container) return text;
  const siblings = container.children ?? [];
  const index = siblings.indexOf(entry);
  const before = siblings[index - 1];
  const after = siblings[index + 1];
  const start = before ? endOf(before) : after ? entry.offset : container.offset + 1;
  const end = before ? endOf(entry) : after ? after.offset : endOf(container) - 1;
  return text.slice(0, start) + text.slice(end);
}

function nodeAt(text: string, place: Place): Node | undefined {
  const errors: ParseError[] = [];
  const root = parseTree(text, errors, { allowTrailingComma: true });
  const [error] = errors;
  if (error || !root) {
    const line = text.slice(0, error?.offset).split("\n").length;
    const why = error ? `${printParseErrorCode(error.error)} in line ${line}` : "it is empty";
    throw new UnusableSettingsError(`unreadable config (${why})`);
  }
  requireType(root, "object", []);
  return place.reduce<Node | undefined>(childAt, root);
}

/**
 * If several members have the same name, the last one counts, as in the programs that read the
 * file.
 */
function childAt(node: Node | undefined, step: string | number): Node | undefined {
  if (typeof step === "number") return node?.type === "array" ? node.children?.[step] : undefined;
  if (node?.type !== "object") return undefined;
  return node.children?.findLast(({ children }) => children?.[0]?.value === step)?.children?.[1];
}

function requireType(node: Node, type: "object" | "array", place: Place): void {
  if (node.type === type) return;
  const what = type === "array" ? "a list" : "an object";
  throw new UnusableSettingsError(`${place.at(-1) ?? "config"} is not ${what}`);
}

/** Adds an entry at the end of an object or list, formatted like the existing ones. */
function withLast(text: string, container: Node, write: (indent: string) => string): string {
  const last = container.children?.at(-1);
  const close = endOf(container) - 1;
  const inside = text.slice(container.offset + 1, close);
  const end = close - (inside.length - inside.trimEnd().length);
  const newLine = lineEndOf(text);
  if (!last) {
    const indent = indentationAt(text, container.offset);
    const inner = indent + indentationOf(text);
    return `${text.slice(0, end)}${newLine}${inner}${write(inner)}${newLine}${indent}${text.slice(close)}`;
  }
  // Ignores commas inside comments.
  const rest = text.slice(endOf(last), close).replace(/\/\/[^\n]*|\/\*.*?\*\//gs, "");
  const comma = rest.includes(",") ? "" : ",";
  const indent = indentationAt(text, last.offset);
  const isOnOwnLine = text.slice(0, last.offset).endsWith(newLine + indent);
  const gap = isOnOwnLine ? newLine + indent : " ";
  return `${text.slice(0, endOf(last))}${comma}${text.slice(endOf(last), end)}${gap}${write(indent)}${text.slice(end)}`;
}

function endOf({ offset, length }: Node): number {
  return offset + length;
}

function writtenLike(text: string, value: JsonValue, indent: string): string {
  const written = JSON.stringify(value, null, indentationOf(text));
  return written.replaceAll("\n", lineEndOf(text) + indent);
}

function lineEndOf(text: string): string {
  return text.includes("\r\n") ? "\r\n" : "\n";
}

/** The indentation of one level. */
function indentationOf(text: string): string {
  return /^[ \t]+(?=\S)/m.exec(text)?.[0] ?? "  ";
}

function indentationAt(text: string, offset: number): string {
  return /^[ \t]*/.exec(text.slice(text.lastIndexOf("\n", offset - 1) + 1))?.[0] ?? "";
}
