import {
  isJsonObject,
  type JsonObject,
  membersOf,
  objectsIn,
  parseJson,
  textOrEmpty,
  textsIn,
} from "../../common/lib/json.js";
import { GAVE_UP, NOTHING, type OutputReader, type Printed } from "./agentOutput.js";
import { usageReport } from "./budget/reportedUsage.js";
import { ClaudeUsage } from "./claudeUsage.js";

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
  readonly #usage = new ClaudeUsage();
  #hasSpoken = false;

  push(piece: string): Printed {
    return joined((piece.match(/[^\n]*\n|[^\n]+/g) ?? []).map((part) => this.#take(part)));
  }

  end(): Printed {
    const rest = this.#endLine();
    return this.#usage.isOpen ? joined([rest, shown(usageReport(this.#usage.tokens))]) : rest;
  }

  /** Takes a line or a part of one. Only what may be an event has to wait for the line's end. */
  #take(part: string): Printed {
    const isWhole = part.endsWith("\n");
    if (this.#event.length === 0 && (this.#midLine || !part.startsWith("{"))) {
      this.#midLine = !isWhole;
      return said(part);
    }
    this.#event.push(part);
    return isWhole ? this.#endLine() : NOTHING;
  }

  #endLine(): Printed {
    const line = this.#event.join("");
    this.#event = [];
    return line === "" ? NOTHING : this.#read(line);
  }

  #read(line: string): Printed {
    const event = parseJson(line);
    if (!isJsonObject(event) || typeof event.type !== "string") return said(line);
    const contents = objectsIn(membersOf(event.message).content);
    switch (event.type) {
      case "assistant":
        this.#usage.addMessage(membersOf(event.message));
        // A helper of the agent reports to the agent, not to the operator.
        return joined(
          contents.map((content) => this.#readContent(content, !event.parent_tool_use_id)),
        );
      case "user":
        return joined(contents.map((content) => this.#readAnswer(content)));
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
      const call = callText(textOrEmpty(name), membersOf(input)).replaceAll(this.#folder, "");
      this.#calls.set(textOrEmpty(id), call);
      return shown(CALL + call);
    }
    if (type !== "text" || !isOwn || textOrEmpty(text) === "") return NOTHING;
    this.#hasSpoken = true;
    return said(`${textOrEmpty(text)}\n`);
  }

  /** Of what a call printed, only the reason is shown why git gave up or a hook refused a commit. */
  #readAnswer({ tool_use_id, content, is_error: isFailed }: JsonObject): Printed {
    const id = textOrEmpty(tool_use_id);
    const call = this.#calls.get(id) ?? "";
    this.#calls.delete(id);
    const parts = [
      textOrEmpty(content),
      ...objectsIn(content).map(({ text }) => textOrEmpty(text)),
    ];
    const answer = parts.join("\n").trim();
    // No notice tells of a call that a hook refused, such as the command guard.
    if (HOOK_REFUSAL.test(answer)) return refusal(call, answer.replace(HOOK_REFUSAL, ""));
    const reasons = (/\bgit\b/.test(call) && answer.match(/^fatal: .*/gm)) || [];
    if (isFailed && reasons.length === 0 && COMMIT.test(call) && !HAS_ENDED.test(answer)) {
      return refusal(call, answer.replace(/^Exit code \d+\n/, ""));
    }
    return joined(reasons.map((reason) => shown(onOneLine(reason))));
  }

  #readNotice(event: JsonObject): Printed {
    if (event.subtype === "init") this.#folder = `${textOrEmpty(event.cwd)}/`;
    if (event.subtype === "permission_denied") {
      const id = textOrEmpty(event.tool_use_id);
      const call = this.#calls.get(id) ?? textOrEmpty(event.tool_name);
      // Its result repeats the refusal.
      this.#calls.delete(id);
      return refusal(call, textOrEmpty(event.message));
    }
    if (event.subtype === "api_retry") {
      const { error, error_status: status, attempt, max_retries: most } = event;
      const name = error === "unknown" ? "" : textOrEmpty(error).replaceAll("_", " ");
      const reason = [name, status].filter(Boolean).join(" ");
      const said = reason ? `: ${reason}` : "";
      return shown(`The model gave no answer${said}. Try ${attempt} of ${most} follows.`);
    }
    return NOTHING;
  }

  #readResult(event: JsonObject): Printed {
    this.#usage.addResult(event);
    const usage = shown(usageReport(this.#usage.tokens));
    const result = textOrEmpty(event.result);
    const errors = textsIn(event.errors);
    if (event.is_error) {
      const reason = onOneLine([result, ...errors].join(" "));
      return joined([reason === "" ? NOTHING : shown(GAVE_UP + reason), usage]);
    }
    // The result itself repeats a message.
    const unsaid = [this.#hasSpoken ? "" : result, ...errors].filter((text) => text !== "");
    return joined([...unsaid.map((text) => said(`${text}\n`)), usage]);
  }
}

/** A command that commits, and before that only calls git. */
const COMMIT = /^(?:(?:cd|git) [^|;&]*(?:&&|;) ?)*git(?: -\S+(?: [^-\s]\S*)?)*? commit\b/;
/** Git has committed, or there was nothing to commit. Git itself says nothing of a hook's refusal. */
const HAS_ENDED =
  /^(?:\[.+ [\da-f]{7,}\] |nothing (?:added )?to commit|no changes added to commit)/m;

const HOOK_REFUSAL = /^PreToolUse:\S+ hook error: /;

function refusal(call: string, reason: string): Printed {
  return shown(`${REFUSED}${call}\n  ${onOneLine(reason)}`);
}

const SUBJECTS = ["command", "file_path", "path", "pattern", "url", "query", "description"];

/** A command as it is, or the name of a tool with what it is used on. */
function callText(tool: string, input: JsonObject): string {
  const subject =
    SUBJECTS.map((name) => textOrEmpty(input[name])).find((text) => text !== "") ?? "";
  return onOneLine(tool === "Bash" ? subject : `${tool} ${subject}`);
}

const LINE_MAX = 300;

function onOneLine(text: string): string {
  const line = text.replace(/\s+/g, " ").trim();
  return line.length > LINE_MAX ? `${line.slice(0, LINE_MAX)}…` : line;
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
