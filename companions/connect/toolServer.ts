import { isDeepStrictEqual } from "node:util";
import { membersOf } from "../../common/lib/json.js";
import { valueAt, withMember } from "./jsonText.js";
import { changeSettingsFile } from "./settingsFile.js";

/** How a coding tool starts the tool server for this board. */
export interface ToolServer {
  command: string;
  args: string[];
}

/** The name under which coding tools know the server. */
export const SERVER_NAME = "corvane";

// The console reads these: it offers to replace an entry that differs.
export const CONNECTED = "connected";
export const ALREADY_CONNECTED = "already-connected";
export const DIFFERS = "differs (use --force to replace)";

/** What a tool's entry for the server comes to. `CONNECTED`: it is to be written. */
export function statusOfEntry(
  entry: unknown,
  { command, args }: ToolServer,
  force: boolean,
): string {
  const found = membersOf(entry);
  if (isDeepStrictEqual([found.command, found.args], [command, args])) return ALREADY_CONNECTED;
  return entry === undefined || force ? CONNECTED : DIFFERS;
}

/** Connects a tool that lists its servers in a JSON file. */
export async function connectInJson(
  file: string,
  server: ToolServer,
  { force, onlyLook = false }: { force: boolean; onlyLook?: boolean },
): Promise<string> {
  const place = ["mcpServers", SERVER_NAME];
  let status = ALREADY_CONNECTED;
  await changeSettingsFile(file, (text = "{}\n") => {
    status = statusOfEntry(valueAt(text, place), server, force);
    if (status !== CONNECTED) return undefined;
    // A look also tells whether there is room for the entry.
    const changed = withMember(text, place, { type: "stdio", ...server });
    return onlyLook ? undefined : changed;
  });
  return status;
}
