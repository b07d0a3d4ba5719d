import { statSync } from "node:fs";
import { homedir } from "node:os";
import { KNOWN_AGENTS, type KnownAgent } from "../../common/agents/agentPrograms.js";
import type { AgentAuthState } from "../../common/agents/agents.js";
import { isJsonObject, type JsonObject, parseJsonOrThrow } from "../../common/lib/json.js";
import { isMissing } from "../platform/heldFiles.js";
import { pathSyntaxOf } from "../platform/paths.js";
import { readRegularTextSync } from "../platform/regularFiles.js";

/** Access to the machine, which tests replace. */
export interface ProbeIo {
  /** The user's home folder. */
  home(): string;
  env(name: string): string | undefined;
  exists(path: string): boolean;
  /** Undefined when the file doesn't exist. Other errors are thrown. */
  readText(path: string): string | undefined;
  platform: NodeJS.Platform;
}

interface ProbeOptions {
  /** The work folder of the run, because settings there can supply a sign-in. */
  projectDir?: string | null;
}

const realMachine: ProbeIo = {
  home: homedir,
  env: (name) => process.env[name],
  exists: (path) => statSync(path, { throwIfNoEntry: false }) !== undefined,
  readText(path) {
    try {
      return readRegularTextSync(path);
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
  },
  platform: process.platform,
};

type Answer = Omit<AgentAuthState, "id">;

const PROBES: Record<KnownAgent, (io: ProbeIo, options: ProbeOptions) => Answer> = {
  claude: probeClaude,
  codex: probeCodex,
  cursor: () => unknown("Cursor keeps its sign-in inside the app, where Ostrand can't check it."),
  kimi: probeKimi,
};

/**
 * Whether each agent program seems to be signed in, judged by files and environment variables only.
 * It starts no program and contacts no service, and the answer contains no credentials. Never
 * throws.
 */
export function probeAgentAuth(io = realMachine, options: ProbeOptions = {}): AgentAuthState[] {
  return KNOWN_AGENTS.map((id) => {
    try {
      return { id, ...PROBES[id](io, options) };
    } catch {
      return { id, ...unknown("Ostrand couldn't check this login (probe failed).") };
    }
  });
}

function unknown(evidence: string): Answer {
  return { state: "unknown", evidence };
}

/** Returns a sentence when it finds evidence. Throws when it can't look. */
type Look = () => string | undefined;

/** The first evidence found. `failed` is true when an earlier look couldn't tell. */
function firstFound(looks: readonly Look[]): { evidence?: string; failed: boolean } {
  let failed = false;
  for (const look of looks) {
    try {
      const evidence = look();
      if (evidence !== undefined) return { evidence, failed };
    } catch {
      failed = true;
    }
  }
  return { failed };
}

/**
 * Evidence means ready. Without any, a failed look means unknown, and only otherwise is a sign-in
 * needed.
 */
function verdictFromLooks(looks: readonly Look[], absent: string, unreadable: string): Answer {
  const { evidence, failed } = firstFound(looks);
  if (evidence !== undefined) return { state: "ready", evidence };
  return failed ? unknown(unreadable) : { state: "needs_login", evidence: absent };
}

function keyInEnvironment(io: ProbeIo, label: string, ...names: string[]): Look[] {
  return names.map(
    (name) => () =>
      envText(io, name) && `${label} can use the API key in your environment (${name}).`,
  );
}

function fileThere(io: ProbeIo, path: string, evidence: string): Look {
  return () => (io.exists(path) ? evidence : undefined);
}

/** Blank text counts as absent. */
function envText(io: ProbeIo, name: string): string | undefined {
  return io.env(name)?.trim() || undefined;
}

function envFlagOn(io: ProbeIo, name: string): boolean {
  return !/^(?:0|false|no|off)$/i.test(envText(io, name) ?? "off");
}

// Claude Code

function probeClaude(io: ProbeIo, options: ProbeOptions): Answer {
  const { join } = pathSyntaxOf(io.platform);
  const home = io.home();
  const movedFolder = envText(io, "CLAUDE_CONFIG_DIR");
  const answer = verdictFromLooks(
    [
      ...keyInEnvironment(
        io,
        "Claude Code",
        "ANTHROPIC_API_KEY",
        "CLAUDE_CODE_OAUTH_TOKEN",
        "ANTHROPIC_AUTH_TOKEN",
      ),
      fileThere(
        io,
        join(home, ".claude", ".credentials.json"),
        "Claude Code has stored sign-in credentials on this machine.",
      ),
      claudeAccount(io, join(home, ".claude.json")),
      ...(movedFolder
        ? [
            fileThere(
              io,
              join(movedFolder, ".credentials.json"),
              "Claude Code has stored sign-in credentials in its CLAUDE_CONFIG_DIR folder.",
            ),
            claudeAccount(io, join(movedFolder, ".claude.json")),
          ]
        : []),
    ],
    "No Claude Code sign-in found — no account in ~/.claude.json, no stored credentials, and no API key in the environment. Run claude, then /login.",
    "Ostrand couldn't read Claude Code's sign-in state on this machine.",
  );
  return answer.state === "needs_login"
    ? (claudeUnverifiableRoute(io, home, movedFolder, options) ?? answer)
    : answer;
}

function claudeAccount(io: ProbeIo, path: string): Look {
  return () => {
    const text = io.readText(path);
    if (text === undefined) return undefined;
    const content = parseJsonOrThrow(text);
    const found = isJsonObject(content) && isJsonObject(content.oauthAccount);
    return found
      ? "Claude Code account found in ~/.claude.json. Provider login validity has not been checked."
      : undefined;
  };
}

const CLAUDE_ROUTE_FLAGS = [
  [
    "CLAUDE_CODE_USE_BEDROCK",
    "Claude Code is set to use Amazon Bedrock credentials, which Ostrand can't check.",
  ],
  [
    "CLAUDE_CODE_USE_VERTEX",
    "Claude Code is set to use Google Vertex AI credentials, which Ostrand can't check.",
  ],
  [
    "CLAUDE_CODE_USE_FOUNDRY",
    "Claude Code is set to use Microsoft Foundry credentials, which Ostrand can't check.",
  ],
] as const;

/** Some sign-ins work but can't be checked from here. They must not be reported as missing. */
function claudeUnverifiableRoute(
  io: ProbeIo,
  home: string,
  movedFolder: string | undefined,
  { projectDir }: ProbeOptions,
): Answer | undefined {
  const { evidence, failed } = firstFound([
    ...CLAUDE_ROUTE_FLAGS.map(
      ([name, says]) =>
        () =>
          envFlagOn(io, name) ? says : undefined,
    ),
    () =>
      envText(io, "ANTHROPIC_BASE_URL") &&
      "Claude Code points at a custom API endpoint (ANTHROPIC_BASE_URL), whose sign-in Ostrand can't check.",
    ...claudeSettingsFiles(io, home, movedFolder, projectDir).map((file) => () => {
      const settings = parseJsonOrThrow(io.readText(file) ?? "null");
      return isJsonObject(settings) ? routeInSettings(settings) : undefined;
    }),
  ]);
  if (evidence !== undefined) return unknown(evidence);
  if (failed) {
    return unknown(
      "Ostrand couldn't read all of Claude Code's settings, so it can't tell whether it is signed in.",
    );
  }
  if (movedFolder) {
    return unknown(
      "Claude Code keeps its settings in a moved folder (CLAUDE_CONFIG_DIR), where Ostrand found no sign-in it can check.",
    );
  }
  return undefined;
}

function claudeSettingsFiles(
  io: ProbeIo,
  home: string,
  movedFolder: string | undefined,
  projectDir: string | null | undefined,
): string[] {
  const { join } = pathSyntaxOf(io.platform);
  const both = (folder: string) => [
    join(folder, "settings.json"),
    join(folder, "settings.local.json"),
  ];
  return [
    ...both(join(home, ".claude")),
    ...(movedFolder ? both(movedFolder) : []),
    ...claudeManagedSettingsPaths(io),
    ...(projectDir ? both(join(projectDir, ".claude")) : []),
  ];
}

function claudeManagedSettingsPaths(io: ProbeIo): string[] {
  const { join } = pathSyntaxOf(io.platform);
  switch (io.platform) {
    case "win32": {
      const data = envText(io, "ProgramData") ?? envText(io, "PROGRAMDATA") ?? "C:\\ProgramData";
      return [data, "C:\\Program Files"].map((folder) =>
        join(folder, "ClaudeCode", "managed-settings.json"),
      );
    }
    case "darwin":
      return ["/Library/Application Support/ClaudeCode/managed-settings.json"];
    default:
      return ["/etc/claude-code/managed-settings.json"];
  }
}

/** Settings through which Claude Code gets its credentials or sends them elsewhere. */
const CLAUDE_AUTH_ENV_KEYS = [
  "ANTHROPIC_API_KEY",
  "ANTHROPIC_AUTH_TOKEN",
  "CLAUDE_CODE_OAUTH_TOKEN",
  "CLAUDE_CODE_USE_BEDROCK",
  "CLAUDE_CODE_USE_VERTEX",
  "CLAUDE_CODE_USE_FOUNDRY",
  "ANTHROPIC_BASE_URL",
  "AWS_BEARER_TOKEN_BEDROCK",
] as const;

function routeInSettings(settings: JsonObject): string | undefined {
  const { apiKeyHelper, awsAuthRefresh, awsCredentialExport, env } = settings;
  if (isText(apiKeyHelper)) {
    return "Claude Code is set up to fetch its key from a helper script — Ostrand can't verify what the helper returns.";
  }
  if (isText(awsAuthRefresh) || isText(awsCredentialExport)) {
    return "Claude Code refreshes cloud credentials with its own command, which Ostrand can't check.";
  }
  if (isJsonObject(env) && CLAUDE_AUTH_ENV_KEYS.some((key) => isText(env[key]))) {
    return "Claude Code's settings supply its credentials or provider, which Ostrand can't check.";
  }
  return undefined;
}

function isText(value: unknown): boolean {
  return typeof value === "string" && value.trim() !== "";
}

// Codex

function probeCodex(io: ProbeIo): Answer {
  const unreadable = "Ostrand couldn't read Codex's sign-in state on this machine.";
  const { join } = pathSyntaxOf(io.platform);
  let folder: string;
  try {
    folder = envText(io, "CODEX_HOME") ?? join(io.home(), ".codex");
  } catch {
    return unknown(unreadable);
  }
  const answer = verdictFromLooks(
    [
      fileThere(
        io,
        join(folder, "auth.json"),
        "Codex credential file found at the configured auth.json path. Provider login validity has not been checked.",
      ),
      ...keyInEnvironment(io, "Codex", "OPENAI_API_KEY", "CODEX_API_KEY"),
    ],
    "No Codex sign-in found — no ~/.codex/auth.json and no OPENAI_API_KEY in the environment. Run codex login.",
    unreadable,
  );
  if (answer.state !== "needs_login") return answer;
  try {
    return CODEX_CUSTOM_PROVIDER.test(io.readText(join(folder, "config.toml")) ?? "")
      ? unknown(
          "Codex is set up with its own model provider in config.toml, whose sign-in Ostrand can't check.",
        )
      : answer;
  } catch {
    return unknown(
      "Ostrand couldn't read Codex's config.toml, so it can't tell whether Codex is signed in.",
    );
  }
}

/**
 * Matches a provider other than `openai`, a table of providers, or a key from the environment. The
 * white space before it must not span lines, or many blank lines would take minutes to search.
 */
const CODEX_CUSTOM_PROVIDER =
  /^[^\S\r\n]*(?:model_provider[ \t]*=[ \t]*(?!["']?openai["']?[ \t]*(?:#.*)?$)["']?[^\s"']+|\[model_providers[.\]]|env_key[ \t]*=)/m;

// Kimi

function probeKimi(io: ProbeIo): Answer {
  const unreadable = "Ostrand couldn't read Kimi's sign-in state on this machine.";
  const { join } = pathSyntaxOf(io.platform);
  const folder = join(io.home(), ".kimi-code");
  const answer = verdictFromLooks(
    [
      fileThere(
        io,
        join(folder, "credentials", "kimi-code.json"),
        "Kimi credential file found in ~/.kimi-code/credentials. Provider login validity has not been checked.",
      ),
      ...keyInEnvironment(io, "Kimi", "KIMI_API_KEY", "MOONSHOT_API_KEY"),
    ],
    "No Kimi sign-in found in ~/.kimi-code/credentials. Run kimi in a terminal and sign in.",
    unreadable,
  );
  if (answer.state !== "needs_login") return answer;
  try {
    return ["config.toml", "config.json", "settings.json"].some((name) =>
      io.exists(join(folder, name)),
    )
      ? unknown(
          "Kimi has its own configuration in ~/.kimi-code, which may carry a key Ostrand can't check.",
        )
      : answer;
  } catch {
    return unknown(unreadable);
  }
}
