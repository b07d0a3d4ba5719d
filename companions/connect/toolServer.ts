import { isDeepStrictEqual } from "node:util";
import { membersOf } from "../../common/lib/json.js";
import { jsonTextOf, valueAt, withMember } from "./jsonText.js";
import { changeSettingsFile } from "./settingsFile.js";

/** The command with which a coding tool starts the tool server for this board. */
export interface ToolServer {
  command: string;
  args: string[];
}

/** The server's name in the settings of the coding tools. */
export const SERVER_NAME = "corvane";

// The console recognises these texts, and offers to replace an entry that differs.
export const CONNECTED = "connected";
export const ALREADY_CONNECTED = "already-connected";
export const DIFFERS = "differs (use --force to replace)";

/** Compares a tool's existing entry. `CONNECTED` means that a new one has to be written. */
export function statusOfEntry(
  entry: unknown,
  { command, args }: ToolServer,
  force: boolean,
): string {
  const found = membersOf(entry);
  const isSame = isDeepStrictEqual([found.command, found.args], [command, args]);
  if (isSame && found.enabled !== false) return ALREADY_CONNECTED;
  return entry === undefined || force ? CONNECTED : DIFFERS;
}

/** Connects a tool that keeps its servers in a JSON file. */
export async function connectInJson(
  file: string,
  server: ToolServer,
  { force, onlyLook = false, lock }: { force: boolean; onlyLook?: boolean; lock?: string },
): Promise<string> {
  const place = ["mcpServers", SERVER_NAME];
  let status = ALREADY_CONNECTED;
  const change = (written: string | undefined, isLate: boolean) => {
    const text = jsonTextOf(written, isLate);
    status = statusOfEntry(valueAt(text, place), server, force);
    if (status !== CONNECTED) return undefined;
    // Also done when only looking, because it throws if the entry can't be added.
    const changed = withMember(text, place, { type: "stdio", ...server });
    return onlyLook ? undefined : changed;
  };
  await changeSettingsFile(file, change, onlyLook ? undefined : lock);
  return status;
}
