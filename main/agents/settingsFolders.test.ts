/*
 * Checks which path `claudeStateFile` picks, with a temporary home folder and environment passed
 * in place of the real ones.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { claudeStateFile } from "./settingsFolders.js";

test("Claude Code's servers lie beside its settings only if it says so", async () => {
  const home = await makeFolder();
  const moved = join(home, "moved");
  // Blanks are trimmed away, so this counts as unset.
  expect(claudeStateFile(home, { CLAUDE_CONFIG_DIR: " " })).toBe(join(home, ".claude.json"));
  expect(claudeStateFile(home, { CLAUDE_CONFIG_DIR: moved })).toBe(join(moved, ".claude.json"));
  // Must come after the first check, which would otherwise find this older file too.
  await mkdir(join(home, ".claude"));
  await writeFile(join(home, ".claude", ".config.json"), "{}");
  expect(claudeStateFile(home, {})).toBe(join(home, ".claude", ".config.json"));
});
