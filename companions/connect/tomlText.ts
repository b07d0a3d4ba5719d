import { isDeepStrictEqual } from "node:util";
import { parse, stringify, TomlError, type TomlTable } from "smol-toml";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { membersOf } from "../../common/lib/json.js";
import { UnreadableTextError, UnusableSettingsError } from "./settingsFile.js";

/** The name of a table on the second level: `[group.name]`. */
interface TableName {
  group: string;
  name: string;
}

/** The content of a table, or undefined. */
export function tableIn(text: string, { group, name }: TableName): unknown {
  return membersOf(parsed(text)[group])[name];
}

/**
 * Replaces one table, or adds it at the end. Throws if that would change the meaning of anything
 * else.
 */
export function withTable(text: string, table: TableName, content: TomlTable): string {
  const others = othersIn(text, table);
  const written = `[${table.group}.${table.name}]\n${stringify(content)}`;
  const [start, end] = rangeOf(text, table);
  const before = text.slice(0, start);
  const gap = start < text.length || before === "" ? "" : before.endsWith("\n") ? "\n" : "\n\n";
  const changed = before + gap + written + text.slice(end);
  try {
    if (isDeepStrictEqual(othersIn(changed, table), others)) return changed;
  } catch {
    // The table now exists twice, because the existing one has a form that wasn't recognised.
  }
  const name = `${table.group}.${table.name}`;
  throw new UnusableSettingsError(`failed (${name} can't be changed alone: remove it by hand)`);
}

/** The position of a table, or the end of the text when it doesn't exist. */
function rangeOf(text: string, { group, name }: TableName): [start: number, end: number] {
  const header = new RegExp(
    `^[ \\t]*\\[[ \\t]*${group}[ \\t]*\\.[ \\t]*["']?${name}["']?[ \\t]*[.\\]]`,
  );
  let start: number | undefined;
  let end = text.length;
  let offset = 0;
  for (const line of text.split(/(?<=\n)/)) {
    const isOwn = header.test(line);
    if (start === undefined && isOwn) start = offset;
    else if (start !== undefined && /^[ \t]*\[/.test(line) && !isOwn) break;
    offset += line.length;
    // Comments directly before the next table belong to that table.
    if (start !== undefined && !/^\s*(?:#|$)/.test(line)) end = offset;
  }
  return [start ?? text.length, end];
}

function othersIn(text: string, { group, name }: TableName): unknown {
  const { [group]: tables, ...others } = parsed(text);
  const { [name]: _, ...more } = membersOf(tables);
  return [others, more];
}

function parsed(text: string): TomlTable {
  try {
    return parse(text, { integersAsBigInt: "asNeeded" });
  } catch (error) {
    const [why] = errorMessageOf(error).split("\n");
    const place = error instanceof TomlError ? ` in line ${error.line}` : "";
    throw new UnreadableTextError(`${why}${place}`);
  }
}
