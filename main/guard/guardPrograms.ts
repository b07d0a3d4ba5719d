import { realpath, stat } from "node:fs/promises";
import {
  type HookProbe,
  hookFolderMissing,
  resolveBundledConnect,
} from "../agents/connectProvision.js";
import { type ApplicationPlace, nodeHookProbe } from "../agents/connectRunner.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { pathSyntaxOf } from "../platform/paths.js";
import { readRegularFile } from "../platform/regularFiles.js";

/** The machine as the guard's set-up is read on it. */
export interface GuardMachine {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  files: GuardFiles;
  /** How long one look at another copy's program may take: a stalled share answers never. */
  lookTimeoutMs: number;
}

/** Each fails with the file system's error. */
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
 * Which guard programs may be started. The settings that name one are the user's, and anything that
 * runs as the user can edit them: an installed build starts only its own, from its own paths.
 */
export type GuardProgramPolicy =
  | { packaged: false }
  | {
      packaged: true;
      /** The application's own guard program; null when it can't say where its resources are. */
      bundled: string | null;
      /** The connection helper, which entries named before there was a program for the guard. */
      earlier: string | null;
      /** Parts that the guard's own program lacks. */
      hookMissing: string[];
      /** Programs of earlier official installs. */
      upgradesFrom: string[];
    };

/** Made afresh for every read: antivirus software can empty the guard's folder at any time. */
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
  /** Its drive or share doesn't answer, so nobody can say that it is gone. */
  | { kind: "unreachable" };

export async function lookAt(file: string, { files }: GuardMachine): Promise<ProgramLook> {
  try {
    return (await files.isFile(file)) ? { kind: "found", path: file } : { kind: "missing" };
  } catch (error) {
    const code = errorCodeOf(error);
    return code === "EACCES" || code === "EPERM" ? { kind: "blocked", code } : { kind: "missing" };
  }
}

/** A look at a program that may lie on a drive which is away. */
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

/** A bare name is the console script on the search path, which no shim can stand in for. */
export async function lookForDevProgram(
  program: string,
  machine: GuardMachine,
): Promise<ProgramLook> {
  const { platform, env } = machine;
  const { delimiter, isAbsolute, join } = pathSyntaxOf(platform);
  if (isAbsolute(program)) return lookAt(program, machine);
  const name = platform === "win32" && !/\.exe$/i.test(program) ? `${program}.exe` : program;
  // A relative folder would be read from here, not from where the agent runs.
  const folders = (env.PATH ?? env.Path ?? "")
    .split(delimiter)
    .filter((folder) => isAbsolute(folder));
  for (const folder of folders) {
    const look = await lookAt(join(folder, name), machine);
    if (look.kind === "found") return look;
  }
  return { kind: "missing" };
}

/** Follows links: a board can be opened by another path than the one it was connected by. */
export async function samePath(
  a: string,
  b: string,
  { platform, files }: GuardMachine,
): Promise<boolean> {
  const syntax = pathSyntaxOf(platform);
  const same = (one: string, other: string) => {
    const comparable = (path: string) =>
      platform === "win32" ? syntax.resolve(path).toLowerCase() : syntax.resolve(path);
    return comparable(one) === comparable(other);
  };
  if (same(a, b)) return true;
  try {
    const [realA, realB] = await Promise.all([files.realpath(a), files.realpath(b)]);
    return same(realA, realB);
  } catch {
    return false;
  }
}
