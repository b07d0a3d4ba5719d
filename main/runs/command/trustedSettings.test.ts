/*
 * Checks how withTrustedSettings changes a command in a folder whose settings nobody has trusted,
 * for Claude Code and for Codex, under several spellings of the program's name.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { prepareWorkspace } from "../../copies/agentBridge.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { makeTestRepository, repositoryAt } from "../../repository/testing/testRepository.js";
import { withTrustedSettings } from "./trustedSettings.js";

test.each(["claude", "claude.exe", "Claude"])(
  "%s runs without a repository's settings that nobody has judged, and another program as before",
  async (cmd) => {
    const folder = await makeFolder();
    vi.stubEnv("CLAUDE_CONFIG_DIR", folder);
    onTestFinished(() => {
      vi.unstubAllEnvs();
    });
    // Gives the folder something of its own that nobody has answered for, so the branch for
    // untrusted repositories applies.
    await writeFile(path.join(folder, ".mcp.json"), "{}");
    const { args, note } = await withTrustedSettings({ cmd, args: ["-p"] }, folder);
    expect(args).toEqual(["--setting-sources", "user", "-p"]);
    expect(note).toContain("without this repository's own settings");
    // The name begins like Claude's but is another program. `toBe` demands the very same object
    // back, not merely equal arguments.
    const other = { cmd: "claude-review", args: ["-p"] };
    expect(await withTrustedSettings(other, folder)).toBe(other);
  },
);

test("Codex runs without settings that an agent made, however a board names it", async () => {
  const shop = makeTestRepository(path.join(await makeFolder(), "shop"), { "a.txt": "" });
  const { workspace } = await prepareWorkspace(shop.top, "codex", "TASK-1");
  repositoryAt(workspace).write({ ".codex/config.toml": "" });
  for (const cmd of ["codex", "codex.exe", "Codex"]) {
    const { args } = await withTrustedSettings({ cmd, args: ["exec"] }, workspace);
    // Here the added options follow the subcommand `exec`, whereas Claude's stand before its own
    // arguments.
    expect(args).toEqual(["exec", "-c", expect.stringContaining("untrusted")]);
  }
});
