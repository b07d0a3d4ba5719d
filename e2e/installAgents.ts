import { execFile } from "node:child_process";
import { mkdir, readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { delimiter, join } from "node:path";
import { promisify } from "node:util";
import type { TestProject } from "vitest/node";
import { errorMessageOf } from "../common/lib/errorMessage.js";

declare module "vitest" {
  interface ProvidedContext {
    /** The search path on which the agent programs are found. */
    agentPath: string;
    /** For each program its version, or why it can't be had. */
    agentVersions: Record<string, { version: string } | { problem: string }>;
  }
}

const PACKAGES = {
  claude: ["@anthropic-ai/claude-code"],
  codex: ["@openai/codex"],
  // Kimi needs a newer Node.js than the console.
  kimi: ["@moonshot-ai/kimi-code", "node@22"],
};

/**
 * Installs the current agent programs. Their licences don't allow them in the repository, and Codex
 * neither accepts a home folder below the temporary one nor protects files there, so they and the
 * machines lie in a folder of their own.
 */
export default async function installAgents(project: TestProject): Promise<void> {
  const folder = join(process.env.XDG_CACHE_HOME || join(homedir(), ".cache"), "ostrand-agents");
  const programs = Object.entries(PACKAGES).map(async ([name, packages]) => {
    const prefix = join(folder, name);
    const [main = ""] = packages;
    await mkdir(prefix, { recursive: true });
    try {
      await promisify(execFile)("npm", ["install", "--prefix", prefix, ...packages]);
      const about = join(prefix, "node_modules", main, "package.json");
      const { version } = JSON.parse(await readFile(about, "utf8"));
      return [name, { version }];
    } catch (error) {
      return [name, { problem: errorMessageOf(error) }];
    }
  });
  project.provide("agentVersions", Object.fromEntries(await Promise.all(programs)));
  const bins = Object.keys(PACKAGES).map((name) => join(folder, name, "node_modules", ".bin"));
  project.provide("agentPath", bins.join(delimiter));
  process.env.TMPDIR = folder;
}
