import { getNodeValue, type Node, type ParseError, parseTree } from "jsonc-parser";
import { type JsonValue, membersOf } from "../../common/lib/json.js";
import { UnreadableTextError, UnusableSettingsError } from "./settingsFile.js";

/**
 * Changes one place in a JSON text and leaves the rest exactly as written, including comments,
 * order, indentation and numbers. Each change is read back before it is returned.
 */

/** The way to a value: names of members and indexes of items, from the outside in. */
export type Place = readonly (string | number)[];

/**
 * The text to change: an empty file counts as a missing one. `isLate` means that nobody is still
 * writing it.
 */
export function jsonTextOf(written: string | undefined, isLate: boolean): string {
  const isMissing = written === undefined || (isLate && written.trim() === "");
  return isMissing ? `${written ?? ""}{}\n` : written;
}

/** The value at a place, or undefined. */
export function valueAt(text: string, place: Place): unknown {
  const node = nodeAt(text, place);
  return node && getNodeValue(node);
}

/** Sets a member. Missing objects on the way are created, but nothing else is replaced by one. */
export function withMember(text: string, place: Place, value: JsonValue): string {
  return readBack(text, writeMember(text, place, value), place, value);
}

/** Appends an item to a list, which is created if necessary. */
export function withItem(text: string, place: Place, value: JsonValue): string {
  const items = itemsAt(text, place);
  return readBack(text, writeItem(text, place, value), place, [...items, value]);
}

/** Removes the item at a place. */
export function withoutItem(text: string, place: Place): string {
  const [list, index] = [place.slice(0, -1), Number(place.at(-1))];
  const items = itemsAt(text, list).toSpliced(index, 1);
  return readBack(text, removeItem(text, list, index), list, items);
}

/** The changed text, if the value at this place has become the intended one and no other changed. */
function readBack(text: string, changed: string, place: Place, value: unknown): string {
  const intended = JSON.stringify(replacedIn(valueAt(text, []), place, value));
  try {
    if (JSON.stringify(valueAt(changed, [])) === intended) return changed;
  } catch {
    // The changed text can't even be parsed.
  }
  throw new UnusableSettingsError(
    `failed (${place.join(".")} can't be changed alone: change it by hand)`,
  );
}

function replacedIn(around: unknown, [step, ...rest]: Place, value: unknown): unknown {
  if (step === undefined) return value;
  if (Array.isArray(around))
    return around.with(Number(step), replacedIn(around[Number(step)], rest, value));
  const members = membersOf(around);
  return { ...members, [step]: replacedIn(members[step], rest, value) };
}

function itemsAt(text: string, place: Place): unknown[] {
  const items = valueAt(text, place);
  return Array.isArray(items) ? items : [];
}

function writeMember(text: string, place: Place, value: JsonValue): string {
  const existing = nodeAt(text, place);
  if (existing) {
    const { offset, length } = existing;
    const written = writtenLike(text, value, indentationAt(text, offset));
    return text.slice(0, offset) + written + text.slice(offset + length);
  }
  const around = place.slice(0, -1);
  const name = String(place.at(-1));
  const container = nodeAt(text, around);
  if (!container) return writeMember(text, around, { [name]: value });
  requireType(container, "object", around);
  const write = (indent: string) => `${JSON.stringify(name)}: ${writtenLike(text, value, indent)}`;
  return withLast(text, container, write);
}

function writeItem(text: string, place: Place, value: JsonValue): string {
  const list = nodeAt(text, place);
  if (!list) return writeMember(text, place, [value]);
  requireType(list, "array", place);
  return withLast(text, list, (indent) => writtenLike(text, value, indent));
}

function removeItem(text: string, place: Place, index: number): string {
  const list = nodeAt(text, place);
  const items = list?.children ?? [];
  const item = items[index];
  if (!list || !item) return text;
  const before = items[index - 1];
  const after = items[index + 1];
  const start = before ? endOf(before) : after ? item.offset : list.offset + 1;
  const end = before ? endOf(item) : after ? after.offset : endOf(list) - 1;
  return text.slice(0, start) + text.slice(end);
}

function nodeAt(text: string, place: Place): Node | undefined {
  const errors: ParseError[] = [];
  // A byte-order mark counts as a blank, so that it stays where it is.
  const root = parseTree(text.replace(/^\ufeff/, " "), errors, { allowTrailingComma: true });
  const [error] = errors;
  if (error || !root) {
    const line = text.slice(0, error?.offset).split("\n").length;
    throw new UnreadableTextError(error ? `not valid JSON in line ${line}` : "it is empty");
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
  const behind = text.slice(endOf(last), end);
  const hasComma = behind.replace(/\/\/[^\n]*|\/\*.*?\*\//gs, "").includes(",");
  const around = indentationAt(text, last.offset);
  const isOnOwnLine = text.slice(0, last.offset).endsWith(`\n${around}`);
  // What follows a line comment on its line would belong to it.
  const isBehindComment = !isOnOwnLine && behind.includes("//");
  const indent = isBehindComment ? around + indentationOf(text) : around;
  const gap = isOnOwnLine || isBehindComment ? newLine + indent : " ";
  return `${text.slice(0, endOf(last))}${hasComma ? "" : ","}${behind}${gap}${write(indent)}${text.slice(end)}`;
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
