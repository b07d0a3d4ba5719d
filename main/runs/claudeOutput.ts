import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  membersOf,
  objectsIn,
  parseJson,
  textsIn,
} from "../../common/lib/json.js";
import { NOTHING, type OutputReader, type Printed } from "./agentOutput.js";
import { usageReport } from "./reportedUsage.js";

/** With these arguments, Claude Code prints what it does as it happens, one JSON object a line. */
export const CLAUDE_EVENTS = ["--output-format", "stream-json", "--verbose"];

/** How the lines begin that name a call, and one that Claude Code wasn't allowed to make. */
export const CALL = "> ";
export const REFUSED = "Refused: ";

/** Shows the messages of Claude Code, its calls, and which of them were refused. */
export class ClaudeOutput implements OutputReader {
  /** The parts of an incomplete event. */
  #event: string[] = [];
  #midLine = false;
  #folder = "";
  /** The calls that have no result yet, by their id. */
  readonly #calls = new Map<string, string>();
  #lastMessage = "";

  push(piece: string): Printed {
    return joined((piece.match(/[^\n]*\n|[^\n]+/g) ?? []).map((part) => this.#take(part)));
  }

  end(): Printed {
    const line = this.#event.join("");
    this.#event = [];
    return line === "" ? NOTHING : this.#read(line);
  }

  /** Takes a line or a part of one. Only what may be an event has to wait for the line's end. */
  #take(part: string): Printed {
    const isWhole = part.endsWith("\n");
    if (this.#event.length === 0 && (this.#midLine || !part.startsWith("{"))) {
      this.#midLine = !isWhole;
      return said(part);
    }
    this.#event.push(part);
    return isWhole ? this.end() : NOTHING;
  }

  #read(line: string): Printed {
    const event = parseJson(line);
    if (!isJsonObject(event) || typeof event.type !== "string") return said(line);
    const contents = objectsIn(membersOf(event.message).content);
    switch (event.type) {
      case "assistant":
        // A helper of the agent reports to the agent, not to the operator.
        return joined(
          contents.map((content) => this.#readContent(content, !event.parent_tool_use_id)),
        );
      case "user":
        for (const { tool_use_id } of contents) this.#calls.delete(textOf(tool_use_id));
        return NOTHING;
      case "system":
        return this.#readNotice(event);
      case "result":
        return this.#readResult(event);
      default:
        return NOTHING;
    }
  }

  #readContent({ type, text, id, name, input }: JsonObject, isOwn: boolean): Printed {
    if (type === "tool_use") {
      const call = callText(textOf(name), membersOf(input)).replaceAll(this.#folder, "");
      this.#calls.set(textOf(id), call);
      return shown(CALL + call);
    }
    if (type !== "text" || !isOwn || textOf(text) === "") return NOTHING;
    this.#lastMessage = textOf(text);
    return said(`${textOf(text)}\n`);
  }

  #readNotice(event: JsonObject): Printed {
    if (event.subtype === "init") this.#folder = `${textOf(event.cwd)}/`;
    if (event.subtype === "permission_denied") {
      const call = this.#calls.get(textOf(event.tool_use_id)) ?? textOf(event.tool_name);
      return shown(`${REFUSED}${call}\n  ${onOneLine(textOf(event.message))}`);
    }
    if (event.subtype === "api_retry") {
      const { error, error_status: status, attempt, max_retries: most } = event;
      const reason = [textOf(error).replaceAll("_", " "), status].filter(Boolean).join(" ");
      return shown(`The model gave no answer: ${reason}. Try ${attempt} of ${most} follows.`);
    }
    return NOTHING;
  }

  #readResult({ result, errors, usage }: JsonObject): Printed {
    // It repeats the last message, unless something went wrong.
    const more = [textOf(result), ...textsIn(errors)].filter(
      (text) => text !== "" && text.trim() !== this.#lastMessage.trim(),
    );
    const report = isJsonObject(usage) ? [shown(usageReport(tokensIn(usage)))] : [];
    return joined([...more.map((text) => said(`${text}\n`)), ...report]);
  }
}

/** What was read from the cache costs next to nothing, but is most of what a model reads. */
function tokensIn(usage: JsonObject): number {
  const counted = [usage.input_tokens, usage.cache_creation_input_tokens, usage.output_tokens];
  return counted.reduce<number>((sum, tokens) => sum + (Number(tokens) || 0), 0);
}

const SUBJECTS = ["command", "file_path", "path", "pattern", "url", "query", "description"];

/** A command as it is, or the name of a tool with what it is used on. */
function callText(tool: string, input: JsonObject): string {
  const subject = SUBJECTS.map((name) => textOf(input[name])).find((text) => text !== "") ?? "";
  return onOneLine(tool === "Bash" ? subject : `${tool} ${subject}`);
}

const LINE_MAX = 300;

function onOneLine(text: string): string {
  const line = text.replace(/\s+/g, " ").trim();
  return line.length > LINE_MAX ? `${line.slice(0, LINE_MAX)}…` : line;
}

function textOf(value: JsonValue | undefined): string {
  return typeof value === "string" ? value : "";
}

function said(text: string): Printed {
  return { text, words: text };
}

function shown(line: string): Printed {
  return { text: `${line}\n`, words: "" };
}

function joined(parts: readonly Printed[]): Printed {
  const all = (member: keyof Printed) => parts.map((part) => part[member]).join("");
  return { text: all("text"), words: all("words") };
}
