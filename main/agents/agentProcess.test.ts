import { expect, test } from "vitest";
import { resolveClaudeCmd } from "./agentProcess.js";

test("Claude Code runs from its installer's folder, else from the search path", () => {
  expect(resolveClaudeCmd("/home/me", () => true)).toMatch(/^\/home\/me\/\.local\/bin\/claude/);
  expect(resolveClaudeCmd("/home/me", () => false)).toBe("claude");
});
