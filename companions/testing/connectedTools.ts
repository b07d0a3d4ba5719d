/*
 * Gives tests an entry that says how to start a board's tool server, and a client for the server
 * it starts. An entry either comes out of the settings that the connecting program wrote into a
 * fresh home folder, or is put together directly. Both kinds go to callTools, which starts the
 * process and talks to it over standard input and output. That call belongs inside a running test,
 * because it registers its clean-up there.
 */
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { onTestFinished } from "vitest";
import { makeProgram } from "../../main/agents/testing/standIn.js";
import { runProgram } from "../../main/platform/processes.js";
import { makeFolder } from "../../main/platform/testing/folders.js";
import { builtProgram } from "./hookCalls.js";

/** A home folder with a coding tool that was connected to a board. */
export async function connectTool(board: string): Promise<{ home: string; server: ServerEntry }> {
  const home = await makeFolder("home-");
  await mkdir(join(home, "bin"));
  await makeProgram(join(home, "bin", "claude"), "exit 0");
  // The new folder comes first in the search path, so this claude is found before one that is
  // installed on the computer.
  const environment = { HOME: home, PATH: `${join(home, "bin")}:${process.env.PATH}` };
  await runProgram(builtProgram("corvane-connect"), ["--board", board], { environment });
  const settings = JSON.parse(await readFile(join(home, ".claude.json"), "utf8"));
  return { home, server: settings.mcpServers.corvane };
}

/** The same entry without connecting a tool, which takes seconds. */
export function serverEntry(board: string, agent = "claude"): ServerEntry {
  return { command: builtProgram("tavrin-mcp"), args: ["--board", board, "--agent", agent] };
}

interface ServerEntry {
  command: string;
  args: string[];
}

interface ToolAnswer {
  text: string;
  refused: boolean;
}

/** Starts the tool server as the settings say, and connects the protocol's own client. */
export async function callTools({ command, args }: ServerEntry, home: string) {
  const client = new Client({ name: "test", version: "1" });
  const env = {
    HOME: home,
    PATH: process.env.PATH ?? "",
    GIT_CONFIG_GLOBAL: process.env.GIT_CONFIG_GLOBAL ?? "",
  };
  await client.connect(new StdioClientTransport({ command, args, env, cwd: "/" }));
  onTestFinished(() => client.close());
  const call = async (name: string, input: Record<string, unknown> = {}): Promise<ToolAnswer> => {
    const { content, isError } = await client.callTool({ name, arguments: input });
    // Only the first part of an answer is passed on, and an answer without parts becomes an empty
    // text. A refusal arrives as a value and not as an exception.
    const [first] = Array.isArray(content) ? content : [];
    return { text: first?.text ?? "", refused: isError === true };
  };
  return { client, call };
}
