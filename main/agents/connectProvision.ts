import {
  type ConnectorProblem,
  isConfirmedConnection,
  type ProvisionReport,
  provisionFailure,
} from "../../common/agents/connectStatus.js";
import { isJsonObject, type JsonValue, parseJson, textOfJson } from "../../common/lib/json.js";
import { pathSyntaxOf } from "../platform/paths.js";
import type { ProgramResult } from "../platform/processes.js";

/**
 * Prepares and interprets calls of the connection helper, a separate program that connects the
 * operator's coding tools to the board. This module has no side effects; `connectRunner.ts` uses
 * the disk and starts the program.
 */

/** The installer uses these names, and the helper looks for the other programs beside itself. */
export const BUNDLED_CONNECT_DIR = "connect";
export const PROVISIONER_EXE = "corvane-connect.exe";
const SERVER_EXE = "tavrin-mcp.exe";
const HOOK_DIR = "corvane-hook";
export const HOOK_EXE = "corvane-hook.exe";
const HOOK_CONTENTS = "_internal";
const HOOK_LIBRARY = "base_library.zip";
/** Matches the versioned runtime but not the stable-interface `python3.dll`. */
const HOOK_RUNTIME = /^python3\d+\.dll$/i;

/** The helper's name in a build without an installer. */
export const DEV_PROVISIONER = "corvane-connect";

/** The absolute paths of the installed programs. */
interface BundledConnect {
  provisioner: string;
  /** The tool server for agents, which the helper adds to every tool's settings. */
  serverCommand: string;
  hookProgram: string;
}

/** Undefined in a development build, which must not refer a tool to programs that don't exist. */
export function resolveBundledConnect(
  resourcesPath: string,
  isPackaged: boolean,
  platform: NodeJS.Platform = process.platform,
): BundledConnect | undefined {
  if (!isPackaged || !resourcesPath) return undefined;
  const inConnect = (...names: string[]) =>
    pathSyntaxOf(platform).join(resourcesPath, BUNDLED_CONNECT_DIR, ...names);
  return {
    provisioner: inConnect(PROVISIONER_EXE),
    serverCommand: inConnect(SERVER_EXE),
    hookProgram: inConnect(HOOK_DIR, HOOK_EXE),
  };
}

/** How `hookFolderMissing` examines the disk. Anything that can't be read counts as missing. */
export interface HookProbe {
  isFile(path: string): boolean;
  isDirectory(path: string): boolean;
  list(folder: string): string[];
}

/**
 * The missing parts of the guard program, relative to the connect folder. Without any one of them
 * the guard can't start, and so protects nobody.
 */
export function hookFolderMissing(
  hookProgram: string,
  probe: HookProbe,
  platform: NodeJS.Platform = process.platform,
): string[] {
  const { join, dirname, basename } = pathSyntaxOf(platform);
  const contents = join(dirname(hookProgram), HOOK_CONTENTS);
  const missing = probe.isFile(hookProgram) ? [] : [join(HOOK_DIR, basename(hookProgram))];
  if (!probe.isDirectory(contents)) return [...missing, join(HOOK_DIR, HOOK_CONTENTS)];
  const hasRuntime = probe
    .list(contents)
    .some((name) => HOOK_RUNTIME.test(name) && probe.isFile(join(contents, name)));
  if (!hasRuntime) missing.push(join(HOOK_DIR, HOOK_CONTENTS, "python3*.dll"));
  if (!probe.isFile(join(contents, HOOK_LIBRARY))) {
    missing.push(join(HOOK_DIR, HOOK_CONTENTS, HOOK_LIBRARY));
  }
  return missing;
}

/** The input for one run of the helper. */
export interface ProvisionJob {
  board: string;
  /** The project to connect. When absent, every tool is connected for the user. */
  repo?: string;
  targets?: string[];
  force?: boolean;
}

function buildProvisionArgs(
  { repo, board, targets = [], force }: ProvisionJob,
  serverCommand?: string,
): string[] {
  return [
    ...(repo ? ["--repo", repo] : []),
    ...["--board", board],
    ...["--profile", "agent"],
    ...(serverCommand ? ["--server-command", serverCommand] : []),
    ...(force === true ? ["--force"] : []),
    ...(targets.length > 0 ? ["--targets", targets.join(",")] : []),
  ];
}

type ProvisionInvocation =
  { command: string; args: string[]; source: "bundled" | "dev" } | { report: ProvisionReport };

/** The programs that were found on the disk. */
export interface FoundConnect {
  bundled?: BundledConnect;
  devProvisioner?: string;
  /** Installed programs that are missing. */
  missing: string[];
}

export function buildProvisionInvocation(
  { bundled, devProvisioner, missing }: FoundConnect,
  job: ProvisionJob,
): ProvisionInvocation {
  if (bundled && missing.length === 0) {
    const args = buildProvisionArgs(job, bundled.serverCommand);
    return { command: bundled.provisioner, args, source: "bundled" };
  }
  if (devProvisioner) {
    // A development build's helper finds the tool server itself.
    return { command: devProvisioner, args: buildProvisionArgs(job), source: "dev" };
  }
  return {
    report:
      missing.length > 0
        ? helperNotFound(missing.join(", "), { kind: "missing", files: missing.map(fileName) })
        : helperNotFound(`${DEV_PROVISIONER} is not on PATH`, {
            kind: "absent",
            files: [DEV_PROVISIONER],
          }),
  };
}

/** What to report as missing when an installed build can't find its resources. */
export const BUNDLED_PROGRAM_NAMES: readonly string[] = [PROVISIONER_EXE, SERVER_EXE];

function helperNotFound(what: string, connectorProblem: ConnectorProblem): ProvisionReport {
  return provisionFailure("unavailable", `connection helper not found: ${what}`, {
    connectorProblem,
  });
}

function fileName(path: string): string {
  return path.split(/[\\/]/).at(-1) ?? path;
}

const RAW_CAP = 4000;
/** The system refused to run an existing file. */
const BLOCKED_START_CODES = ["EACCES", "EPERM"];
/** The system couldn't start the file: an antivirus program blocked it, or it isn't a program. */
const UNSTARTABLE_START_CODES = ["UNKNOWN", "EFTYPE"];

/** Interprets the result of a run of the helper. */
export function reportOfRun(
  { end, stdout, stderr }: ProgramResult,
  command: string,
  source: "bundled" | "dev",
): ProvisionReport {
  if (end.kind === "exited" && end.code === 0) return parseProvisionReport(stdout.text, source);
  if (end.kind === "not-started") {
    if (end.code === "ENOENT") {
      return helperNotFound(command, { kind: "missing", files: [fileName(command)] });
    }
    const kind = BLOCKED_START_CODES.includes(end.code)
      ? "blocked"
      : UNSTARTABLE_START_CODES.includes(end.code) && "unstartable";
    if (kind) {
      return provisionFailure(
        source,
        `connection helper could not be run (${end.code}): ${command}`,
        { connectorProblem: { kind, files: [fileName(command)] } },
      );
    }
  }
  // The helper ran but failed, so the tools' settings may have changed.
  const raw = [stdout.text, stderr.text].filter(Boolean).join("\n").slice(0, RAW_CAP);
  return provisionFailure(source, stderr.text.trim() || failureOf(end), raw ? { raw } : {});
}

function failureOf(end: ProgramResult["end"]): string {
  switch (end.kind) {
    case "not-started":
      return end.error.message || "connect provisioner failed";
    case "exited":
      return `connect provisioner failed with exit code ${end.code}`;
    case "signal":
      return `connect provisioner was ended by ${end.signal}`;
    case "time-limit":
      return "connect provisioner did not finish in time and was stopped";
    case "too-long":
      return "connect provisioner printed too much and was stopped";
  }
}

export function parseProvisionReport(stdout: string, source: "bundled" | "dev"): ProvisionReport {
  const raw = stdout.slice(0, RAW_CAP);
  const answer = parseJson(stdout);
  if (answer === undefined) {
    return provisionFailure(source, "could not parse connect report as JSON", { raw });
  }
  if (!isJsonObject(answer) || !isJsonObject(answer.results)) {
    return provisionFailure(source, "connect report missing a results object", { raw });
  }
  const perAgent = Object.entries(answer.results).map(([agent, status]) => ({
    agent,
    status: textOfJson(status ?? null),
  }));
  const { chain_recorded, guard_via_helper, guard_did_not_start } = answer;
  const hookMissing = textsOf(guard_via_helper);
  const guardDidNotStart = guardProblemOf(guard_did_not_start);
  return {
    ok: perAgent.some(({ status }) => isConfirmedConnection(status)),
    source,
    perAgent,
    chainRecorded: typeof chain_recorded === "string" ? chain_recorded : null,
    ...(hookMissing && { hookMissing }),
    ...(guardDidNotStart && { guardDidNotStart }),
  };
}

function textsOf(value: JsonValue | undefined): string[] | undefined {
  if (!Array.isArray(value) || value.length === 0) return undefined;
  const texts = value.filter((item) => typeof item === "string");
  return texts.length === value.length ? texts : undefined;
}

function guardProblemOf(value: JsonValue | undefined): ProvisionReport["guardDidNotStart"] {
  if (!isJsonObject(value)) return undefined;
  const { program, detail } = value;
  if (typeof program !== "string" || typeof detail !== "string") return undefined;
  return program && detail ? { program, detail } : undefined;
}
