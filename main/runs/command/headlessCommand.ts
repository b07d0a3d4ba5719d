import path from "node:path";
import {
  isManagedRunAgent,
  type ManagedRunAgent,
  programOfSlug,
} from "../../../common/agents/agentPrograms.js";
import type { AgentEntry } from "../../../common/agents/agents.js";
import {
  type HeadlessPlaceholder,
  isHeadlessPlaceholder,
  normalizeHeadlessExecDecl,
} from "../../../common/agents/headlessExec.js";
import { assertWorkdirOutsideBoard, boardOverlap } from "../../agents/boardWorkdir.js";
import { codexPermissions } from "../../agents/codexPermissions.js";
import { CLAUDE_EVENTS } from "../claudeOutput.js";
import { claudeRules } from "./claudePermissions.js";
import type { OrderedCommands } from "./orderedCommands.js";
import { stagedPaths } from "./stagedTaskFiles.js";

/** A program and its arguments, each passed unchanged and never through a shell. */
export interface HeadlessCommand {
  cmd: string;
  args: string[];
  /** The program prints the events that `ClaudeOutput` reads. Otherwise it prints plain text. */
  printsEvents?: true;
  /** What the operator should know about how it runs, for the beginning of its output. */
  note?: string;
}

export interface HeadlessRunInput {
  /** The working folder of the run. */
  cwd: string;
  handoffPath: string;
  packetPath: string;
  boardFolderPath?: string;
  /** A folder with copies of the two files, for an agent that may edit them. */
  stageDir?: string;
  agentId: string;
  ordered: OrderedCommands;
}

/**
 * The program that an agent uses. The kind in its entry decides; the name counts only if there is
 * no entry.
 */
export function headlessKindOf(
  agent: string,
  entry: Pick<AgentEntry, "kind"> | null,
): ManagedRunAgent | null {
  const program = entry ? entry.kind : programOfSlug(agent.trim().toLowerCase());
  return program && isManagedRunAgent(program) ? program : null;
}

/** The program that a run starts. Null when the agent can't run without a window. */
export function programOfRun(
  agent: string,
  entry: Pick<AgentEntry, "kind" | "headlessExec"> | null,
): string | null {
  return normalizeHeadlessExecDecl(entry?.headlessExec)?.cmd ?? headlessKindOf(agent, entry);
}

/**
 * The command for a run. It doesn't depend on what is installed. Null when the agent can't run
 * without a window. Throws when the working folder would give the agent access to the board.
 */
export async function resolveHeadlessExec(
  agent: string,
  input: HeadlessRunInput,
  entry: Pick<AgentEntry, "kind" | "headlessExec"> | null,
): Promise<HeadlessCommand | null> {
  // Validated again, because agents can write to the file that contains the declaration.
  const declared = normalizeHeadlessExecDecl(entry?.headlessExec);
  if (declared) {
    const values: Record<HeadlessPlaceholder, string> = {
      "{cwd}": input.cwd,
      "{prompt}": wakePrompt(input.handoffPath, input.packetPath),
      "{handoffPath}": input.handoffPath,
      "{packetPath}": input.packetPath,
    };
    const args = declared.args.map((arg) => (isHeadlessPlaceholder(arg) ? values[arg] : arg));
    return { cmd: declared.cmd, args };
  }
  const kind = headlessKindOf(agent, entry);
  if (!kind) return null;
  if (input.boardFolderPath) {
    await assertWorkdirOutsideBoard(kind, input.cwd, input.boardFolderPath);
  }
  return await COMMANDS[kind](input);
}

/** Contains no quotes, which some shell on the way might interpret. */
export function wakePrompt(handoffPath: string, packetPath: string): string {
  return `Read the Ostrand handoff at ${handoffPath} and execute it. Work from the packet at ${packetPath}, not chat memory. When done, append your TAVRIN_SIGNAL to the packet; if you cannot write it, print the exact fenced TAVRIN_SIGNAL block to stdout and Ostrand will ingest it.`;
}

/**
 * In a supervised run nobody can approve tools, so those with which Claude Code returns its work
 * are allowed in advance.
 */
const CLAUDE_OPTIONS = [...CLAUDE_EVENTS, "--allowedTools", "mcp__corvane"];

const NO_CODEX_RULES = "--ignore-rules";

/**
 * In its own window, Codex runs a command outside its sandbox if a saved rule or its user allows it.
 * A setting can also have a model answer for him. Nobody watches a supervised run, so it has neither.
 */
const CODEX_STAYS_INSIDE = [NO_CODEX_RULES, "-c", "approval_policy='never'"];

/** Why a program refused the command for a run, if its output shows that it is too old for it. */
export function tooOldFor(output: string): string | null {
  return output.includes(`unexpected argument '${NO_CODEX_RULES}'`)
    ? "Codex 0.133 or newer is needed."
    : null;
}

const SANDBOX_SIGN = /^(?:exec\n|(warning: Codex.s .*needs access to create user namespaces))/m;

/**
 * Whether the system forbids Codex's sandbox. Codex says so before its first command, and undefined
 * means that neither is there yet. Later, a command may have printed these words.
 */
export function isSandboxForbidden(output: string): boolean | undefined {
  const sign = SANDBOX_SIGN.exec(output);
  return sign ? sign[1] !== undefined : undefined;
}

/**
 * Codex with further options. Before 0.164, it ignores settings in front of `exec` if others stand
 * behind it. So they only stand there where a board's own command has some already.
 */
export function withCodexOptions(
  command: HeadlessCommand,
  options: readonly string[],
): HeadlessCommand {
  const place = command.args[0] === "exec" ? 1 : 0;
  return { ...command, args: command.args.toSpliced(place, 0, ...options) };
}

/** The default command for each program that the console can supervise. */
const COMMANDS: Record<
  ManagedRunAgent,
  (input: HeadlessRunInput) => HeadlessCommand | Promise<HeadlessCommand>
> = {
  claude: (input) => ({
    ...promptCommand("claude", input, {
      staged: [
        ...["--permission-mode", "acceptEdits"],
        ...CLAUDE_OPTIONS,
        ...claudeRules(input.ordered),
      ],
      unstaged: [...boardGrant(input), ...CLAUDE_OPTIONS],
    }),
    printsEvents: true,
  }),
  codex: async ({ cwd, agentId, handoffPath, packetPath }) => {
    const permissions = await codexPermissions(cwd, agentId);
    const options = ["--skip-git-repo-check", ...CODEX_STAYS_INSIDE, ...permissions];
    const prompt = wakePrompt(handoffPath, packetPath);
    return { cmd: "codex", args: ["exec", "--cd", cwd, ...options, prompt] };
  },
  kimi: (input) => promptCommand("kimi", input),
};

/** For programs that take the prompt after `-p`, and further folders after `--add-dir`. */
function promptCommand(
  cmd: string,
  { cwd, handoffPath, packetPath, boardFolderPath, stageDir }: HeadlessRunInput,
  /** Further arguments, depending on whether the agent gets copies of the two files. */
  more: { staged: string[]; unstaged: string[] } = { staged: [], unstaged: [] },
): HeadlessCommand {
  const staged =
    stageDir && editsAllowed(boardFolderPath, [cwd, stageDir])
      ? stagedPaths(stageDir, handoffPath, packetPath)
      : null;
  if (stageDir && staged) {
    const prompt = wakePrompt(staged.handoff, staged.packet);
    return { cmd, args: ["--add-dir", stageDir, ...more.staged, "-p", prompt] };
  }
  return { cmd, args: [...more.unstaged, "-p", wakePrompt(handoffPath, packetPath)] };
}

/**
 * An agent that may edit without asking can also run commands that change files, in every folder it
 * has access to. So none of these folders may overlap the board. If the board isn't known, editing
 * isn't allowed.
 */
function editsAllowed(board: string | undefined, folders: readonly string[]): boolean {
  if (!board || folders.length === 0) return false;
  return folders.every((folder) => folder !== "" && !boardOverlap(folder, board));
}

/**
 * Gives an agent read access to the folders of its two files, but never to the board's top folder
 * or its record.
 */
function boardGrant(input: HeadlessRunInput): string[] {
  const { boardFolderPath: board, cwd } = input;
  if (!board || board === cwd) return [];
  const folders = new Set([input.handoffPath, input.packetPath].map((file) => path.dirname(file)));
  return [...folders].flatMap((folder) => {
    const [top] = path.relative(path.resolve(board), folder).split(path.sep);
    const withheld = folder === cwd || top === "" || top === ".tavrin";
    return withheld ? [] : ["--add-dir", folder];
  });
}
