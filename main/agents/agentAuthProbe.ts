import { existsSync } from "node:fs";
import path from "node:path";
import {
  agentPrograms,
  KNOWN_AGENTS,
  type KnownAgent,
  programNamedIn,
} from "../../common/agents/agentPrograms.js";
import type { AgentAuthState } from "../../common/agents/agents.js";
import { isJsonObject, membersOf, parseJson, textsIn } from "../../common/lib/json.js";
import { withoutFolderSearch } from "../platform/commandLaunch.js";
import { isMissing } from "../platform/heldFiles.js";
import { runProgram } from "../platform/processes.js";
import { killProcessTree } from "../platform/processStops.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { repositoryOfCopy } from "../repository/copyPlaces.js";
import { findAgentProgram, processOfAgent, startsClaude } from "./agentProcess.js";
import { claudeStateFile, settingsFolderOf } from "./settingsFolders.js";

/**
 * Whether the agent programs are signed in. The programs themselves are asked, because their ways
 * to sign in change all the time. What is known here can therefore only save the question, or show
 * that the program can't know the answer; it never proves that a sign-in is missing.
 */

interface ProbeOptions {
  /** The folder of the run, because settings there can supply a sign-in. */
  projectDir?: string | null;
  /** Also asks programs that take seconds to answer. */
  patient?: boolean;
  /** Default: that of this process. */
  environment?: NodeJS.ProcessEnv;
  /** How long a program has time for its answer. */
  withinMs?: number;
}

type Answer = Omit<AgentAuthState, "id">;

const PROBES: Record<KnownAgent, (options: ProbeOptions) => Promise<Answer> | Answer> = {
  claude: probeClaude,
  codex: probeCodex,
  cursor: () => unknown("Cursor keeps its sign-in inside the app, where Ostrand can't check it."),
  kimi: probeKimi,
};

/**
 * The sign-in of each program, or only of the one that this agent uses. The answers contain no
 * credentials. Never rejects.
 */
export function probeAgentAuth(
  options: ProbeOptions = {},
  agentId?: string,
): Promise<AgentAuthState[]> {
  const own = agentId === undefined ? undefined : programNamedIn(agentId);
  const asked = agentId === undefined ? KNOWN_AGENTS : own ? [own] : [];
  return Promise.all(asked.map((id) => probeSignIn(id, options)));
}

export async function probeSignIn(
  id: KnownAgent,
  options: ProbeOptions = {},
): Promise<AgentAuthState> {
  try {
    return { id, ...(await PROBES[id](options)) };
  } catch {
    return { id, ...unknown("Ostrand couldn't check this login (probe failed).") };
  }
}

function ready(evidence: string): Answer {
  return { state: "ready", evidence };
}

function unknown(evidence: string): Answer {
  return { state: "unknown", evidence };
}

function saysSignedIn(agent: KnownAgent): Answer {
  return ready(`${agentPrograms[agent].label} says that it is signed in.`);
}

function saysSignedOut(agent: KnownAgent): Answer {
  const { label, signIn } = agentPrograms[agent];
  const evidence = `${label} says that it isn't signed in. To sign in, ${signIn.steps}.`;
  return { state: "needs_login", evidence };
}

function saysNothing(agent: KnownAgent): Answer {
  return unknown(`${agentPrograms[agent].label} didn't say whether it is signed in.`);
}

/** A key with which the program signs in by itself. Blank text counts as absent. */
function keyInEnvironment(agent: KnownAgent, ...names: string[]): Answer | undefined {
  const name = names.find((each) => process.env[each]?.trim());
  const { label } = agentPrograms[agent];
  return name ? ready(`${label} can use the API key in your environment (${name}).`) : undefined;
}

const ANSWER_WITHIN_MS = 10_000;

/** Undefined when the program is missing, or doesn't end in time. */
async function ask(
  agent: KnownAgent,
  question: readonly string[],
  { projectDir, environment = process.env, withinMs = ANSWER_WITHIN_MS }: ProbeOptions,
): Promise<{ code: number; stdout: string; stderr: string } | undefined> {
  if (findAgentProgram(agent) === null) return undefined;
  const { program, args, ...options } = processOfAgent({ program: agent, args: question });
  const { end, stdout, stderr } = await runProgram(program, args, {
    ...options,
    // Otherwise Claude Code reports each question to its makers.
    environment: {
      ...withoutFolderSearch(environment),
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
    },
    ...(projectDir && { folder: projectDir }),
    timeLimitMs: withinMs,
    // What doesn't answer may be a launcher, whose program would live on.
    ownGroup: true,
    stop: killProcessTree,
  });
  if (end.kind !== "exited") return undefined;
  return { code: end.code, stdout: stdout.text, stderr: stderr.text };
}

async function textOf(...names: string[]): Promise<string> {
  try {
    return await readRegularFile(path.join(...names), "utf8");
  } catch (error) {
    if (isMissing(error)) return "";
    throw error;
  }
}

async function probeClaude(options: ProbeOptions): Promise<Answer> {
  const key = keyInEnvironment(
    "claude",
    "ANTHROPIC_API_KEY",
    "CLAUDE_CODE_OAUTH_TOKEN",
    "ANTHROPIC_AUTH_TOKEN",
  );
  if (key) return key;
  const loggedIn = await askClaude(options);
  if (loggedIn === true) return saysSignedIn("claude");
  if (loggedIn !== false) return saysNothing("claude");
  return (await setsVariables(options))
    ? unknown("This project sets variables for Claude Code, which may sign it in.")
    : saysSignedOut("claude");
}

/** Undefined if it doesn't say whether it is signed in. */
async function askClaude(options: ProbeOptions): Promise<unknown> {
  // An older version would take the other words for a task, but refuses this option.
  const answer = await ask("claude", ["auth", "status", "--json"], options);
  return membersOf(parseJson(answer?.stdout ?? "")).loggedIn;
}

/**
 * The environment for an agent's program. Claude Code would use and charge an API key in place of
 * the account that is signed in, so it gets the key then only if the operator told it to use that.
 */
export async function environmentOfAgent(program: string): Promise<NodeJS.ProcessEnv> {
  const { ANTHROPIC_API_KEY: key, ...environment } = process.env;
  const hasAccount = startsClaude(program) && key && (await prefersAccountTo(key));
  // Its settings go on naming an account that was signed out, and then the key is all there is.
  const isNeeded = !hasAccount || (await askClaude({ environment })) === false;
  return withoutFolderSearch(isNeeded ? process.env : environment);
}

async function prefersAccountTo(key: string): Promise<boolean> {
  const settings = await textOf(claudeStateFile()).catch(() => "");
  const { oauthAccount, customApiKeyResponses } = membersOf(parseJson(settings));
  // Claude Code has asked whether to use these keys, and keeps the end of each.
  const chosen = textsIn(membersOf(customApiKeyResponses).approved);
  return isJsonObject(oauthAccount) && !chosen.includes(key.slice(-20));
}

/** Claude Code uses the variables in a project's settings, but doesn't count them in its answer. */
async function setsVariables({ projectDir }: ProbeOptions): Promise<boolean> {
  if (!projectDir) return false;
  const local = "settings.local.json";
  const files = ["settings.json", local].map((name) => textOf(projectDir, ".claude", name));
  // In a copy, it also uses the one that lies in the repository's own folder.
  const repository = await repositoryOfCopy(projectDir);
  if (repository !== null) files.push(textOf(repository, ".claude", local));
  return (await Promise.all(files)).some((text) => {
    const { env } = membersOf(parseJson(text));
    return isJsonObject(env) && Object.keys(env).length > 0;
  });
}

async function probeCodex(options: ProbeOptions): Promise<Answer> {
  const key = keyInEnvironment("codex", "CODEX_API_KEY");
  if (key) return key;
  const answer = await ask("codex", ["login", "status"], options);
  if (answer?.code === 0) return saysSignedIn("codex");
  // It also fails when it can't read its settings or the system's key store.
  if (!answer || !/^not logged in/im.test(answer.stderr + answer.stdout))
    return saysNothing("codex");
  const settings = await Promise.all([
    textOf(settingsFolderOf("codex"), "config.toml"),
    textOf("/etc/codex/config.toml"),
    textOf("/etc/codex/managed_config.toml"),
  ]);
  return settings.some((text) => CODEX_CUSTOM_PROVIDER.test(text))
    ? unknown(
        "Codex is set up with its own model provider in config.toml, whose sign-in Ostrand can't check.",
      )
    : saysSignedOut("codex");
}

/**
 * Matches a provider other than `openai`, a table of providers, another address, or a key from the
 * environment. With these, Codex may work although it isn't logged in. The white space before it
 * must not span lines, or many blank lines would take minutes to search.
 */
const CODEX_CUSTOM_PROVIDER =
  /^[^\S\r\n]*(?:model_provider[ \t]*=[ \t]*(?!["']?openai["']?[ \t]*(?:#.*)?$)["']?[^\s"']+|\[model_providers[.\]]|(?:env_key|openai_base_url)[ \t]*=)/m;

async function probeKimi(options: ProbeOptions): Promise<Answer> {
  if (existsSync(path.join(settingsFolderOf("kimi"), "credentials", "kimi-code.json"))) {
    return ready(
      "Kimi credential file found in ~/.kimi-code/credentials. Provider login validity has not been checked.",
    );
  }
  if (!options.patient) {
    return unknown(
      "Kimi takes seconds to say whether it is signed in, so it is asked before a run.",
    );
  }
  // The answer can contain API keys.
  const answer = await ask("kimi", ["provider", "list", "--json"], options);
  const { models } = membersOf(parseJson(answer?.stdout ?? ""));
  if (!isJsonObject(models)) return saysNothing("kimi");
  return Object.keys(models).length > 0
    ? unknown("Kimi has a model of its own set up, whose sign-in Ostrand can't check.")
    : saysSignedOut("kimi");
}
