/*
 * Turns the JSON that arrives on standard input into an operation: the input is first parsed to an
 * object, then sorted by tool name into a shell command, a search or a file access. A missing
 * command or file name throws, while undefined means only that the tool isn't a guarded one. For a
 * write, the new text is worked out only when `becomes` is called with the old one.
 */
import { homedir } from "node:os";
import { text } from "node:stream/consumers";
import { guardedFileTools, guardedSearch } from "../../common/guard/guardedTools.js";
import { isJsonObject, type JsonObject, membersOf, parseJson } from "../../common/lib/json.js";
import { pause } from "../../main/platform/heldFiles.js";
import type { Operation } from "./judge.js";

/** Reads what Claude Code passes to its hooks through standard input. */
export async function readHookInput(): Promise<JsonObject> {
  // Yields undefined, which no finished input does: empty input gives "" and goes on to the
  // parser.
  const late = pause(5000, { ref: false }).then(() => undefined);
  const written = await Promise.race([text(process.stdin), late]);
  if (written === undefined)
    throw new Error("Claude Code didn't say within 5 s what it is about to do");
  const input = parseJson(written);
  if (!isJsonObject(input)) throw new Error("what Claude Code is about to do can't be read");
  return input;
}

/** Converts a tool call to an operation. Undefined for tools to which no rule applies. */
export function operationOf({
  tool_name: tool,
  tool_input,
  cwd,
}: JsonObject): Operation | undefined {
  const folder = typeof cwd === "string" ? cwd : undefined;
  const { command, file_path, notebook_path, path, glob } = membersOf(tool_input);
  if (tool === "Bash" || tool === "PowerShell") {
    if (typeof command !== "string") throw new Error("the tool call names no command");
    const place = { home: homedir(), folder };
    return { command, dialect: tool === "Bash" ? "sh" : "powershell", place };
  }
  if (tool === guardedSearch) {
    return { searched: textOr(path, "."), glob: textOr(glob, ""), folder };
  }
  if (!guardedFileTools.some((guarded) => guarded === tool)) return undefined;
  const file = file_path ?? notebook_path;
  if (typeof file !== "string") throw new Error("the tool call names no file");
  if (tool === "Read") return { path: file, folder, how: "read" };
  return { path: file, folder, how: "write", becomes: (text) => changedBy(tool_input, text) };
}

/** The text that a file with this text gets from the tools for writing and editing. */
function changedBy(input: unknown, text: string): string {
  const { content, edits } = membersOf(input);
  if (typeof content === "string") return content;
  // Without a list of edits, the input itself is the single edit. Each edit works on the result of
  // the one before: "a b" with a→b, then b→c, becomes "b b", then "c b".
  const steps = Array.isArray(edits) ? edits : [input];
  return steps.map(membersOf).reduce((before, { old_string, new_string, replace_all }) => {
    // The replacement is a function so that `$&` or `$1` in the new text is inserted literally and
    // not read as a pattern. An empty old text matches at the start, so the new text goes in
    // front.
    const [old, replacement] = [textOr(old_string, ""), () => textOr(new_string, "")];
    return replace_all === true
      ? before.replaceAll(old, replacement)
      : before.replace(old, replacement);
  }, text);
}

/**
 * An empty string counts as missing too, so a search with the path "" gets ".".
 */
function textOr(value: unknown, otherwise: string): string {
  return typeof value === "string" && value !== "" ? value : otherwise;
}
