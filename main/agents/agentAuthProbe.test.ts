import { describe, expect, it } from "vitest";
import type { KnownAgent } from "../../common/agents/agentPrograms.js";
import { type ProbeIo, probeAgentAuth } from "./agentAuthProbe.js";

/** A machine with these files and variables. A file that contains an error can't be read. */
function machine(
  files: Record<string, string | Error> = {},
  env: Record<string, string> = {},
  platform: NodeJS.Platform = "linux",
): ProbeIo {
  return {
    home: () => "/home/me",
    env: (name) => env[name],
    platform,
    exists: (path) => path in files,
    readText(path) {
      const content = files[path];
      if (content instanceof Error) throw content;
      return content;
    },
  };
}

const state = (agent: KnownAgent, io: ProbeIo, projectDir?: string) =>
  probeAgentAuth(io, { projectDir }).find(({ id }) => id === agent)?.state;

it("reports a missing sign-in only without any sign of one", () => {
  expect(probeAgentAuth(machine()).map(({ id, state }) => `${id} ${state}`)).toEqual([
    "claude needs_login",
    "codex needs_login",
    "cursor unknown",
    "kimi needs_login",
  ]);
});

describe("Claude Code", () => {
  const account = "/home/me/.claude.json";
  const settings = "/home/me/.claude/settings.json";
  it.each([
    ["a key", {}, { ANTHROPIC_API_KEY: "k" }, "ready"],
    ["a blank key", {}, { ANTHROPIC_API_KEY: "  " }, "needs_login"],
    [
      "a key beside settings that can't be read",
      { [settings]: "{" },
      { ANTHROPIC_API_KEY: "k" },
      "ready",
    ],
    ["an account", { [account]: '{"oauthAccount":{}}' }, {}, "ready"],
    ["no account", { [account]: '{"oauthAccount":null}' }, {}, "needs_login"],
    ["a broken account file", { [account]: "{" }, {}, "unknown"],
    ["an account file that can't be read", { [account]: new Error("EACCES") }, {}, "unknown"],
    ["another cloud", {}, { CLAUDE_CODE_USE_VERTEX: "yes" }, "unknown"],
    ["another cloud, switched off", {}, { CLAUDE_CODE_USE_VERTEX: "OFF" }, "needs_login"],
    ["a key helper", { [settings]: '{"apiKeyHelper":"x"}' }, {}, "unknown"],
    [
      "settings without a route",
      { [settings]: '{"env":{"ANTHROPIC_API_KEY":""}}' },
      {},
      "needs_login",
    ],
    [
      "a key in managed settings",
      { "/etc/claude-code/managed-settings.json": '{"env":{"ANTHROPIC_API_KEY":"k"}}' },
      {},
      "unknown",
    ],
    ["a moved folder", {}, { CLAUDE_CONFIG_DIR: "/cfg" }, "unknown"],
    [
      "a moved folder with a sign-in",
      { "/cfg/.credentials.json": "" },
      { CLAUDE_CONFIG_DIR: "/cfg" },
      "ready",
    ],
  ])("with %s", (_, files, env, expected) => {
    expect(state("claude", machine(files, env))).toBe(expected);
  });

  it("counts the settings of the project that a run works in", () => {
    const io = machine({ "/repo/.claude/settings.local.json": '{"awsAuthRefresh":"x"}' });
    expect(state("claude", io)).toBe("needs_login");
    expect(state("claude", io, "/repo")).toBe("unknown");
  });
});

it.each([
  ['model_provider = "openai"', "needs_login"],
  ["model_provider = openai # note", "needs_login"],
  ["model = 'x'\r\nmodel_provider='openai'\r\n", "needs_login"],
  ['model_provider = "OpenAI"', "unknown"],
  ['model = "x"\n  model_provider = "azure"', "unknown"],
  ["model_provider = openai-eu", "unknown"],
  ["[model_providers.local]", "unknown"],
  ['env_key = "MY_KEY"', "unknown"],
  ['# env_key = "MY_KEY"', "needs_login"],
])("reads a codex configuration %j as %s", (config, expected) => {
  expect(state("codex", machine({ "/cx/config.toml": config }, { CODEX_HOME: "/cx" }))).toBe(
    expected,
  );
});

it("reads a codex configuration of blank lines at once", () => {
  const io = machine({ "/home/me/.codex/config.toml": "\n".repeat(200_000) });
  const began = performance.now();
  expect(state("codex", io)).toBe("needs_login");
  expect(performance.now() - began).toBeLessThan(2000);
});

it("never repeats a credential", () => {
  const secret = "sk-very-secret";
  const io = machine(
    {
      "/home/me/.claude.json": `{"oauthAccount":"${secret}"`,
      "/home/me/.codex/auth.json": secret,
      "/home/me/.kimi-code/config.toml": secret,
    },
    { OPENAI_API_KEY: secret, ANTHROPIC_BASE_URL: `https://${secret}@host` },
  );
  expect(JSON.stringify(probeAgentAuth(io))).not.toContain(secret);
});

it("answers for the other programs when one probe fails", () => {
  const io = {
    ...machine({}, { CODEX_HOME: "/cx" }),
    home: () => {
      throw new Error("no home");
    },
  };
  expect(probeAgentAuth(io).map((answer) => answer.state)).toEqual([
    "unknown",
    "needs_login",
    "unknown",
    "unknown",
  ]);
});
