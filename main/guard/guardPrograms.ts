import { realpath, stat } from "node:fs/promises";
import {
  type HookProbe,
  hookFolderMissing,
  resolveBundledConnect,
} from "../agents/connectProvision.js";
import { type ApplicationPlace, nodeHookProbe } from "../agents/connectRunner.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { pathSyntaxOf, samePath } from "../platform/paths.js";
import { readRegularFile } from "../platform/regularFiles.js";

/** Access to the machine while the guard's setup is examined. Tests replace it. */
export interface GuardMachine {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  files: GuardFiles;
  /**
   * The time limit for examining another copy's program, since a network share may never respond.
   */
  lookTimeoutMs: number;
}

/** All of these reject with the file system's error. */
interface GuardFiles {
  readText(path: string): Promise<string>;
  isFile(path: string): Promise<boolean>;
  realpath(path: string): Promise<string>;
}

export const realGuardMachine: GuardMachine = {
  platform: process.platform,
  env: process.env,
  files: {
    readText: (path) => readRegularFile(path, "utf8"),
    isFile: async (path) => (await stat(path)).isFile(),
    realpath: (path) => realpath(path),
  },
  lookTimeoutMs: 2000,
};

/**
 * Which guard programs may be started. Anything that runs as the user can edit the settings that
 * name one. An installed build therefore starts only its own program, from its own path.
 */
export type GuardProgramPolicy =
  | { packaged: false }
  | {
      packaged: true;
      /** The application's own guard program. Null when its folder isn't known. */
      bundled: string | null;
      /**
       * The connection helper, which older entries name because the guard had no program of its
       * own.
       */
      earlier: string | null;
      /** Missing parts of the guard's program. */
      hookMissing: string[];
      /** Programs of earlier official installations. */
      upgradesFrom: string[];
    };

/**
 * Determined again for every check, because antivirus software can delete the guard's files at any
 * time.
 */
export function guardProgramPolicy(
  { isPackaged, resourcesPath }: ApplicationPlace,
  probe: HookProbe = nodeHookProbe,
  { platform, env }: Pick<GuardMachine, "platform" | "env"> = realGuardMachine,
): GuardProgramPolicy {
  if (!isPackaged) return { packaged: false };
  const connect = resolveBundledConnect(resourcesPath, true, platform);
  return {
    packaged: true,
    bundled: connect?.hookProgram ?? null,
    earlier: connect?.provisioner ?? null,
    hookMissing: connect ? hookFolderMissing(connect.hookProgram, probe, platform) : [],
    upgradesFrom: upgradePrograms(platform, env),
  };
}

function upgradePrograms(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  const data = env.LOCALAPPDATA?.trim() ?? "";
  if (platform !== "win32" || !/^[A-Za-z]:[\\/]/.test(data)) return [];
  return ["Quellan Ostrand", "Quellan Corvane"].flatMap((folder) => {
    const resources = pathSyntaxOf(platform).join(data, "Programs", folder, "resources");
    const connect = resolveBundledConnect(resources, true, platform);
    return connect ? [connect.provisioner, connect.hookProgram] : [];
  });
}

export type ProgramLook =
  | { kind: "found"; path: string }
  | { kind: "missing" }
  | { kind: "blocked"; code: string }
  /** The drive or share doesn't respond, so it isn't known whether the program exists. */
  | { kind: "unreachable" };

export async function lookAt(file: string, { files }: GuardMachine): Promise<ProgramLook> {
  try {
    return (await files.isFile(file)) ? { kind: "found", path: file } : { kind: "missing" };
  } catch (error) {
    const code = errorCodeOf(error);
    return code === "EACCES" || code === "EPERM" ? { kind: "blocked", code } : { kind: "missing" };
  }
}

/** Examines a program that may lie on a disconnected drive. */
export async function lookAtCopy(file: string, machine: GuardMachine): Promise<ProgramLook> {
  const look = async (): Promise<ProgramLook> => {
    const seen = await lookAt(file, machine);
    const { root } = pathSyntaxOf(machine.platform).parse(file);
    if (seen.kind !== "missing" || !root) return seen;
    return machine.files.isFile(root).then(
      () => seen,
      () => ({ kind: "unreachable" }),
    );
  };
  let timer: NodeJS.Timeout | undefined;
  const tooLate = new Promise<ProgramLook>((resolve) => {
    timer = setTimeout(() => resolve({ kind: "unreachable" }), machine.lookTimeoutMs);
  });
  return Promise.race([look(), tooLate]).finally(() => clearTimeout(timer));
}

/** Finds a development build's script, which may be a bare name on the search path. */
export async function lookForDevProgram(
  program: string,
  machine: GuardMachine,
): Promise<ProgramLook> {
  const { platform, env } = machine;
  const { delimiter, isAbsolute, join } = pathSyntaxOf(platform);
  if (isAbsolute(program)) return lookAt(program, machine);
  const name = platform === "win32" && !/\.exe$/i.test(program) ? `${program}.exe` : program;
  // Relative entries would depend on the current folder, which differs from the agent's.
  const folders = (env.PATH ?? env.Path ?? "")
    .split(delimiter)
    .filter((folder) => isAbsolute(folder));
  for (const folder of folders) {
    const look = await lookAt(join(folder, name), machine);
    if (look.kind === "found") return look;
  }
  return { kind: "missing" };
}

/**
 * Resolves links, because a board can be opened through another path than the one used to connect
 * it.
 */
export async function sameRealPath(
  a: string,
  b: string,
  { platform, files }: GuardMachine,
): Promise<boolean> {
  if (samePath(a, b, platform)) return true;
  try {
    const [realA, realB] = await Promise.all([files.realpath(a), files.realpath(b)]);
    return samePath(realA, realB, platform);
  } catch {
    return false;
  }
}
