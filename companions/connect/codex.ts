import { join } from "node:path";
import { AGENT_LINES } from "../agentLines.js";
import { changeSettingsFile } from "./settingsFile.js";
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
const BLOCK = [BLOCK_START, ...AGENT_LINES, BLOCK_END].join("\n");

/**
 * Connects Codex, which keeps its servers in a TOML file and its general instructions in a Markdown
 * file.
 */
export async function connectCodex(
  folder: string,
  server: ToolServer,
  force: boolean,
): Promise<string> {
  let status = ALREADY_CONNECTED;
  await changeSettingsFile(join(folder, "config.toml"), (text = "") => {
    status = statusOfEntry(tableIn(text, TABLE), server, force);
    // Without this setting, Codex cancels every writing call in a run that nobody watches.
    const approval = { default_tools_approval_mode: "approve" };
    return status === CONNECTED ? withTable(text, TABLE, { ...server, ...approval }) : undefined;
  });
  if (status === DIFFERS) return status;
  const isTold = await changeSettingsFile(join(folder, "AGENTS.md"), withBlock);
  return isTold ? CONNECTED : status;
}

function withBlock(text = ""): string {
  const start = text.indexOf(BLOCK_START);
  const end = text.indexOf(BLOCK_END, start);
  if (start !== -1 && end !== -1) {
    return text.slice(0, start) + BLOCK + text.slice(end + BLOCK_END.length);
  }
  const gap = text === "" ? "" : text.endsWith("\n") ? "\n" : "\n\n";
  return `${text}${gap}${BLOCK}\n`;
}
