import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { type JsonObject, membersOf, objectsIn, parseJson } from "../../../common/lib/json.js";
import { serveLocally } from "../../platform/testing/localServer.js";

/** One answer of the model: what it says, and at most one tool that it uses after it. */
export interface Move {
  say?: string;
  /** A shell command. */
  run?: string;
  /** The whole path of a file. Claude Code writes no existing file that wasn't read before. */
  read?: string;
  write?: { file: string; text: string };
  /** One of the tools that Ostrand gives to agents. */
  use?: { tool: string; input: JsonObject };
}

export interface PlayedModel {
  origin: string;
  /** The text of each request, oldest first: what the program told the model. */
  requests: string[];
  close(): void;
}

/** What the programs need in their `config.toml`, to get to the played model. */
export const modelSettings = {
  codex: (origin: string) => `openai_base_url = "${origin}/v1"`,
  kimi: (origin: string) => `default_model = "played"
[providers.played]
type = "openai_responses"
base_url = "${origin}/v1"
api_key = "none"
[models.played]
provider = "played"
model = "played"
max_context_size = 100000
capabilities = ["tool_use"]`,
};

const LAST_WORDS: Move = { say: "That is all." };
const USAGE = { input_tokens: 1000, output_tokens: 50 };

/**
 * Plays the model behind Claude Code, Codex and Kimi. Each conversation gets the moves in their
 * order. The run ends with the first move that uses no tool, at the latest after all of them.
 * `moves` is called for each answer, with what the program told the model.
 */
export async function playModel(
  moves: (told: string) => readonly Move[],
  port = 0,
): Promise<PlayedModel> {
  const requests: string[] = [];
  const { origin, close } = await serveLocally((request, response) => {
    void answer(request, response);
  }, port);
  return { origin, requests, close };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname } = new URL(request.url ?? "", origin);
    const speak = SPEECHES[pathname];
    if (request.method !== "POST" || !speak) {
      // Codex first asks for a WebSocket, and with this status goes on without one.
      response.writeHead(pathname === "/v1/responses" ? 426 : 404).end();
      return;
    }
    const told = await text(request);
    requests.push(told);
    response.writeHead(200, { "Content-Type": "text/event-stream" });
    for (const event of speak(membersOf(parseJson(told)), moves(told))) {
      response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
    }
    response.end();
  }
}

type Speech = (request: JsonObject, moves: readonly Move[]) => JsonObject[];

const SPEECHES: Record<string, Speech> = {
  "/v1/messages": speakToClaude,
  "/v1/responses": speakToOthers,
};

function speakToClaude({ messages, tools }: JsonObject, moves: readonly Move[]): JsonObject[] {
  const results = objectsIn(messages)
    .flatMap(({ content }) => objectsIn(content))
    .filter(({ type }) => type === "tool_result");
  // Requests without tools ask for something beside the task, such as a title.
  const move = (objectsIn(tools).length > 0 && moves[results.length]) || LAST_WORDS;
  const tool = toolOf(move, "file_path");
  const content: JsonObject[] = [];
  if (move.say) content.push({ type: "text", text: move.say });
  if (tool) content.push({ type: "tool_use", id: `toolu_${results.length}`, ...tool });

  const message = { id: "msg_1", type: "message", role: "assistant", model: "played", content: [] };
  const blocks = content.flatMap((block, index) => {
    const isText = block.type === "text";
    const start = isText ? { ...block, text: "" } : { ...block, input: {} };
    const delta = isText
      ? { type: "text_delta", text: block.text }
      : { type: "input_json_delta", partial_json: JSON.stringify(block.input) };
    return [
      { type: "content_block_start", index, content_block: start },
      { type: "content_block_delta", index, delta },
      { type: "content_block_stop", index },
    ];
  });
  const delta = { stop_reason: tool ? "tool_use" : "end_turn", stop_sequence: null };
  return [
    { type: "message_start", message: { ...message, usage: USAGE } },
    ...blocks,
    { type: "message_delta", delta, usage: USAGE },
    { type: "message_stop" },
  ];
}

/** Speaks to Codex and Kimi. */
function speakToOthers({ input }: JsonObject, moves: readonly Move[]): JsonObject[] {
  const items = objectsIn(input);
  const played = items.filter(({ type }) => `${type}`.endsWith("_call_output")).length;
  const move = moves[played] ?? LAST_WORDS;
  const call = { id: `call_${played}`, call_id: `call_${played}`, status: "completed" };
  const output: JsonObject[] = [];
  if (move.say) {
    const content = [{ type: "output_text", text: move.say, annotations: [] }];
    output.push({ type: "message", id: `msg_${played}`, role: "assistant", content });
  }
  // Codex describes its tools in the conversation, and takes a script that calls them.
  const script = items.some(({ type }) => type === "additional_tools") && scriptOf(move);
  const tool = toolOf(move, "path");
  if (script) {
    output.push({ type: "custom_tool_call", ...call, name: "exec", input: script });
  } else if (tool) {
    const { name, input: given } = tool;
    output.push({ type: "function_call", ...call, name, arguments: JSON.stringify(given) });
  }

  const response = { id: `resp_${played}`, object: "response", model: "played" };
  const usage = { ...USAGE, total_tokens: USAGE.input_tokens + USAGE.output_tokens };
  return [
    { type: "response.created", response: { ...response, status: "in_progress", output: [] } },
    ...output.flatMap((item, output_index) => [
      { type: "response.output_item.added", output_index, item },
      // Kimi prints only what arrives in such pieces.
      ...objectsIn(item.content).map(({ text: delta }, content_index) => ({
        type: "response.output_text.delta",
        item_id: item.id,
        output_index,
        content_index,
        delta,
      })),
      { type: "response.output_item.done", output_index, item },
    ]),
    { type: "response.completed", response: { ...response, status: "completed", output, usage } },
  ];
}

/** Claude Code and Kimi name their tools alike, but not the argument with the file. */
function toolOf(
  { run, read, write, use }: Move,
  file: string,
): { name: string; input: JsonObject } | null {
  if (run) return { name: "Bash", input: { command: run } };
  if (read) return { name: "Read", input: { [file]: read } };
  if (write) return { name: "Write", input: { [file]: write.file, content: write.text } };
  if (use) return { name: `mcp__corvane__${use.tool}`, input: use.input };
  return null;
}

function scriptOf({ run, read, write, use }: Move): string | undefined {
  const call = (tool: string, input: JsonObject) =>
    `text(await tools.${tool}(${JSON.stringify(input)}))`;
  if (use) return call(`mcp__corvane__${use.tool}`, use.input);
  const command = read
    ? `cat '${read}'`
    : write
      ? `cat > '${write.file}' <<'END'\n${write.text.replace(/\n$/, "")}\nEND`
      : run;
  return command && call("exec_command", { cmd: command });
}
