/*
 * Runs as a command-line program with two paths: connecting the named tools, or, after the words
 * `hook install`, replacing only Claude Code's guard. Both check the board first, then write
 * settings, and append an event to the board's record only for what was written. When connecting,
 * a tool whose settings can't be changed gets a status text of its own, so the others still go
 * ahead. Errors that reach the top level go to standard error and set the exit code to 1.
 */
import { randomBytes } from "node:crypto";
import { dirname, isAbsolute, join } from "node:path";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";
import { KNOWN_AGENTS, type KnownAgent } from "../../common/agents/agentPrograms.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { detectInstalledAgents } from "../../main/agents/agentDetect.js";
import { settingsFolderOf } from "../../main/agents/settingsFolders.js";
import { claudeSettingsPath } from "../../main/guard/guardSetup.js";
import { compactTimestamp } from "../../main/platform/times.js";
import { appendBoardEventLine, requireVerifiableRecord } from "../../main/record/appendEvent.js";
import { withEventLogLock } from "../../main/record/appendLock.js";
import { assertBoardPathSafe, requireStartedBoard } from "../../main/record/boardPathSafety.js";
import { eventPathOf } from "../../main/record/headRecords.js";
import { endAfterWriting } from "../endAfterWriting.js";
import { type ClaudeConnection, connectClaude } from "./claude.js";
import { REPLACE_ALL, writeGuard } from "./claudeGuard.js";
import { connectCodex } from "./codex.js";
import { UnusableSettingsError } from "./settingsFile.js";
import { CONNECTED, connectInJson, type ToolServer } from "./toolServer.js";

/**
 * The connection helper. It adds a board's tool server and guard to the settings of the coding
 * tools on this machine, and prints the result for each.
 */

endAfterWriting();

const HERE = dirname(fileURLToPath(import.meta.url));
const HOOK = join(HERE, "corvane-hook");

try {
  // The first two entries of `argv` are Node and the script. The words `hook install` are cut off
  // as well, because `parseArgs` rejects positional arguments by default.
  const isGuardAlone = process.argv[2] === "hook" && process.argv[3] === "install";
  console.log(
    await (isGuardAlone ? replaceGuard(process.argv.slice(4)) : connect(process.argv.slice(2))),
  );
} catch (error) {
  console.error(errorMessageOf(error));
  // Setting the code instead of calling `process.exit` lets output that is still pending be
  // written.
  process.exitCode = 1;
}

async function connect(args: string[]): Promise<string> {
  const { values } = parseArgs({
    args,
    options: {
      board: { type: "string" },
      "server-command": { type: "string" },
      targets: { type: "string" },
      force: { type: "boolean" },
      // Accepted but not needed, because entries for the user apply to every project.
      repo: { type: "string" },
      profile: { type: "string" },
    },
  });
  const board = await boardOf(values.board);
  const command = values["server-command"] ?? join(HERE, "tavrin-mcp");
  const { targets, force = false } = values;
  // Names are split at commas without trimming: `claude,codex` gives two names.
  const named = targets?.split(",") ?? KNOWN_AGENTS;
  const installed = detectInstalledAgents();
  const connections = await Promise.all(
    named.map(async (name): Promise<[string, ClaudeConnection]> => {
      // A misspelt name and a known tool that isn't installed both end as `not-detected`.
      const tool = installed.find((found) => found === name);
      if (!tool) return [name, { status: "not-detected" }];
      // `connectInJson` compares these arguments with the existing entry, so an entry for another
      // board counts as different and is replaced only with `force`.
      const server = { command, args: ["--board", board, "--agent", tool] };
      return [tool, await connectTool(tool, { server, board, force })];
    }),
  );

  // Tools that were already connected, differ or failed are left out, so repeating a successful
  // run records no second event.
  const written = connections.filter(([, { status }]) => status === CONNECTED);
  const position =
    written.length > 0 &&
    (await record(
      board,
      written.map(([tool]) => tool),
    ));
  // Position 12 gives `record #12`. Without a written tool `position` is false, and after a failed
  // append undefined; both spread to nothing. `JSON.stringify` also drops an undefined
  // `guard_did_not_start`.
  return JSON.stringify({
    results: Object.fromEntries(connections.map(([tool, { status }]) => [tool, status])),
    ...(position && { chain_recorded: `record #${position}` }),
    guard_did_not_start: connections.find(([, { guardDidNotStart }]) => guardDidNotStart)?.[1]
      .guardDidNotStart,
  });
}

interface Job {
  server: ToolServer;
  board: string;
  force: boolean;
}

async function connectTool(tool: KnownAgent, job: Job): Promise<ClaudeConnection> {
  const { server, force } = job;
  const folder = settingsFolderOf(tool);
  // A relative folder would be resolved against the working directory, so the entry would depend
  // on where the helper was started.
  if (!isAbsolute(folder)) {
    return { status: `failed (it has other settings in each project: ${folder} is no full path)` };
  }
  try {
    switch (tool) {
      case "claude":
        // The `await` matters: without it, a rejection would bypass the `catch` below and fail the
        // whole run.
        return await connectClaude({ ...job, hook: HOOK });
      case "codex":
        return { status: await connectCodex(folder, server, force) };
      case "cursor":
      case "kimi":
        return { status: await connectInJson(join(folder, "mcp.json"), server, { force }) };
    }
  } catch (error) {
    const message = errorMessageOf(error);
    // An `UnusableSettingsError` is already worded as a status, such as `unreadable config (...)`,
    // while other messages still need the `failed (...)` around them.
    return { status: error instanceof UnusableSettingsError ? message : `failed (${message})` };
  }
}

/** Replaces the guard of another copy, which Connect itself leaves in place. */
async function replaceGuard(args: string[]): Promise<string> {
  const { values } = parseArgs({
    args,
    options: { board: { type: "string" }, "replace-other-copies": { type: "boolean" } },
  });
  if (!values["replace-other-copies"]) {
    throw new Error("Say --replace-other-copies to put this guard in place of every other one.");
  }
  const board = await boardOf(values.board);
  // Unlike in `connectTool`, an error here isn't turned into a status but ends the run with exit
  // code 1.
  if (await writeGuard(claudeSettingsPath(), REPLACE_ALL, { hook: HOOK, board })) {
    await record(board, ["claude"]);
  }
  return `Claude Code's guard now runs from ${HOOK} and records to ${board}.`;
}

/**
 * Refuses a board whose record can't take a new entry, before anything is changed. The path isn't
 * resolved, because the record identifies returns by the path at which they were read.
 */
async function boardOf(board: string | undefined): Promise<string> {
  // The path ends up in the tools' settings, where a relative one would depend on the folder in
  // which each tool starts the server.
  if (!board || !isAbsolute(board)) {
    throw new Error("Name the board's folder by its full path: --board <folder>");
  }
  assertBoardPathSafe(board);
  await requireStartedBoard(board);
  const eventPath = eventPathOf(board);
  // The lock isn't kept, because writing the settings can take seconds and others need it.
  await withEventLogLock(eventPath, () => requireVerifiableRecord(eventPath), {
    wrote: () => false,
  });
  // Others can append between this check and `record`, so the later append can still fail.
  return board;
}

/** If recording fails, the settings stay as written, and there is no position to report. */
async function record(board: string, tools: string[]): Promise<number | undefined> {
  // The id and `at` share one time so that they agree; the random six hex digits keep ids with the
  // same stamp apart.
  const now = new Date();
  const stamp = compactTimestamp(now, { utc: true });
  const event = {
    id: `tools-connected-${stamp}-${randomBytes(3).toString("hex")}`,
    type: "tools_connected",
    tools,
    at: now.toISOString(),
  } as const;
  try {
    return (await appendBoardEventLine(board, event)).chainPosition;
  } catch (error) {
    // Standard error keeps this message out of the JSON result on standard output.
    console.error(errorMessageOf(error));
    return undefined;
  }
}
