/*
 * Turns the settings file and the state of the disk into one GuardSetup value. readGuardSetup
 * reads the settings, picks one hook entry with chooseGuard, parses its command in readForm and
 * lets findOwnProgram compare the program with this installation's own paths. An outdated form or
 * dead entries don't end the examination: they travel along and are reported only after program
 * and board have proved right. The GuardMachine passed from step to step supplies the platform,
 * the environment and the file access, so a simulated one can replace the real one.
 */
import { homedir } from "node:os";
import path from "node:path";
import type { GuardSetup } from "../../common/guard/guardStatus.js";
import { brokenJsonLine } from "../../common/lib/brokenJsonLine.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject, type JsonObject, parseJson } from "../../common/lib/json.js";
import { settingsFolderOf } from "../agents/settingsFolders.js";
import { errorCodeOf, isMissing } from "../platform/heldFiles.js";
import { pathSyntaxOf } from "../platform/paths.js";
import {
  fileNameOf,
  type GuardHookCommand,
  guardProgramName,
  isFullyQualified,
  isHookProgram,
  launcherIn,
  olderRailCommand,
  parseGuardHookCommand,
  programPathProblem,
  railGuardCommand,
  recordPathProblem,
  userFolderCause,
} from "./guardHookCommand.js";
import { findGuardHooks, type GuardHookFound } from "./guardHooks.js";
import { guardCover, guardsMeet, matcherCoversShell } from "./guardMatchers.js";
import {
  type GuardMachine,
  type GuardProgramPolicy,
  lookAt,
  lookAtCopy,
  lookForDevProgram,
  type ProgramLook,
  realGuardMachine,
  sameRealPath,
} from "./guardPrograms.js";

/** The settings file in which Connect installs the guard. */
export function claudeSettingsPath(home = homedir()): string {
  return path.join(settingsFolderOf("claude", home), "settings.json");
}

interface GuardSetupInput {
  settingsPath: string;
  /** The connected board. */
  board: string | null;
  programs: GuardProgramPolicy;
  machine?: GuardMachine;
}

/**
 * Examines whether this application's guard is set up for the connected board, with a program that
 * may be started and a command that every shell reads in the same way. Starts and changes nothing
 * and never rejects: errors are states too. The checks are ordered by importance.
 */
export async function readGuardSetup({
  settingsPath,
  board,
  programs,
  machine = realGuardMachine,
}: GuardSetupInput): Promise<GuardSetup> {
  const { platform } = machine;
  // Checked first, because Connect would write the same unusable path again.
  const unusable =
    programs.packaged && programs.bundled && programPathUnusable(programs.bundled, machine);
  if (unusable) return unusable;
  if (!board) return { state: "no-record" };
  const problem = recordPathProblem(board, platform);
  if (problem) return { state: "record-path-unusable", board, problem };
  // Claude Code then reads other settings in each project.
  if (!isFullyQualified(settingsPath, platform)) {
    return { state: "other-config", configDir: pathSyntaxOf(platform).dirname(settingsPath) };
  }

  const settings = await readSettings(settingsPath, machine);
  if (isState(settings)) return settings;
  // Only the JSON value true counts. This comes before the search for hooks, so it is reported
  // even when no guard is installed.
  if (settings.content.disableAllHooks === true) return { state: "hooks-off", settingsPath };

  const guard = await chooseGuard(findGuardHooks(settings.content), machine);
  if (isState(guard)) return guard;
  const context = { board, programs, machine };
  const form = await readForm(guard.hook.command, context);
  if (isState(form)) return form;
  const { exe, board: hookBoard } = form.command;
  // Relative paths must be ruled out here, before findOwnProgram looks at the disk.
  const detail = partialPath(form.command, platform) ?? entryProblem(guard.hook);
  if (detail) return { state: "unrecognised", detail };

  const own = await findOwnProgram(form, context);
  if (isState(own)) return own;
  if (own.look.kind === "blocked") {
    return { state: "program-blocked", program: exe, detail: own.look.code };
  }
  if (own.look.kind !== "found") return { state: "program-missing", program: exe };
  // May differ from exe: for a bare name in a development build, it is the file found on the
  // search path.
  const program = own.look.path;

  // hookBoard is null when the command has no --board. Real paths are compared, so a link to the
  // board folder matches too, but the state names the folder as the command wrote it.
  if (!hookBoard || !(await sameRealPath(hookBoard, board, machine))) {
    return { state: "other-record", hookBoard };
  }
  // Comes after the board check, so an outdated command for another board is reported as
  // other-record.
  const outdated = own.outdated;
  if (outdated) return { state: "older-form", program, board: hookBoard, ...outdated };
  if (guard.dead.length > 0) {
    return { state: "stale-entry", program, board: hookBoard, dead: guard.dead };
  }
  const { multiplexed } = form.command;
  return {
    state: "configured",
    program,
    multiplexed,
    board: hookBoard,
    ...(own.viaHelper && { viaHelper: own.viaHelper }),
  };
}

/** Each check returns either the final state or the input for the next check. */
function isState(step: GuardSetup | object): step is GuardSetup {
  // Relies on no intermediate result having a member named state. The result of a new step must
  // keep to this, or it would end the examination early.
  return "state" in step;
}

interface SetupContext {
  board: string;
  programs: GuardProgramPolicy;
  machine: GuardMachine;
}

function programPathUnusable(program: string, machine: GuardMachine): GuardSetup | undefined {
  const problem = programPathProblem(program, machine.platform);
  if (!problem) return undefined;
  const userFolder = userFolderCause(program, machine.platform, machine.env);
  return { state: "program-path-unusable", program, problem, userFolder };
}

async function readSettings(
  settingsPath: string,
  { files }: GuardMachine,
): Promise<GuardSetup | { content: JsonObject }> {
  let text: string;
  try {
    text = await files.readText(settingsPath);
  } catch (error) {
    if (isMissing(error)) return { state: "not-installed" };
    const message = errorMessageOf(error);
    return { state: "unreadable", detail: errorCodeOf(error) || message };
  }
  // An empty file counts as a missing one.
  if (text === "") return { state: "not-installed" };
  const content = parseJson(text);
  if (content === undefined) {
    const detail = `${settingsPath}: not valid JSON in line ${brokenJsonLine(text)}`;
    // Claude Code accepts a byte-order mark, but other programs don't.
    return { state: "unreadable", detail, ...(!text.startsWith("\ufeff") && { ignored: true }) };
  }
  // The content is wrapped, because isState only looks for a member named state, which a settings
  // file could contain itself.
  return isJsonObject(content)
    ? { content }
    : { state: "unreadable", detail: "the settings file is not a JSON object" };
}

// Which entry is the guard

/**
 * Chooses the entry to examine. Also returns the programs of other entries whose copies no longer
 * exist.
 */
async function chooseGuard(
  found: readonly GuardHookFound[],
  machine: GuardMachine,
): Promise<GuardSetup | { hook: GuardHookFound; dead: string[] }> {
  const commands = [...new Set(found.map(({ command }) => command))];
  const guards = await Promise.all(
    commands.map(async (command) => {
      const program = guardProgramName(command, machine.platform);
      // A lone command isn't treated as dead, so its missing program is reported by the later
      // checks. Bare names and relative paths aren't looked up here, and only the kind missing
      // counts: a program on an unreachable drive is still a running guard.
      const dead =
        commands.length > 1 &&
        isFullyQualified(program, machine.platform) &&
        (await lookAtCopy(program, machine)).kind === "missing";
      const same = found.filter((hook) => hook.command === command);
      // The matchers of one command are combined, so an entry for Bash and another for PowerShell
      // count as one guard that covers both.
      return { program, dead, same, cover: guardCover(same.map(({ matcher }) => matcher)) };
    }),
  );
  const running = guards.filter(({ dead }) => !dead);
  if (running.length > 1) {
    // guardsMeet can answer true, false or, if undecided, undefined, so the answers are kept as a
    // list and searched for each value below.
    const meetings = (guard: (typeof running)[number]) =>
      running.filter((other) => other !== guard).map(({ cover }) => guardsMeet(guard.cover, cover));
    // With three guards of which two meet, only those two are named.
    const met = running.filter((guard) => meetings(guard).includes(true));
    if (met.length > 0) {
      return { state: "two-guards", programs: met.map(({ program }) => program) };
    }
    const undecided = running.some((guard) => meetings(guard).includes(undefined));
    return {
      state: undecided ? "overlap-unknown" : "split-guards",
      guards: running.map(({ program, cover }) => ({ program, matchers: cover.matchers })),
    };
  }
  // If every copy is gone, the first one is still examined, so the result isn't not-installed.
  const hook = (running[0] ?? guards[0])?.same[0];
  if (!hook) return { state: "not-installed" };
  // Dead entries are stale only beside one running guard. With none running, the chosen hook is
  // itself one of them.
  const dead = running.length === 1 ? guards.filter((guard) => guard.dead) : [];
  return { hook, dead: dead.map(({ program }) => program) };
}

// What the entry says

/** Why the command has to be written again. */
interface Outdated {
  detail: string;
  cause: "shell" | "connect-program";
}

interface GuardForm {
  command: GuardHookCommand;
  outdated?: Outdated;
}

const OLDER_FORM_WIN32 =
  "it starts with a quote, so PowerShell reads it as text and never starts it";
const OLDER_FORM_POSIX =
  'sh changes $ ` " and \\ inside its double quotes, so it can start another program or save to another folder';
const OLDER_FORM_CONNECT =
  "it starts the guard through the connection helper, which unpacks itself before every check";

/**
 * Decides whether the command has the current form, an outdated one or none that is recognised. An
 * outdated form keeps its parsed command, so that the program and board in it are still checked.
 */
async function readForm(text: string, context: SetupContext): Promise<GuardSetup | GuardForm> {
  const { machine, programs } = context;
  const { platform } = machine;
  const command = parseGuardHookCommand(text, platform);
  const older = olderRailCommand(text);

  // The parser can accept a leading quote on Windows, so this form has to be caught before the
  // plain success below. It counts as outdated only if olderRailCommand knows it too.
  if (command && platform === "win32" && /^[ \t]*"/.test(text)) {
    return older
      ? { command, outdated: { detail: OLDER_FORM_WIN32, cause: "shell" } }
      : unrecognised(
          `the guard’s command starts with a quote, so PowerShell would never start it: ${shown(text)}`,
        );
  }
  if (command) return { command };
  if (older && platform !== "win32") {
    const program = older.multiplexed ? older.exe : null;
    // The older form counts as outdated only if the current form can express the same program and
    // board; null means that it can't.
    if (railGuardCommand(program, older.board ?? "", platform) !== null) {
      return { command: older, outdated: { detail: OLDER_FORM_POSIX, cause: "shell" } };
    }
  }
  if (!programs.packaged && older?.multiplexed) {
    const unusable = programPathUnusable(older.exe, machine);
    if (unusable) return unusable;
  }
  const launcher = launcherIn(text, platform);
  return launcher
    ? otherCopy(launcher, context)
    : unrecognised(`the guard runs a command Ostrand does not write: ${shown(text)}`);
}

function unrecognised(detail: string): GuardSetup {
  return { state: "unrecognised", detail };
}

/** Shortens text from the settings file, which anybody may have written. */
function shown(text: string): string {
  return text.slice(0, 300);
}

/**
 * Finds a relative path, which would mean another place in each project. Such a path is never
 * examined or started.
 */
function partialPath(
  { exe, board }: GuardHookCommand,
  platform: NodeJS.Platform,
): string | undefined {
  // A bare file name passes, because it contains no folder; tools\x.exe doesn't.
  if (fileNameOf(exe) !== exe && !isFullyQualified(exe, platform)) {
    return `the guard’s program is not a full path: ${shown(exe)}`;
  }
  if (board !== null && !isFullyQualified(board, platform)) {
    return `the guard’s record folder is not a full path: ${shown(board)}`;
  }
  return undefined;
}

/** The guard's own time limits are based on this value. */
export const GUARD_HOOK_TIMEOUT_SECONDS = 20;

/** How the entry differs from what Connect writes. Any additional member could weaken the guard. */
function entryProblem({ entry, matcher }: GuardHookFound): string | undefined {
  if (!matcherCoversShell(matcher)) {
    return `the guard is not set to see every shell command (matcher ${JSON.stringify(matcher)})`;
  }
  // Everything not named here ends up in more, so a member that Connect starts to write must be
  // added to this list.
  const { type, command, timeout, ...more } = entry;
  if (type !== "command") {
    const said = type === undefined ? "no type" : `type ${JSON.stringify(type)}`;
    return `the guard entry is not a command hook (${said})`;
  }
  if (timeout === undefined) {
    return "the guard has no time limit of its own; Ostrand sets 20 seconds";
  }
  if (timeout !== GUARD_HOOK_TIMEOUT_SECONDS) {
    // The text "20" also differs from the number. JSON.stringify keeps its quotes, so the message
    // shows the difference.
    const said =
      typeof timeout === "number"
        ? `${timeout} second${timeout === 1 ? "" : "s"}`
        : JSON.stringify(timeout);
    return `the guard’s time limit is ${said}; Ostrand sets 20`;
  }
  const extra = Object.keys(more);
  return extra.length > 0
    ? `the guard entry has settings Ostrand does not write: ${extra.join(", ")}`
    : undefined;
}

// Whose program it is

interface OwnProgram {
  look: ProgramLook;
  outdated?: Outdated;
  /**
   * The missing parts of the hook program, for which the helper stands in.
   */
  viaHelper?: string[];
}

/**
 * The file name isn't enough reason to start a program. An installed build recognises its own by
 * their full paths.
 */
async function findOwnProgram(
  { command, outdated }: GuardForm,
  context: SetupContext,
): Promise<GuardSetup | OwnProgram> {
  const { programs, machine } = context;
  const { exe, multiplexed } = command;
  if (!programs.packaged) return { look: await lookForDevProgram(exe, machine), outdated };

  const { bundled, earlier, hookMissing, upgradesFrom } = programs;
  // A bare name can't be matched with an own path, so in an installed build it ends as a foreign
  // program or another copy.
  const isPath = pathSyntaxOf(machine.platform).isAbsolute(exe);
  // True if exe is the given program and the command has the right form for it: the hook program
  // is started directly, the helper with its hook subcommand. The cheap comparisons come before
  // the file access in sameRealPath.
  const names = async (own: string | null): Promise<boolean> =>
    own !== null &&
    isPath &&
    multiplexed === !isHookProgram(own) &&
    (await sameRealPath(exe, own, machine));

  if (bundled && (await names(bundled))) {
    return hookMissing.length > 0
      ? { state: "program-missing", program: bundled, missing: hookMissing }
      : { look: await lookAt(bundled, machine), outdated };
  }
  if (earlier && !isHookProgram(earlier) && (await names(earlier))) {
    const look = await lookAt(earlier, machine);
    if (outdated) return { look, outdated };
    // With parts of the hook program missing, the helper is accepted. Otherwise the hook program
    // could be started directly, so the command counts as outdated.
    return hookMissing.length > 0
      ? { look, viaHelper: hookMissing }
      : { look, outdated: { detail: OLDER_FORM_CONNECT, cause: "connect-program" } };
  }
  const upgrades = await Promise.all(
    upgradesFrom.map((program) => isPath && sameRealPath(exe, program, machine)),
  );
  // Connect replaces the guard of an earlier installation, but not that of another copy.
  return bundled === null || upgrades.includes(true)
    ? { state: "foreign-program", program: exe }
    : otherCopy(exe, context);
}

/**
 * readForm passes a launcher that partialPath hasn't checked, so the path is tested here before
 * anything is looked up. Only a program known to be missing is reported as such; a blocked or
 * unreachable one still counts as another copy.
 */
async function otherCopy(
  program: string,
  { board, programs, machine }: SetupContext,
): Promise<GuardSetup> {
  const look = isFullyQualified(program, machine.platform)
    ? await lookAtCopy(program, machine)
    : undefined;
  if (look?.kind === "missing") return { state: "program-missing", program, elsewhere: true };
  return {
    state: "other-copy",
    program,
    helper: programs.packaged ? programs.earlier : null,
    board,
    ...(look?.kind === "unreachable" && { unreachable: true }),
  };
}
