import path from "node:path";
import { agentPrograms, isKnownAgent, type KnownAgent } from "../../common/agents/agentPrograms.js";
import type { AgentEntry, AgentKind, LaunchAgentRequest } from "../../common/agents/agents.js";
import type { ProgramCommand } from "../platform/commandLaunch.js";
import { pathSyntaxOf } from "../platform/paths.js";
import { windowsFolder } from "../platform/processFacts.js";
import { codexPermissions } from "./codexPermissions.js";
import { withoutForeignSettings } from "./codexSettings.js";

/** The values for a launch command. */
export type LaunchContext = Partial<LaunchAgentRequest> & { workingDirectory?: string };

/**
 * The values for a built-in launch. They are passed as environment variables, so that they can't be
 * run as code.
 */
type BuiltinLaunchEnv = Record<
  | "CORVANE_LAUNCH_WD"
  | "CORVANE_LAUNCH_BOARD"
  | "CORVANE_LAUNCH_INBOX"
  | "CORVANE_LAUNCH_HANDOFF"
  | "CORVANE_LAUNCH_FALLBACK"
  | "CORVANE_LAUNCH_PROMPT"
  | "CORVANE_LAUNCH_PERMISSIONS",
  string
>;

/** The `launchCommand` and `launchCwd` that the console gives an agent by default. */
interface DefaultWake {
  launchCommand: string;
  launchCwd: string;
}

export function defaultWakeForAgent(kind: AgentKind, boardFolderPath: string): DefaultWake {
  if (!path.isAbsolute(boardFolderPath)) {
    throw new Error("defaultWakeForAgent: boardFolderPath must be absolute");
  }
  const launchCommand =
    kind === "human" || kind === "custom"
      ? folderWakeCommand(boardFolderPath)
      : psCommand(WAKE_STATEMENTS[kind]);
  return { launchCommand, launchCwd: boardFolderPath };
}

/** The program that opens an agent, and the variables to add to its environment. */
export interface Wake extends ProgramCommand {
  environment?: Record<string, string>;
}

/** Known programs can be opened on Windows only; any other agent through its own command. */
export function canWake({
  kind,
  launchCommand,
}: Pick<AgentEntry, "kind" | "launchCommand">): boolean {
  if (kind === "human") return false;
  return isKnownAgent(kind) ? process.platform === "win32" : Boolean(launchCommand?.trim());
}

/** These commands are written for PowerShell only. */
export async function builtinWake(
  kind: KnownAgent,
  context: LaunchContext,
  platform: NodeJS.Platform = process.platform,
): Promise<Wake> {
  return {
    // On Windows a bare name is also searched for in the work folder, where an agent could place a
    // file.
    program:
      platform === "win32"
        ? path.win32.join(windowsFolder(), "System32\\WindowsPowerShell\\v1.0\\powershell.exe")
        : "powershell",
    args: [...POWERSHELL_OPTIONS, corrected(WAKE_STATEMENTS[kind])],
    environment: await builtinLaunchEnv(kind, context, platform),
  };
}

const POWERSHELL_OPTIONS = ["-NoProfile", "-ExecutionPolicy", "Bypass", "-Command"] as const;

async function builtinLaunchEnv(
  kind: KnownAgent,
  context: LaunchContext,
  platform: NodeJS.Platform,
): Promise<BuiltinLaunchEnv> {
  const { agentId = kind, workingDirectory = "", boardFolderPath = "" } = context;
  const { inboxPath = "", packetPath = "", handoffPath = "" } = context;
  return {
    CORVANE_LAUNCH_WD: workingDirectory,
    CORVANE_LAUNCH_BOARD: boardFolderPath,
    CORVANE_LAUNCH_INBOX: inboxPath,
    CORVANE_LAUNCH_HANDOFF: handoffPath,
    CORVANE_LAUNCH_FALLBACK: boardFolderPath
      ? pathSyntaxOf(platform).join(boardFolderPath, "handoffs", "FOR-CLAUDE-NOW.md")
      : workingDirectory,
    // One argument a line.
    CORVANE_LAUNCH_PERMISSIONS:
      kind === "codex" ? (await codexOptions(workingDirectory, agentId)).join("\n") : "",
    // One line, with two blanks after each path.
    CORVANE_LAUNCH_PROMPT: [
      `Ostrand packet ready for ${agentPrograms[kind].shortName}.`,
      "Read this handoff file from disk first, then execute exactly from the packet:",
      `${inboxPath} `,
      "Canonical packet:",
      `${packetPath} `,
      "Return a TAVRIN_SIGNAL with state, verdict, report path, and next action. If the packet append is blocked, include the exact fenced TAVRIN_SIGNAL block in your markdown report so Ostrand can ingest it.",
    ].join(" "),
  };
}

async function codexOptions(workFolder: string, agentId: string): Promise<string[]> {
  const trust = await withoutForeignSettings(workFolder);
  return [...trust, ...(await codexPermissions(workFolder, agentId))];
}

/**
 * The PowerShell commands. Each list first copies the prompt to the clipboard, so that it isn't
 * lost if the agent's program is missing. Boards store these texts, so they must never change.
 */
const WAKE_STATEMENTS: Record<KnownAgent, string> = {
  // No further folder may be made writable here, so that codex can never change the board.
  codex: inNewWindow([
    "$prompt = $env:CORVANE_LAUNCH_PROMPT",
    "Set-Clipboard -Value $prompt",
    "Set-Location -LiteralPath $env:CORVANE_LAUNCH_WD",
    "if (Get-Command codex -ErrorAction SilentlyContinue) {",
    "  codex --skip-git-repo-check --sandbox workspace-write --ask-for-approval never --cd $env:CORVANE_LAUNCH_WD $prompt",
    "} else {",
    "  Start-Process -LiteralPath $env:CORVANE_LAUNCH_HANDOFF",
    "}",
  ]),
  claude: [
    "$prompt = $env:CORVANE_LAUNCH_PROMPT",
    "Set-Clipboard -Value $prompt",
    "$claudeExe = $null",
    "$cli = Get-Command claude -ErrorAction SilentlyContinue",
    "if ($cli) { $claudeExe = $cli.Source }",
    "if (-not $claudeExe) { $localClaude = Join-Path $env:USERPROFILE '.local\\bin\\claude.exe'; if (Test-Path -LiteralPath $localClaude) { $claudeExe = $localClaude } }",
    "if ($claudeExe) {",
    "  $env:CORVANE_CLAUDE_EXE = $claudeExe",
    "  Start-Process powershell -ArgumentList '-NoExit','-NoProfile','-ExecutionPolicy','Bypass','-Command','$prompt = $env:CORVANE_LAUNCH_PROMPT; Set-Location -LiteralPath $env:CORVANE_LAUNCH_WD; & $env:CORVANE_CLAUDE_EXE $prompt'",
    "} else {",
    "  $running = Get-Process claude -ErrorAction SilentlyContinue | Where-Object { $_.Path } | Select-Object -First 1",
    "  if ($running -and $running.Path) { Start-Process -LiteralPath $running.Path } else { Start-Process 'shell:AppsFolder\\Claude_pzs8sxrjxfjjc!App' }",
    "  Start-Process -LiteralPath $env:CORVANE_LAUNCH_FALLBACK",
    "}",
  ].join("; "),
  cursor: [
    "$prompt = $env:CORVANE_LAUNCH_PROMPT",
    "Set-Clipboard -Value $prompt",
    "$cursor = Get-Command cursor -ErrorAction SilentlyContinue",
    "if ($cursor) {",
    "  cursor $env:CORVANE_LAUNCH_WD $env:CORVANE_LAUNCH_INBOX",
    "} else {",
    "  Start-Process -LiteralPath $env:CORVANE_LAUNCH_WD",
    "  Start-Process -LiteralPath $env:CORVANE_LAUNCH_HANDOFF",
    "}",
  ].join("; "),
  kimi: inNewWindow([
    "$prompt = $env:CORVANE_LAUNCH_PROMPT",
    "Set-Clipboard -Value $prompt",
    "Set-Location -LiteralPath $env:CORVANE_LAUNCH_WD",
    "if (Get-Command kimi -ErrorAction SilentlyContinue) {",
    "  kimi -p $prompt",
    "} else {",
    "  Start-Process -LiteralPath $env:CORVANE_LAUNCH_HANDOFF",
    "}",
  ]),
};

/** The faults of the stored texts, each with what is run in its place. */
const CORRECTIONS: readonly (readonly [stored: string, run: string])[] = [
  // `Start-Process` doesn't have the other parameter.
  ["Start-Process -LiteralPath", "Start-Process -FilePath"],
  [
    "codex --skip-git-repo-check --sandbox workspace-write",
    "$permissions = $env:CORVANE_LAUNCH_PERMISSIONS.Split([char]10); codex @permissions",
  ],
];

function corrected(statements: string): string {
  return CORRECTIONS.reduce(
    (text, [stored, run]) => text.replaceAll(stored, () => run),
    statements,
  );
}

/** The window stays open after the commands. */
function inNewWindow(statements: readonly string[]): string {
  const options = ["-NoExit", ...POWERSHELL_OPTIONS].map(psLiteral).join(",");
  return `Start-Process powershell -ArgumentList ${options},${psLiteral(statements.join("; "))}`;
}

/** Opens the folder in the system's file manager. Used for people and custom agents. */
export function folderWakeCommand(folder: string): string {
  return psCommand(`Start-Process -LiteralPath ${psLiteral(folder)}`);
}

/** The commands must not contain double quotes. */
function psCommand(statements: string): string {
  return `powershell ${POWERSHELL_OPTIONS.join(" ")} "${statements}"`;
}

function psLiteral(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}
