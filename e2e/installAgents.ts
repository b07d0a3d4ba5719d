import { execFile } from "node:child_process";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { promisify } from "node:util";
import type { TestProject } from "vitest/node";
import { type ManagedRunAgent, managedRunAgents } from "../common/agents/agentPrograms.js";
import { errorMessageOf } from "../common/lib/errorMessage.js";

declare module "vitest" {
  interface ProvidedContext {
    /** The search path on which the agent programs are found. */
    agentPath: string;
    /** For each program its version, or why it can't be had. */
    agentVersions: Record<string, { version: string } | { problem: string }>;
  }
}

const PACKAGES: Record<ManagedRunAgent, string> = {
  claude: "@anthropic-ai/claude-code",
  codex: "@openai/codex",
  kimi: "@moonshot-ai/kimi-code",
};

/**
 * Installs the newest agent programs. Their licences don't allow them in the repository, and Codex
 * neither accepts a home folder below the temporary one nor protects files there. So the programs
 * and the machines lie in a folder of their own.
 */
export default async function installAgents(project: TestProject): Promise<void> {
  const folder = join(process.env.XDG_CACHE_HOME || join(homedir(), ".cache"), "ostrand-agents");
  const programs = managedRunAgents.map(async (agent) => {
    const name = PACKAGES[agent];
    // Kimi needs a newer Node.js than the console.
    const packages = [`${name}@latest`, ...(agent === "kimi" ? ["node@22"] : [])];
    const prefix = join(folder, agent);
    await mkdir(prefix, { recursive: true });
    // Npm 12 runs no other install scripts, and without its own, Claude Code is incomplete.
    const allowScripts = { [name]: true, node: true };
    await writeFile(join(prefix, "package.json"), JSON.stringify({ allowScripts }));
    try {
      await promisify(execFile)("npm", ["install", "--prefix", prefix, ...packages]);
      const about = await readFile(join(prefix, "node_modules", name, "package.json"), "utf8");
      return [agent, { version: JSON.parse(about).version }];
    } catch (error) {
      return [agent, { problem: errorMessageOf(error) }];
    }
  });
  project.provide("agentVersions", Object.fromEntries(await Promise.all(programs)));
  const bins = managedRunAgents.map((agent) => join(folder, agent, "node_modules", ".bin"));
  project.provide("agentPath", bins.join(delimiter));
  process.env.TMPDIR = folder;
}
