import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { KnownAgent } from "../../common/agents/agentPrograms.js";
import { isProcessAlive } from "../platform/processFacts.js";
import { makeFolder } from "../platform/testing/folders.js";
import { environmentOfAgent, probeAgentAuth, probeSignIn } from "./agentAuthProbe.js";
import { makeProgram } from "./testing/standIn.js";

/** Holds the programs, the settings folder of each, and the project of a run. */
let machine: string;

beforeEach(async () => {
  machine = await makeFolder();
  const environment = {
    PATH: `${join(machine, "bin")}:${process.env.PATH}`,
    CLAUDE_CONFIG_DIR: join(machine, "claude"),
    CODEX_HOME: join(machine, "codex"),
    KIMI_CODE_HOME: join(machine, "kimi"),
  };
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
});

afterEach(() => vi.unstubAllEnvs());

async function put(file: string, text: string): Promise<void> {
  await mkdir(dirname(join(machine, file)), { recursive: true });
  await writeFile(join(machine, file), text);
}

/** What the real programs answered when they were asked, in the same form. */
const ANSWERS = {
  claude: {
    out: 'test "$*" = \'auth status --json\' && echo \'{"loggedIn": false, "authMethod": "none"}\'; exit 1',
    in: 'echo \'{"loggedIn": true, "authMethod": "oauth_token"}\'',
    other: "echo \"error: unknown option '--json'\" >&2; exit 1",
  },
  codex: {
    out: "test \"$*\" = 'login status' && echo 'Not logged in' >&2; exit 1",
    in: "echo 'Logged in using ChatGPT' >&2",
    other: "echo 'Error checking login status: no secret service provider' >&2; exit 1",
  },
  kimi: {
    out: 'test "$*" = \'provider list --json\' && echo \'{"providers": {}, "models": {}}\'',
    in: 'echo \'{"providers": {}, "models": {"m": {}}}\'',
    other: "echo 'No such command' >&2; exit 2",
  },
};

test.each<[KnownAgent & keyof typeof ANSWERS, keyof (typeof ANSWERS)["claude"], string]>([
  ["claude", "out", "needs_login"],
  ["claude", "in", "ready"],
  ["claude", "other", "unknown"],
  ["codex", "out", "needs_login"],
  ["codex", "in", "ready"],
  ["codex", "other", "unknown"],
  ["kimi", "out", "needs_login"],
  ["kimi", "in", "unknown"],
  ["kimi", "other", "unknown"],
])("%s, asked while signed %s, is %s", async (agent, answer, state) => {
  await makeProgram(join(machine, "bin", agent), ANSWERS[agent][answer]);
  expect((await probeSignIn(agent, { patient: true })).state).toBe(state);
});

test("only the program that will start is asked, and what it started ends with the question", async () => {
  const left = join(machine, "left");
  const silent = `sleep 60 & echo $! > "${left}"; wait`;
  await makeProgram(join(machine, "bin", "codex"), silent);
  await makeProgram(join(machine, "bin", "claude"), ANSWERS.claude.in);
  expect(await probeAgentAuth({}, "claude-review")).toMatchObject([{ id: "claude" }]);
  expect(await probeAgentAuth({}, "my-bot")).toEqual([]);
  expect(existsSync(left)).toBe(false);

  expect(await probeAgentAuth({ withinMs: 500 }, "codex")).toMatchObject([{ state: "unknown" }]);
  expect(isProcessAlive(Number(await readFile(left, "utf8")))).toBe(false);
});

test("a program that can't be asked is never reported as signed out", async () => {
  expect(
    (await probeAgentAuth({ patient: true })).map(({ id, state }) => `${id} ${state}`),
  ).toEqual(["claude unknown", "codex unknown", "cursor unknown", "kimi unknown"]);
});

test.each<[KnownAgent & keyof typeof ANSWERS, string, string]>([
  ["claude", "ANTHROPIC_API_KEY", "ready"],
  ["claude", "ANTHROPIC_AUTH_TOKEN", "ready"],
  ["codex", "CODEX_API_KEY", "ready"],
  ["codex", "OPENAI_API_KEY", "needs_login"],
  ["kimi", "KIMI_API_KEY", "needs_login"],
])("%s with %s alone is %s", async (agent, variable, state) => {
  await makeProgram(join(machine, "bin", agent), ANSWERS[agent].out);
  vi.stubEnv(variable, " ");
  expect((await probeSignIn(agent, { patient: true })).state).toBe("needs_login");
  vi.stubEnv(variable, "s3cret");
  const answer = await probeSignIn(agent, { patient: true });
  expect(answer.state).toBe(state);
  expect(answer.evidence).not.toContain("s3cret");
});

test("a project's own settings can sign Claude Code in without its knowledge", async () => {
  await makeProgram(join(machine, "bin", "claude"), ANSWERS.claude.out);
  const stateWith = async (settings: string) => {
    await put("project/.claude/settings.local.json", settings);
    return (await probeSignIn("claude", { projectDir: join(machine, "project") })).state;
  };
  expect(await stateWith('{"env": {"ANTHROPIC_API_KEY": "k"}}')).toBe("unknown");
  expect(await stateWith('{"env": {}, "model": "opus"}')).toBe("needs_login");
  expect(await stateWith("{")).toBe("needs_login");
});

test("in a copy, so can the settings that git ignores in the repository's own folder", async () => {
  await makeProgram(join(machine, "bin", "claude"), ANSWERS.claude.out);
  const projectDir = join(machine, "shop-worktrees", "claude-TASK-1");
  await put("shop/.git/HEAD", "");
  await mkdir(projectDir, { recursive: true });
  expect((await probeSignIn("claude", { projectDir })).state).toBe("needs_login");
  await put("shop/.claude/settings.local.json", '{"env": {"ANTHROPIC_AUTH_TOKEN": "t"}}');
  expect((await probeSignIn("claude", { projectDir })).state).toBe("unknown");
});

test.each([
  ['model_provider = "openai"', "needs_login"],
  ["model_provider = openai # note", "needs_login"],
  ["model = 'x'\r\nmodel_provider='openai'\r\n", "needs_login"],
  ['model_provider = "OpenAI"', "unknown"],
  ['model = "x"\n  model_provider = "azure"', "unknown"],
  ["model_provider = openai-eu", "unknown"],
  ["[model_providers.local]", "unknown"],
  ['openai_base_url = "http://localhost:1/v1"', "unknown"],
  ['env_key = "MY_KEY"', "unknown"],
  ['# env_key = "MY_KEY"', "needs_login"],
])("Codex, logged out, with the configuration %j is %s", async (config, state) => {
  await makeProgram(join(machine, "bin", "codex"), ANSWERS.codex.out);
  await put("codex/config.toml", config);
  expect((await probeSignIn("codex")).state).toBe(state);
});

test("a Codex configuration of blank lines is read at once", async () => {
  await makeProgram(join(machine, "bin", "codex"), ANSWERS.codex.out);
  await put("codex/config.toml", "\n".repeat(200_000));
  expect((await probeSignIn("codex")).state).toBe("needs_login");
});

const KEY = "sk-ant-api03-0123456789-abcdefghij";
const chosenKeys = (...approved: string[]) =>
  JSON.stringify({ oauthAccount: {}, customApiKeyResponses: { approved, rejected: [] } });

test.each<[string, keyof (typeof ANSWERS)["claude"], string, string | undefined]>([
  ["an account that is signed in", "in", '{"oauthAccount": {}}', undefined],
  ["an account that was signed out", "out", '{"oauthAccount": {}}', KEY],
  ["an account of which it says nothing", "other", '{"oauthAccount": {}}', undefined],
  ["no account", "in", '{"oauthAccount": null}', KEY],
  ["an account, and the key chosen", "in", chosenKeys("my-old-key", KEY.slice(-20)), KEY],
  ["an account, and another key chosen", "in", chosenKeys("my-old-key"), undefined],
  ["unreadable settings", "in", "{", KEY],
])(
  "with %s, Claude Code gets the API key only if it needs or prefers it",
  async (_, answer, settings, key) => {
    const script = `test -z "$ANTHROPIC_API_KEY" || exit 3\n${ANSWERS.claude[answer]}`;
    await makeProgram(join(machine, "bin", "claude"), script);
    await put("claude/.claude.json", settings);
    vi.stubEnv("ANTHROPIC_API_KEY", KEY);
    for (const program of ["claude", "claude.exe"]) {
      expect((await environmentOfAgent(program)).ANTHROPIC_API_KEY).toBe(key);
    }
    expect((await environmentOfAgent("codex")).ANTHROPIC_API_KEY).toBe(KEY);
  },
);
