import path from "node:path";
import { agentPrograms, isKnownAgent, type KnownAgent } from "../../common/agents/agentPrograms.js";
import type { AgentEntry, AgentKind, LaunchAgentRequest } from "../../common/agents/agents.js";
import type { ProgramCommand } from "../platform/commandLaunch.js";
import { pathSyntaxOf } from "../platform/paths.js";
import { windowsFolder } from "../platform/processFacts.js";

/** What a launch is filled from. */
export type LaunchContext = Partial<LaunchAgentRequest> & { workingDirectory?: string };

/** The values of a built-in wake. They travel as environment variables: data, never code. */
type BuiltinLaunchEnv = Record<
  | "CORVANE_LAUNCH_WD"
  | "CORVANE_LAUNCH_BOARD"
  | "CORVANE_LAUNCH_INBOX"
  | "CORVANE_LAUNCH_HANDOFF"
  | "CORVANE_LAUNCH_FALLBACK"
  | "CORVANE_LAUNCH_PROMPT",
  string
>;

/** `launchCommand` and `launchCwd` of an agent as the console itself writes them. */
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

/** The program that opens an agent, with the values it gets beside the console's environment. */
export interface Wake extends ProgramCommand {
  environment?: Record<string, string>;
}

/** The console opens the programs that it knows on Windows only; any other one by its own command. */
export function canWake(
  { kind, launchCommand }: Pick<AgentEntry, "kind" | "launchCommand">,
  platform: NodeJS.Platform = process.platform,
): boolean {
  if (kind === "human") return false;
  return isKnownAgent(kind) ? platform === "win32" : Boolean(launchCommand?.trim());
}

/** Nothing but PowerShell reads the statements. */
export function builtinWake(
  kind: KnownAgent,
  context: LaunchContext,
  platform: NodeJS.Platform = process.platform,
): Wake {
  return {
    // On Windows a bare name is looked for in the work folder too, where an agent can put a file.
    program:
      platform === "win32"
        ? path.win32.join(windowsFolder(), "System32\\WindowsPowerShell\\v1.0\\powershell.exe")
        : "powershell",
    args: [...POWERSHELL_OPTIONS, WAKE_STATEMENTS[kind]],
    environment: builtinLaunchEnv(kind, context, platform),
  };
}

const POWERSHELL_OPTIONS = ["-NoProfile", "-ExecutionPolicy", "Bypass", "-Command"] as const;

function builtinLaunchEnv(
  kind: KnownAgent,
  context: LaunchContext,
  platform: NodeJS.Platform,
): BuiltinLaunchEnv {
  const { workingDirectory = "", boardFolderPath = "" } = context;
  const { inboxPath = "", packetPath = "", handoffPath = "" } = context;
  return {
    CORVANE_LAUNCH_WD: workingDirectory,
    CORVANE_LAUNCH_BOARD: boardFolderPath,
    CORVANE_LAUNCH_INBOX: inboxPath,
    CORVANE_LAUNCH_HANDOFF: handoffPath,
    CORVANE_LAUNCH_FALLBACK: boardFolderPath
      ? pathSyntaxOf(platform).join(boardFolderPath, "handoffs", "FOR-CLAUDE-NOW.md")
      : workingDirectory,
    // One line, with two blanks behind each path.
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

/**
 * The statements that PowerShell runs. Each list puts the prompt on the clipboard first, so that a
 * missing agent program never loses it. Boards store these texts: not a byte may change.
 */
const WAKE_STATEMENTS: Record<KnownAgent, string> = {
  // No further folder may be written: the board is never a folder that codex may change.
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

/** The window stays open when the statements have run. */
function inNewWindow(statements: readonly string[]): string {
  const options = ["-NoExit", ...POWERSHELL_OPTIONS].map(psLiteral).join(",");
  return `Start-Process powershell -ArgumentList ${options},${psLiteral(statements.join("; "))}`;
}

/** Opens the folder with the desktop's own program: the wake of people and custom agents. */
export function folderWakeCommand(folder: string): string {
  return psCommand(`Start-Process -LiteralPath ${psLiteral(folder)}`);
}

/** None of the statements holds a double quote. */
function psCommand(statements: string): string {
  return `powershell ${POWERSHELL_OPTIONS.join(" ")} "${statements}"`;
}

function psLiteral(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}
