import path from "node:path";
import { joinWithAnd } from "../../common/lib/joinWithAnd.js";
import { commandInWords, type ToldCommand } from "../../common/repository/toldCommand.js";
import { namesInWords } from "../../common/verify/namesInWords.js";
import { hasFolder, isFullPath } from "../platform/findProgram.js";
import { needsCmd } from "./checkLaunch.js";
import type { CheckProgramLookup } from "./checkProgram.js";
import type { LinkedPackage } from "./elsewhere/linkedPackages.js";
import type { MissingSettings } from "./missing/missingSettings.js";
import type { MissingTool } from "./missing/missingTools.js";

/** Sentences for checks that gave no verdict. The companion program uses the same ones. */

type Platform = NodeJS.Platform;

const ENVIRONMENT_PROBLEM =
  "the verification command failed to launch — an environment/setup problem, not a failing test";

/** For every slip in how a command is written. */
export const HOW_TO_WRITE_COMMANDS =
  'Put each word of a command into quotes of its own, make a check of each command, and commit the file. In a folder, write ["npm", "--prefix", "backend", "test"] or ["sh", "-c", "cd backend && make test"].';

export function lookupProblem(
  check: string,
  program: string,
  lookup: Exclude<CheckProgramLookup, { kind: "found" }>,
  platform: Platform,
): string {
  if (lookup.kind === "in-run-copy") return inRunCopyProblem(check, program, lookup, platform);
  if (lookup.kind === "not-runnable") {
    if (needsCmd(program, platform)) {
      return `On Windows, ${program} can't be started with such arguments. Put the command into a script of package.json, and name that.`;
    }
    const why = lookup.folder
      ? "it is a folder, not a program"
      : platform === "win32"
        ? "Windows starts only a .com or .exe program this way"
        : "it is not marked executable for this user (chmod +x it, or name its interpreter first)";
    return `could not start check "${check}": ${lookup.path} is there, but ${why}, so the check did not run.`;
  }
  if (/\s/.test(program) && !isFullPath(program, platform)) {
    return `command not found: ${program} — ${HOW_TO_WRITE_COMMANDS}`;
  }
  if (hasFolder(program, platform)) {
    const where = isFullPath(program, platform) ? "" : " in the run’s copy";
    return `command not found: ${program} — there is no program at ${program}${where}, so the check did not run.`;
  }
  return `command not found: ${program} — no program by that name is on PATH for the desktop environment, so the check did not run. Ostrand looks on PATH only, never in the run’s copy; name a program in the repository with its folder (./gradlew).`;
}

function inRunCopyProblem(
  check: string,
  program: string,
  { entry, path }: { entry: string; path: string },
  platform: Platform,
): string {
  const folder = entry.replace(/^"(.*)"$/s, "$1").replace(/(?<![\\/])[\\/]+$/, "") || ".";
  const named = `${folder}${platform === "win32" ? "\\" : "/"}${program}`;
  return `could not start check "${check}": PATH entry "${entry}" is a relative folder, and read from the run’s copy, where the check runs, it has ${path}. Ostrand never runs a program from the run’s copy by PATH, and passing over it would run a different ${program} further on PATH, so the check did not run. Name the one in the repository with its folder in verify.json (${named}), or take "${entry}" off the check’s PATH.`;
}

export function relativePathProblem(check: string, entry: string): string {
  const what =
    entry === ""
      ? "an empty entry (or is set but empty), which means the folder the check runs in"
      : `"${entry}", a folder relative to where the check runs`;
  return `could not start check "${check}": the check’s PATH has ${what}, so a program the check starts by name could be one in the run’s copy, so the check did not run. Take it off PATH (verify.json’s env, or this computer’s PATH), and name a program in the repository with its folder (./gradlew).`;
}

export function cmdWouldRewriteProblem(check: string, program: string, path: string): string {
  return `could not start check "${check}": ${program} is at ${path}, and that path has a % or a quote in it, which cmd.exe would read as something else, so the check did not run. Put a folder without one first on PATH for ${program}.`;
}

export function startProblem(
  check: string,
  command: readonly [string, ...string[]],
  code: string,
): string {
  return code === "ENOENT"
    ? `command not found: ${command[0]} — it could not be started (ENOENT: the program, or the run’s copy, is no longer where it was), so the check did not run.`
    : `could not start check "${check}" (${code}): ${ENVIRONMENT_PROBLEM}. command: ${command.join(" ")}`;
}

const CMD_QUOTE_CHARS = 160;

/** `file` is a file with the tool's name at the top of the isolated copy. */
export function notRecognizedProblem(
  check: string,
  program: string,
  { tool, asWritten }: { tool: string; asWritten: boolean },
  file: string | null,
  output: string,
): string {
  const said = `(cmd.exe: ${output.trim().slice(0, CMD_QUOTE_CHARS)})`;
  if (asWritten) {
    return `command not found: ${program} — is it installed and on PATH for the desktop environment? ${said}`;
  }
  if (file !== null) {
    return `could not run check "${check}": cmd.exe could not find '${tool}': there is a ${file} at the top of the run’s copy, but a check never looks up a program by bare name in the folder it runs in. Write it with its folder: .\\${tool}. ${said}`;
  }
  return `could not run check "${check}": ${program} started, but cmd.exe could not find '${tool}', a program it runs — is it installed and on PATH for the desktop environment? This is not a test result. ${said}`;
}

/** With a sentence before it, this is short enough for the page to show the whole. */
const QUOTED_OUTPUT_CHARS = 1000;

/** For a check that started, but needs something that isn't installed. */
export function missingToolProblem(
  check: string,
  { name, install, pythons = [] }: MissingTool,
  output: string,
): string {
  const [what, lacked] =
    name === null
      ? ["the packages it needs aren’t installed", "them"]
      : [`${name}, which it needs, isn’t installed`, "it"];
  const where = pythons.length > 0 ? ` for ${joinWithAnd(pythons)}` : "";
  const advice =
    install !== null
      ? `${where ? "Run" : `The copy lacks ${lacked}: run`} ${commandInWords(install)}`
      : where
        ? "Install it there"
        : "Install it, or put it on PATH for the desktop environment";
  // Debian refuses to install into its own Python, and other environments can be the copy's alone.
  const orElse = where && ", or install the project into .venv in your own folder";
  // An agent can list a package or a version that nobody has published.
  const refused =
    install !== null && !where
      ? " If it fails because of what this task added, request changes."
      : "";
  return `could not run check "${check}": ${what}${where}. ${advice}${orElse}, then check again.${refused} This is not a test result.\n${endOf(output)}`;
}

/** For a check that failed, and may have needed a file that git leaves out of copies. */
export function missingSettingsHint({ name, repository, copy, command }: MissingSettings): string {
  const advice = command === null ? `copy it from ${repository} to ${copy}` : `run “${command}”`;
  return `This copy lacks ${name}, because git ignores it. If the check needs it, ${advice} and check again. The agent can read the file then, and checks use what it names, such as a database.`;
}

/** For a check that failed, and may have needed packages of a part of the project. */
export function missingPackagesHint(install: ToldCommand): string {
  return `This copy lacks packages. If the check needs them, run ${commandInWords(install)} and check again.`;
}

export function noTestsProblem(check: string, output: string): string {
  // Python's unittest says it in capitals, and finds tests by other names.
  const names = /\bno tests ran\b/.test(output)
    ? " Pytest takes only files called test_*.py or *_test.py, unless the project’s python_files names others."
    : "";
  return `could not run check "${check}": it found no tests to run.${names} This is not a test result.\n${endOf(output)}`;
}

/** For a check that passed, although the last of its suites has no tests. */
export function noTestsNote(check: string): string {
  return `${check} found no tests in its last part`;
}

/** Without the rest of a cut line, in which nobody could recognise a secret. */
function endOf(output: string): string {
  const text = output.trim();
  const end = text.slice(-QUOTED_OUTPUT_CHARS);
  return end === text ? text : end.replace(/^(?:.*\n|\S+)/, "");
}

/** For a check whose command names the operator's folder by its full path. */
export function ownFolderProblem(check: string, repository: string): string {
  return `could not run check "${check}": it names ${repository}. That is your own folder, so the check wouldn’t see this work. Each command runs at the top of the copy: in .corvane/verify.json, write “.” in place of that path, and commit the file. This is not a test result.`;
}

/** For a check that would load one of the project's own packages from the operator's folder. */
export function linkedPackageProblem(
  check: string,
  { name, from, links }: LinkedPackage,
  copy: string,
  install: string,
): string {
  // With a link in place, the installation would empty the operator's folder.
  return `could not run check "${check}": through a link in the copy, ${name} is loaded from ${from}. That is your own folder, so the check wouldn’t see this work. Run “${removal(links)}” in ${copy}, then “${install}”, then check again. This is not a test result.`;
}

/** For a check that would build or test other sources than the copy's. `copy` is null if git has the folder. */
export function buildElsewhereProblem(
  check: string,
  build: string,
  sources: string,
  copy: string | null,
): string {
  const problem = `could not run check "${check}": ${path.posix.join(build, "CMakeCache.txt")} leads CMake to ${sources}. That isn’t the copy, so the check wouldn’t see this work.`;
  if (path.isAbsolute(build)) {
    return `${problem} In .corvane/verify.json, name a folder in the copy, such as “build”. This is not a test result.`;
  }
  const advice =
    copy === null
      ? "In your own folder, take what CMake made out of the repository (“git rm -r --cached …”), name it in .gitignore, and commit both. Merge that into the copy"
      : `Delete ${build} in ${copy}`;
  return `${problem} ${advice}, run “cmake -S . -B ${shellWord(build)}” there, then check again. This is not a test result.`;
}

/** For a check that may have built there in a script. */
export function buildsElsewhereNote(builds: readonly string[]): string {
  return `CMake’s files in ${namesInWords(builds)} were committed, and lead to your own folder. If the checks build there, they didn’t see this work: take them out of the repository`;
}

/** For a check that builds or tests in a folder which git leaves out of copies. */
export function missingBuildProblem(check: string, build: string, copy: string): string {
  return `could not run check "${check}": CMake hasn’t set up ${build} in the copy yet. Run “cmake -S . -B ${shellWord(build)}” in ${copy}, then check again. This is not a test result.`;
}

/** For a check that installs packages where their folders are links to others. */
export function linkedInstallationProblem(
  check: string,
  links: readonly string[],
  copy: string,
): string {
  return `could not run check "${check}": packages are installed through a link out of the copy, and the check would delete them there. Run “${removal(links)}” in ${copy}, then check again. This is not a test result.`;
}

/** Removes links, and nothing that they lead to. */
function removal(links: readonly string[]): string {
  return [IS_WINDOWS ? "cmd /c rmdir" : "rm", ...links.map(shellWord)].join(" ");
}

const IS_WINDOWS = process.platform === "win32";

/** A path in the copy as a shell takes it. Agents can choose parts of its name. */
function shellWord(name: string): string {
  const place = IS_WINDOWS ? name.replaceAll("/", "\\") : name;
  if (/^[\w./\\@-]+$/.test(place)) return place;
  return IS_WINDOWS ? `"${place}"` : `'${place.replaceAll("'", "'\\''")}'`;
}

/** For a check that imported a file of the operator's folder although the copy has its own. */
export function importProblem(check: string, file: string): string {
  return `could not run check "${check}": Python imported ${file}. That is your own folder, so the check didn’t see this work. Let the check install the project into an environment of its own, as “uv run” and nox do. This is not a test result.`;
}

/** For a check that needed what a build made in the operator's folder. */
export function importNote(check: string, files: readonly string[]): string {
  return `${check} used ${namesInWords(files)} from your own folder, because git leaves that out of copies`;
}

/** For a check that imported a package as it was once installed. */
export function outdatedNote(
  check: string,
  { name, from }: { name: string; from: string },
  pythonPath: string,
): string {
  return `${check} imported ${name} from ${from} and not from the copy, so it didn’t see this work — give the check PYTHONPATH "${pythonPath}" in .corvane/verify.json`;
}

/** For a check whose tests may have opened the page of other work. */
export function usedServerNote(ports: readonly number[]): string {
  const used = `port${ports.length > 1 ? "s" : ""} ${joinWithAnd(ports.map(String))}`;
  return `while the checks ran, somebody used ${used}, where a server of your own folder or of another copy answers. If their tests use it, stop it and run them again, since they didn’t see this work`;
}

/** Keeps a caveat in sight. Beside a failure the window shows no others, and a pass hides them. */
export function caveatHint(kind: "pass" | "fail", caveat: string): string {
  return `Before you ${kind === "pass" ? "accept this work" : "send this work back"}: ${caveat}.`;
}

/** For a check that passed without the files of submodules. */
export function emptySubmodulesNote(names: readonly string[], fetch: ToldCommand): string {
  return `the copy lacks the files of ${namesInWords(names)}, because git leaves submodules empty there. If the checks need them, run ${commandInWords(fetch)} and check again`;
}

const MAY_STILL_RUN =
  "Ostrand stopped it and the processes it could find, but can’t confirm that every process it started has ended: some may still be running on this computer";

const STOPPED_HEADS = {
  timeout: `[timed out — ${MAY_STILL_RUN}.]`,
  cap: `[output exceeded the 8MB cap — ${MAY_STILL_RUN}. Tail follows.]`,
} as const;

export function stoppedProblem(reason: keyof typeof STOPPED_HEADS, output: string): string {
  return `${STOPPED_HEADS[reason]}\n${endOf(output)}`;
}

/** `atMost` is the longest limit that a check can have, in milliseconds too. */
export function timeLimitHint(check: { name: string; timeoutMs: number }, atMost: number): string {
  const [limit, most] = [check.timeoutMs, atMost].map((ms) => ms / 1000);
  return `${check.name} reached its time limit of ${limit} s. “timeout_s” in .corvane/verify.json sets it, up to ${most}. A change counts once you have committed it and the agent has worked on the task again.`;
}
