import { join } from "node:path";
import { AGENT_LINES, TRUTH_LINE } from "../agentLines.js";
import { changeSettingsFile, tryChange } from "./settingsFile.js";
import { tableIn, withTable } from "./tomlText.js";
import {
  ALREADY_CONNECTED,
  CONNECTED,
  DIFFERS,
  SERVER_NAME,
  statusOfEntry,
  type ToolServer,
} from "./toolServer.js";

const TABLE = { group: "mcp_servers", name: SERVER_NAME };
const BLOCK_START = "<!-- Ostrand -->";
const BLOCK_END = "<!-- /Ostrand -->";
const BLOCK = [BLOCK_START, ...AGENT_LINES, TRUTH_LINE, BLOCK_END].join("\n");

/** Our block: an end mark, and the last start mark before it. The operator may have left others. */
const OUR_BLOCK = new RegExp(`${BLOCK_START}(?:(?!${BLOCK_START}).)*?${BLOCK_END}`, "s");

/**
 * Connects Codex, which keeps its servers in a TOML file and its general instructions in a Markdown
 * file. If either can't be changed, neither is.
 */
export async function connectCodex(
  folder: string,
  server: ToolServer,
  force: boolean,
): Promise<string> {
  const instructions = join(folder, "AGENTS.md");
  await tryChange(instructions, withBlock);
  let status = ALREADY_CONNECTED;
  await changeSettingsFile(join(folder, "config.toml"), (text = "") => {
    status = statusOfEntry(tableIn(text, TABLE), server, force);
    // Without this setting, Codex cancels every writing call in a run that nobody watches.
    const approval = { default_tools_approval_mode: "approve" };
    return status === CONNECTED ? withTable(text, TABLE, { ...server, ...approval }) : undefined;
  });
  if (status === DIFFERS) return status;
  return (await changeSettingsFile(instructions, withBlock)) ? CONNECTED : status;
}

function withBlock(text = ""): string {
  if (OUR_BLOCK.test(text)) return text.replace(OUR_BLOCK, () => BLOCK);
  const gap = text === "" ? "" : text.endsWith("\n") ? "\n" : "\n\n";
  return `${text}${gap}${BLOCK}\n`;
}
