import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import type { ProvisionReport } from "../../common/agents/connectStatus.js";
import { findProgram, valueInAnyCase } from "../platform/findProgram.js";
import { runProgram } from "../platform/processes.js";
import {
  BUNDLED_CONNECT_DIR,
  BUNDLED_PROGRAM_NAMES,
  buildProvisionInvocation,
  DEV_PROVISIONER,
  type FoundConnect,
  type HookProbe,
  type ProvisionJob,
  reportOfRun,
  resolveBundledConnect,
} from "./connectProvision.js";

const TIME_LIMIT_MS = 60_000;
const OUTPUT_LIMIT = 8 * 1024 * 1024;

/** Comes from the platform layer, never from a request. */
export interface ApplicationPlace {
  isPackaged: boolean;
  resourcesPath: string;
}

/** Runs the connection helper for the board. Never rejects: every outcome is a report. */
export async function provisionAgents(
  place: ApplicationPlace,
  job: ProvisionJob,
  { timeLimitMs = TIME_LIMIT_MS } = {},
): Promise<ProvisionReport> {
  const invocation = buildProvisionInvocation(findConnect(place), job);
  if ("report" in invocation) return invocation.report;
  const { command, args, source } = invocation;
  const result = await runProgram(command, args, {
    timeLimitMs,
    stdout: { atMost: OUTPUT_LIMIT },
    stderr: { atMost: OUTPUT_LIMIT },
  });
  return reportOfRun(result, command, source);
}

/** An installed build runs only its own helper, never one from the search path. */
function findConnect({ isPackaged, resourcesPath }: ApplicationPlace): FoundConnect {
  const bundled = resolveBundledConnect(resourcesPath, isPackaged);
  if (bundled) {
    const needed = [bundled.provisioner, bundled.serverCommand];
    return { bundled, missing: needed.filter((file) => !nodeHookProbe.isFile(file)) };
  }
  if (isPackaged) return { missing: [...BUNDLED_PROGRAM_NAMES] };
  return { devProvisioner: findDevProvisioner(resourcesPath), missing: [] };
}

/** The helper that was built with this application, or else one on the search path. */
function findDevProvisioner(resourcesPath: string): string | undefined {
  const built = findProgram(join(resourcesPath, BUNDLED_CONNECT_DIR, DEV_PROVISIONER));
  if (built) return built;
  const endings = (valueInAnyCase(process.env, "PATHEXT") ?? ".EXE;.CMD;.BAT;.COM")
    .split(";")
    .map((ending) => ending.trim())
    .filter(Boolean);
  return findProgram(DEV_PROVISIONER, { endings }) ?? undefined;
}

export const nodeHookProbe: HookProbe = {
  isFile: (path) => orWhenUnseen(false, () => statSync(path).isFile()),
  isDirectory: (path) => orWhenUnseen(false, () => statSync(path).isDirectory()),
  list: (folder) => orWhenUnseen([], () => readdirSync(folder)),
};

function orWhenUnseen<Seen>(unseen: Seen, look: () => Seen): Seen {
  try {
    return look();
  } catch {
    return unseen;
  }
}
