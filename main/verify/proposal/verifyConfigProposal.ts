import { lstat, mkdir, realpath, stat } from "node:fs/promises";
import path from "node:path";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { textOrEmpty } from "../../../common/lib/json.js";
import type {
  ProposedCheck,
  ProposedConfigWritten,
  VerifyConfig,
  VerifyConfigProposal,
  VerifyConfigWriteResult,
  VerifyProposalNote,
} from "../../../common/verify/verifyProposal.js";
import { examFilePath } from "../../copies/examFiles.js";
import { isMissing } from "../../platform/heldFiles.js";
import { pathSyntaxOf } from "../../platform/paths.js";
import { createWholeFile, writeFileAtomic } from "../../platform/wholeFiles.js";
import { saysNoRepository } from "../../repository/git/answers.js";
import { namesIn } from "../../repository/git/lists.js";
import { askGit, OBSERVE_MAX_BUFFER } from "../../repository/git/runner.js";
import { topFolder } from "../../repository/git/topFolder.js";
import {
  listedPackages,
  packageProgram,
  readPackage,
  type SourcePackage,
} from "../../sources/packageManager.js";
import { PROJECT_FILES, pythonPathOf } from "../surroundings/pythonSources.js";
import { loadVerifyConfig, VERIFY_CONFIG_SCHEMA_VERSION } from "../verifyConfig.js";
import { choosePython, type Probe, probeProgram } from "./pythonChoice.js";
import { BRIEF_GIT, readVerifyCommitStatus } from "./verifyCommitStatus.js";
import { layOutVerifyConfig } from "./verifyConfigLayout.js";

/**
 * Proposes checks for a repository based on its files, and writes them to the file that isolated
 * copies read. It never commits.
 */

export async function proposeVerifyConfig(
  folder: string,
  platform: NodeJS.Platform = process.platform,
  probe: Probe = probeProgram,
): Promise<VerifyConfigProposal> {
  const status = await stat(folder).catch(() => null);
  if (!status?.isDirectory()) throw new Error(`there is no folder at ${folder}.`);
  const root = await resolveChecksRoot(folder);
  const [sourcePackage, project, existingPresent, problem, commit] = await Promise.all([
    readPackage(root),
    detectProjectMarkers(root),
    verifyConfigExists(root),
    loadVerifyConfig(root).then(() => null, errorMessageOf),
    readVerifyCommitStatus(root),
  ]);
  const notes: VerifyProposalNote[] = [];
  let python = platform === "win32" ? ["python"] : ["python3"];
  if (project.python && !project.usesUv) {
    if (platform === "win32") {
      const { command, found } = await choosePython(probe);
      python = command;
      if (found === false) notes.push("python_not_found");
    }
    notes.push("python_named_for_platform");
  }
  if (project.rust && !project.cargoLock && !(await ignores(root, "Cargo.lock"))) {
    notes.push("cargo_writes_lock");
  }
  const checks = [...checksOfScripts(sourcePackage), ...checksOfProject(project, python, platform)];
  const config = { version: VERIFY_CONFIG_SCHEMA_VERSION, checks };
  return {
    ...{ root, config, existingPresent, commit, notes },
    problem: existingPresent ? problem : null,
  };
}

/**
 * The folder from which runs read the file: the top of the repository, if the folder is in one. If
 * git fails, that must not count as "no repository", or the file would be written where no run
 * reads it.
 */
async function resolveChecksRoot(folder: string): Promise<string> {
  const answer = await topFolder(folder, BRIEF_GIT);
  if (answer.ok) return path.resolve(answer.value);
  if (saysNoRepository(answer)) return path.resolve(folder);
  if (answer.missing) {
    throw new Error(
      "git isn’t installed on this computer (or isn’t on PATH), so Ostrand can’t tell which folder runs read checks from.",
    );
  }
  if (answer.notStarted !== undefined) {
    throw new Error(`git couldn’t be started (${answer.notStarted}).`);
  }
  if (answer.timedOut) {
    throw new Error(
      "git didn’t answer in time, so Ostrand can’t tell which folder runs read checks from.",
    );
  }
  throw new Error(`git couldn’t read this folder: ${answer.detail}`);
}

// The checks

interface ScriptSpec {
  aliases: readonly string[];
  timeout_s: number;
  env?: Record<string, string>;
}

/** The build comes first: in projects with several packages, the others need what it makes. */
const VERIFY_SCRIPT_SPECS: readonly ScriptSpec[] = [
  { aliases: ["build"], timeout_s: 600 },
  { aliases: ["type-check", "typecheck", "check-types", "tsc", "check"], timeout_s: 300 },
  { aliases: ["lint"], timeout_s: 300 },
  // Some tests would wait for changes otherwise. Some builds take warnings for errors with it.
  { aliases: ["test", "test:unit"], timeout_s: 600, env: { CI: "true" } },
];

function checksOfScripts(project: SourcePackage): ProposedCheck[] {
  const runner = packageProgram(project);
  return VERIFY_SCRIPT_SPECS.flatMap(({ aliases, ...spec }) => {
    const name = aliases.find((alias) => isCheck(alias, project));
    if (name === undefined) return [];
    const options = optionsFor(textOrEmpty(project.scripts[name]));
    // Npm needs it, and pnpm would hand it on to the script.
    const separator = runner === "npm" && options.length > 0 ? ["--"] : [];
    return [{ name, command: [runner, "run", name, ...separator, ...options], ...spec }];
  });
}

/** What `npm init` writes for a project without tests. It always fails. */
const NPM_PLACEHOLDER = "Error: no test specified";

function isCheck(name: string, { scripts, packageJson }: SourcePackage): boolean {
  const script = textOrEmpty(scripts[name]);
  if (script.trim() === "" || script.includes(NPM_PLACEHOLDER)) return false;
  // Without ESLint, these install it or ask a question.
  const isWithout = !listedPackages(packageJson).includes("eslint");
  if (isWithout && /\b(?:expo|next) lint\b/.test(script)) return false;
  // Others mean by this name a formatter, or a program that they run by hand.
  const checksTypes = /^(?!.*--(?:watch|write|fix)\b).*\b(?:tsc|svelte-check|astro check)\b/;
  return name !== "check" || checksTypes.test(script);
}

/** Each stands without a value, since `=` can't go through cmd.exe. */
const SCRIPT_OPTIONS: readonly [script: RegExp, option: string][] = [
  // These wait for changes, also where `CI` is set.
  [/(?:^|\s)ng test\b/, "--no-watch"],
  [/(?:^|\s)(?:jest|react-scripts test)\s.*--watchAll\b/, "--no-watchAll"],
  // With the other option, failed tests would pass.
  [/(?:^|\s)(?:jest|react-scripts test)\s.*--watch(?!\S)/, "--no-watch"],
  [/(?:^|\s)vitest\s(?!.*--run\b)(?:.*\s)?(?:--watch|-w|watch|dev)(?!\S)/, "--run"],
  // These would mend a fault in the copy alone, and pass.
  [/(?:^|\s)(?:eslint\s.*--fix(?!\S)|vue-cli-service lint\b)/, "--no-fix"],
];

/** What lets a script end, and judge the work as it is. */
function optionsFor(script: string): string[] {
  const unquoted = script.replace(/"[^"]*"|'[^']*'/g, "");
  // Of several commands, the last one would get the option.
  if (/[&|;\n]/.test(unquoted)) return [];
  return SCRIPT_OPTIONS.flatMap(([part, option]) => (part.test(unquoted) ? [option] : []));
}

/** Copies hold committed files only, so nothing else counts. */
interface ProjectMarkers {
  /** A project of Python with tests. */
  python: boolean;
  usesUv: boolean;
  uvLock: boolean;
  /** Where the project's own packages lie, if Python doesn't look there by itself. */
  pythonPath: string[];
  go: boolean;
  rust: boolean;
  cargoLock: boolean;
}

async function detectProjectMarkers(root: string): Promise<ProjectMarkers> {
  const has = async (...names: string[]) => {
    const found = await Promise.all(
      names.map((name) => stat(path.join(root, name)).catch(() => null)),
    );
    return found.some((status) => status?.isFile() === true);
  };
  const [python, usesUv, go, rust, pythonPath, committed] = await Promise.all([
    has(...PROJECT_FILES),
    has("uv.lock"),
    has("go.mod"),
    has("Cargo.toml"),
    pythonPathOf(root),
    committedFiles(root),
  ]);
  const holds = (file: RegExp) => committed === null || committed.some((name) => file.test(name));
  return {
    ...{ python: python && holds(PYTHON_TEST), usesUv, uvLock: holds(/^uv\.lock$/), pythonPath },
    go: go && holds(/\.go$/),
    ...{ rust: rust && holds(/\.rs$/), cargoLock: holds(/^Cargo\.lock$/) },
  };
}

/** A project's settings decide which names pytest takes. If it finds none, the check says so. */
const PYTHON_TEST = /test.*\.py$/i;

/** The files that decide which checks can pass. Null if the folder is in no repository. */
async function committedFiles(root: string): Promise<string[] | null> {
  const files = ["uv.lock", "Cargo.lock", ...["py", "go", "rs"].map((end) => `:(glob)**/*.${end}`)];
  const answer = await askGit(root, ["ls-files", "-z", "--", ...files], {
    timeLimitMs: BRIEF_GIT.timeLimitMs,
    atMost: OBSERVE_MAX_BUFFER,
  });
  return answer.ok ? namesIn(answer.value) : null;
}

async function ignores(root: string, name: string): Promise<boolean> {
  return (await askGit(root, ["check-ignore", "--quiet", name], BRIEF_GIT)).ok;
}

/**
 * None of these commands may change a tracked file, because that would count as the agent's work.
 */
function checksOfProject(
  project: ProjectMarkers,
  python: readonly string[],
  platform: NodeJS.Platform,
): ProposedCheck[] {
  const checks: ProposedCheck[] = [];
  if (project.python) {
    const frozen = project.uvLock ? ["--frozen"] : [];
    const command = project.usesUv
      ? ["uv", "run", ...frozen, "pytest"]
      : [...python, "-m", "pytest"];
    const PYTHONPATH = project.pythonPath.join(pathSyntaxOf(platform).delimiter);
    const env = {
      PYTHONDONTWRITEBYTECODE: "1",
      // Uv installs the project into the copy. Elsewhere it may not be installed at all.
      ...(PYTHONPATH !== "" && !project.usesUv && { PYTHONPATH }),
    };
    checks.push({ name: "pytest", command, timeout_s: 600, env });
  }
  if (project.go) {
    checks.push(
      { name: "go vet", command: ["go", "vet", "./..."], timeout_s: 300 },
      { name: "go test", command: ["go", "test", "./..."], timeout_s: 600 },
    );
  }
  if (project.rust) {
    const locked = project.cargoLock ? ["--locked"] : [];
    const command = ["cargo", "test", "--workspace", ...locked];
    checks.push({ name: "cargo test", command, timeout_s: 600 });
  }
  return checks;
}

// The file

function verifyConfigExists(root: string): Promise<boolean> {
  return stat(examFilePath(root, "verify.json")).then(
    () => true,
    () => false,
  );
}

/**
 * Creates the proposal again before writing it, so that the page can't put anything into the file.
 */
export async function writeProposedVerifyConfig(
  folder: string,
  overwrite: boolean,
): Promise<ProposedConfigWritten> {
  const { root, config } = await proposeVerifyConfig(folder);
  if (config.checks.length === 0) {
    throw new Error(
      "nothing to write — no package.json scripts (test, type-check, lint, build), and no committed Python tests, Go code or Rust code beside pyproject.toml, setup.py or setup.cfg, go.mod or Cargo.toml in the top folder",
    );
  }
  const result = await writeVerifyConfig(root, config, overwrite);
  const commit = await readVerifyCommitStatus(root);
  return { ...result, checkCount: config.checks.length, root, commit };
}

async function writeVerifyConfig(
  workspacePath: string,
  config: VerifyConfig,
  overwrite: boolean,
): Promise<VerifyConfigWriteResult> {
  if (!path.isAbsolute(workspacePath)) {
    throw new Error(`writeVerifyConfig: workspacePath must be absolute: ${workspacePath}`);
  }
  const file = examFilePath(workspacePath, "verify.json");
  await assertContainedWrite(workspacePath, file);
  await mkdir(path.dirname(file), { recursive: true });
  const text = await layOutVerifyConfig(config, workspacePath);
  if (overwrite) {
    await writeFileAtomic(file, text);
    return { written: true, path: file };
  }
  return (await createWholeFile(file, text))
    ? { written: true, path: file }
    : { written: false, path: file, reason: "exists" };
}

/**
 * Prevents a link in place of the folder or the file from redirecting the write out of the
 * repository.
 */
async function assertContainedWrite(workspacePath: string, file: string): Promise<void> {
  const folder = path.dirname(file);
  const status = await linkStatus(folder);
  if (status) {
    if (!status.isDirectory()) {
      throw new Error(`writeVerifyConfig: ${folder} must be a real directory, not a symlink`);
    }
    const place = path.relative(await realpath(workspacePath), await realpath(folder));
    if (place !== ".corvane") {
      throw new Error(`writeVerifyConfig: ${folder} resolves outside the workspace`);
    }
  }
  if ((await linkStatus(file))?.isSymbolicLink()) {
    throw new Error(`writeVerifyConfig: ${file} is a symlink; refusing to write`);
  }
}

async function linkStatus(target: string) {
  return await lstat(target).catch((error) => {
    if (isMissing(error)) return null;
    throw error;
  });
}
