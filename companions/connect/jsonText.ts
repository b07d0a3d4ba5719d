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
 * Changes one place of a JSON text and leaves everything else as it is written: comments, order,
 * indentation and numbers.
 */

/** Names of members and numbers of items, from the outside in. */
export type Place = readonly (string | number)[];

/** What stands at a place; undefined where nothing does. */
export function valueAt(text: string, place: Place): unknown {
  const node = nodeAt(text, place);
  return node && getNodeValue(node);
}

/** Sets a member. Objects on the way to it are made, but never in place of something else. */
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

/** Appends an item to a list, which is made when it is missing. */
export function withItem(text: string, place: Place, value: JsonValue): string {
  const list = nodeAt(text, place);
  if (!list) return withMember(text, place, [value]);
  requireType(list, "array", place);
  return withLast(text, list, (indent) => writtenLike(text, value, indent));
}

/** Takes a member or an item out. */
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

/** Of members with one name the last one counts, as for the programs that read the file. */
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

/** Writes a last entry into an object or a list, in the way in which the others are written. */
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
  // A comment may hold a comma too.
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

/** Of one level. */
function indentationOf(text: string): string {
  return /^[ \t]+(?=\S)/m.exec(text)?.[0] ?? "  ";
}

function indentationAt(text: string, offset: number): string {
  return /^[ \t]*/.exec(text.slice(text.lastIndexOf("\n", offset - 1) + 1))?.[0] ?? "";
}
