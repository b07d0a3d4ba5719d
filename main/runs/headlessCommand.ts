import path from "node:path";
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

/** The agent programs whose commands are the console's own. */
export type HeadlessKind = "codex" | "claude" | "kimi";

const KIND_BY_NAME: ReadonlyMap<string, HeadlessKind> = new Map([
  ["codex", "codex"],
  ["claude", "claude"],
  ["claude-code", "claude"],
  ["kimi", "kimi"],
]);

/**
 * Which program an agent runs: its entry's kind decides, whatever its name says. Only without an
 * entry does the name.
 */
export function headlessKindOf(
  agent: string,
  entry: Pick<AgentEntry, "kind"> | null,
): HeadlessKind | null {
  if (!entry) return KIND_BY_NAME.get(agent.trim().toLowerCase()) ?? null;
  const { kind } = entry;
  return kind === "codex" || kind === "claude" || kind === "kimi" ? kind : null;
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
  return kind && (await builtInCommand(kind, input));
}

/** Holds no quote, so that no shell on the way can end it early. */
export function wakePrompt(handoffPath: string, packetPath: string): string {
  return `Read the Ostrand handoff at ${handoffPath} and execute it. Work from the packet at ${packetPath}, not chat memory. When done, append your TAVRIN_SIGNAL to the packet; if you cannot write it, print the exact fenced TAVRIN_SIGNAL block to stdout and Ostrand will ingest it.`;
}

async function builtInCommand(
  kind: HeadlessKind,
  input: HeadlessRunInput,
): Promise<HeadlessCommand> {
  const { cwd, handoffPath, packetPath, boardFolderPath, stageDir } = input;
  if (kind !== "claude" && boardFolderPath) {
    await assertWorkdirOutsideBoard(kind, cwd, boardFolderPath);
  }
  const prompt = wakePrompt(handoffPath, packetPath);
  if (kind === "codex") {
    const sandbox = ["--skip-git-repo-check", "--sandbox", "workspace-write"];
    return { cmd: "codex", args: ["exec", "--cd", cwd, ...sandbox, prompt] };
  }

  const staged =
    stageDir && editsAllowed(boardFolderPath, [cwd, stageDir])
      ? stagedPaths(stageDir, handoffPath, packetPath)
      : null;
  if (stageDir && staged) {
    const mayEdit = kind === "claude" ? ["--permission-mode", "acceptEdits"] : [];
    const stagedPrompt = wakePrompt(staged.handoff, staged.packet);
    return { cmd: kind, args: ["--add-dir", stageDir, ...mayEdit, "-p", stagedPrompt] };
  }
  const readable = kind === "claude" ? boardGrant(input) : [];
  return { cmd: kind, args: [...readable, "-p", prompt] };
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
