/*
 * Checks the board entry built from the form for a custom agent, and the message for each kind of
 * refused input.
 */
import { expect, test } from "vitest";
import { buildCustomAgentEntry } from "./customAgent.js";

/**
 * Starts from a valid command-line agent, so that each case changes only what it tests. "Codex" is
 * the one name already taken.
 */
const build = (changes: Partial<Parameters<typeof buildCustomAgentEntry>[0]>) =>
  buildCustomAgentEntry(
    {
      id: "custom-1",
      name: " Vendor ",
      role: "Builder",
      modelVendors: [],
      connection: "cli",
      executable: "vendor.exe",
      argumentsText: '["exec", "--model=gpt-5", "{prompt}"]',
      ...changes,
    },
    [{ name: "Codex" }],
  );

test("lists a custom agent with or without a command", () => {
  expect(build({})).toMatchObject({
    name: "Vendor",
    kind: "custom",
    headlessExec: { cmd: "vendor.exe", args: ["exec", "--model=gpt-5", "{prompt}"] },
  });
  // The broken arguments don't matter here, because a handoff agent's command is never parsed.
  const handoff = build({
    connection: "handoff",
    executable: "",
    argumentsText: "(",
    modelVendors: ["xai"],
  });
  expect(handoff.headlessExec).toBeUndefined();
  expect(handoff.modelVendors).toEqual(["xai"]);
});

// A placeholder inside a longer argument is refused by the command rules. "{cwd}" passes those
// rules but doesn't deliver the task, so it gets the last message.
test.each([
  [{ name: " " }, "Use an agent name between 1 and 80"],
  [{ name: "cODEX " }, "already configured"],
  [{ argumentsText: "{prompt}" }, "must be a JSON array"],
  [{ executable: "Python3" }, "Use a bare agent executable"],
  [{ executable: "./vendor" }, "Use a bare agent executable"],
  [{ argumentsText: '["--flag={prompt}"]' }, "Use a bare agent executable"],
  [{ argumentsText: '["{cwd}"]' }, "Include {prompt} or {handoffPath}"],
])("%j is refused", (changes, message) => {
  expect(() => build(changes)).toThrow(message);
});
