/*
 * Checks which file is chosen for an agent's program when installers' folders, the search path and
 * Windows folders compete. Empty program files are laid out in a temporary home, and nothing is
 * started.
 */
import path from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { processOfAgent, resolveClaudeCmd } from "./agentProcess.js";
import { makeProgram } from "./testing/standIn.js";

// Restoring the mocks matters as much as the variables: the last test replaces `process.platform`,
// which the code under test reads at each call.
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test("Claude Code runs from its installer's folder, else from the search path", () => {
  // The pattern is open at the end because the file is called `claude.exe` on Windows.
  expect(resolveClaudeCmd("/home/me", () => true)).toMatch(/^\/home\/me\/\.local\/bin\/claude/);
  expect(resolveClaudeCmd("/home/me", () => false)).toBe("claude");
});

test.each([
  ["its installer's folder", "codex", [".local/bin/codex"], ".local/bin/codex"],
  ["its installer's folder", "kimi", [".kimi-code/bin/kimi"], ".kimi-code/bin/kimi"],
  ["its earlier folder", "claude", [".claude/local/claude"], ".claude/local/claude"],
  ["the search path first", "codex", [".local/bin/codex", "bin/codex"], "bin/codex"],
  ["no folder of Windows", "claude", ["windows/claude", "windows/claude.cmd"], null],
  ["behind one", "kimi", ["windows/kimi", "windows/kimi.cmd", "bin/kimi"], "bin/kimi"],
])("from %s, %s runs", async (_, program, files, expected) => {
  const home = await makeFolder();
  for (const file of files) await makeProgram(path.join(home, file), "");
  vi.stubEnv("HOME", home);
  // The `windows` folder comes first, so its script would win if the `.cmd` beside it didn't rule
  // it out.
  vi.stubEnv("PATH", `${home}/windows:${home}/bin`);
  const start = () => processOfAgent({ program, args: [] }).program;
  if (expected === null) expect(start).toThrow(`${program} was not found on PATH`);
  else expect(start()).toBe(path.join(home, expected));
});

test("Windows refuses a missing agent in its own words", () => {
  vi.spyOn(process, "platform", "get").mockReturnValue("win32");
  expect(() => processOfAgent({ program: "codex", args: [] })).toThrow(
    "Agent executable not found on PATH: codex",
  );
});
