import path from "node:path";
import {
  isManagedRunAgent,
  type ManagedRunAgent,
  programOfSlug,
} from "../../common/agents/agentPrograms.js";
import type { AgentEntry } from "../../common/agents/agents.js";
import {
  type HeadlessPlaceholder,
  isHeadlessPlaceholder,
  normalizeHeadlessExecDecl,
} from "../../common/agents/headlessExec.js";
import { assertWorkdirOutsideBoard, boardOverlap } from "../agents/boardWorkdir.js";
import { stagedPaths } from "./stagedTaskFiles.js";

/** One program and its arguments, each passed as it stands. Never a text for a shell. */
export interface HeadlessCommand {
  cmd: string;
  args: string[];
}

export interface HeadlessRunInput {
  /** The run's working folder. */
  cwd: string;
  handoffPath: string;
  packetPath: string;
  boardFolderPath?: string;
  /** Holds copies of the two files, for an agent that may edit. */
  stageDir?: string;
}

/**
 * Which program an agent runs: its entry's kind decides, whatever its name says. Only without an
 * entry does the name.
 */
export function headlessKindOf(
  agent: string,
  entry: Pick<AgentEntry, "kind"> | null,
): ManagedRunAgent | null {
  const program = entry ? entry.kind : programOfSlug(agent.trim().toLowerCase());
  return program && isManagedRunAgent(program) ? program : null;
}

/**
 * The command of a run, without a look at what is installed: the same inputs give the same command
 * on every machine. Null when the agent can't run headless; a working folder that would bring the
 * agent near the board is refused.
 */
export async function resolveHeadlessExec(
  agent: string,
  input: HeadlessRunInput,
  entry: Pick<AgentEntry, "kind" | "headlessExec"> | null,
): Promise<HeadlessCommand | null> {
  // Checked again here: the declaration comes from a file that agents can write.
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
  return COMMANDS[kind](input);
}

/** Holds no quote, so that no shell on the way can end it early. */
export function wakePrompt(handoffPath: string, packetPath: string): string {
  return `Read the Ostrand handoff at ${handoffPath} and execute it. Work from the packet at ${packetPath}, not chat memory. When done, append your TAVRIN_SIGNAL to the packet; if you cannot write it, print the exact fenced TAVRIN_SIGNAL block to stdout and Ostrand will ingest it.`;
}

/** Nobody is there to allow the tools through which Claude Code returns its work. */
const OWN_TOOLS = ["--allowedTools", "mcp__corvane"];

/** The console's own command for each program that it can supervise. */
const COMMANDS: Record<ManagedRunAgent, (input: HeadlessRunInput) => HeadlessCommand> = {
  claude: (input) =>
    promptCommand("claude", input, {
      staged: ["--permission-mode", "acceptEdits", ...OWN_TOOLS],
      unstaged: [...boardGrant(input), ...OWN_TOOLS],
    }),
  codex: ({ cwd, handoffPath, packetPath }) => {
    const sandbox = ["--skip-git-repo-check", "--sandbox", "workspace-write"];
    const prompt = wakePrompt(handoffPath, packetPath);
    return { cmd: "codex", args: ["exec", "--cd", cwd, ...sandbox, prompt] };
  },
  kimi: (input) => promptCommand("kimi", input),
};

/** For programs that take the prompt behind `-p`, and further folders behind `--add-dir`. */
function promptCommand(
  cmd: string,
  { cwd, handoffPath, packetPath, boardFolderPath, stageDir }: HeadlessRunInput,
  /** What the program also gets with copies of the two files, and without them. */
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
 * An agent that accepts its own edits also runs file-changing commands unasked, in every folder it
 * gets. So all of them must lie apart from the board, and an unknown board is never assumed to.
 */
function editsAllowed(board: string | undefined, folders: readonly string[]): boolean {
  if (!board || folders.length === 0) return false;
  return folders.every((folder) => folder !== "" && !boardOverlap(folder, board));
}

/** Lets an agent read its two files on the board, but never the board's root or its record. */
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
