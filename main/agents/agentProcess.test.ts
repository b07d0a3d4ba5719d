import { expect, test } from "vitest";
import { claudeChildEnv, resolveClaudeCmd } from "./agentProcess.js";

test("Claude Code runs from its installer's folder, else from the search path", () => {
  expect(resolveClaudeCmd("/home/me", () => true)).toMatch(/^\/home\/me\/\.local\/bin\/claude/);
  expect(resolveClaudeCmd("/home/me", () => false)).toBe("claude");
});

test.each([
  ["a signed-in account", '{"oauthAccount":{}}', { PATH: "/bin" }],
  ["no account", '{"oauthAccount":null}', { PATH: "/bin", ANTHROPIC_API_KEY: "key" }],
  ["unreadable settings", "{", { PATH: "/bin", ANTHROPIC_API_KEY: "key" }],
])("with %s, the inherited API key is removed or kept", (_, settings, environment) => {
  const env = { PATH: "/bin", ANTHROPIC_API_KEY: "key" };
  expect(claudeChildEnv(() => settings, env)).toEqual(environment);
});
