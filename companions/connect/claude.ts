import type { GuardInstallState, GuardSetup } from "../../common/guard/guardStatus.js";
import { claudeStateFile } from "../../main/agents/settingsFolders.js";
import { checkGuardInstall } from "../../main/guard/guardDryRun.js";
import { claudeSettingsPath, readGuardSetup } from "../../main/guard/guardSetup.js";
import { pause } from "../../main/platform/heldFiles.js";
import { guardChangeFor, writeGuard } from "./claudeGuard.js";
import {
  ALREADY_CONNECTED,
  CONNECTED,
  connectInJson,
  DIFFERS,
  type ToolServer,
} from "./toolServer.js";

interface ClaudeJob {
  server: ToolServer;
  /** The path of the guard's program. */
  hook: string;
  board: string;
  force: boolean;
}

export interface ClaudeConnection {
  status: string;
  /** The guard was installed but didn't answer a test call. */
  guardDidNotStart?: { program: string; detail: string };
}

const PUT_BACK = "failed (Claude Code put its old settings back: close it and connect again)";

/**
 * Connects Claude Code to the tool server and installs the guard. If either would replace an
 * existing entry, neither is changed.
 */
export async function connectClaude(job: ClaudeJob): Promise<ClaudeConnection> {
  const { server, force } = job;
  const file = claudeStateFile();
  const setup = await readSetup(job);
  if (setup.state === "unreadable") return { status: `unreadable config (${setup.detail})` };
  const entry = await connectInJson(file, server, { force, onlyLook: true });
  if (entry === DIFFERS || (!force && NEEDS_REPLACE.includes(setup.state))) {
    return { status: DIFFERS };
  }

  const change = guardChangeFor(setup);
  const isGuardWritten =
    change !== undefined && (await writeGuard(claudeSettingsPath(), change, job));
  const written = await connectInJson(file, server, { force, lock: lockOf(file) });
  if (written === DIFFERS) return { status: DIFFERS };
  const isServerWritten = written === CONNECTED;
  const staysWritten = !isServerWritten || (await staysConnected(file, job));
  // Another board may have been connected in the meantime.
  const setupNow = await readSetup(job);
  if (NEEDS_REPLACE.includes(setupNow.state)) return { status: DIFFERS };
  const guard = isGuardWritten ? await checkGuardInstall(setupNow) : undefined;
  const isNew = isServerWritten || isGuardWritten;
  return {
    status: staysWritten ? (isNew ? CONNECTED : ALREADY_CONNECTED) : PUT_BACK,
    ...(guard && unanswered(guard)),
  };
}

/** States in which a guard exists that may be replaced only if the operator agrees. */
const NEEDS_REPLACE: readonly GuardSetup["state"][] = [
  "other-record",
  "older-form",
  "unrecognised",
];

function readSetup({ board }: ClaudeJob): Promise<GuardSetup> {
  return readGuardSetup({
    settingsPath: claudeSettingsPath(),
    board,
    programs: { packaged: false },
  });
}

/**
 * While Claude Code is running, it writes this file from memory and may overwrite the new entry, so
 * the entry is checked and written again if necessary.
 */
async function staysConnected(file: string, { server, force }: ClaudeJob): Promise<boolean> {
  const isThere = async () => {
    await pause(2000);
    const status = await connectInJson(file, server, { force, onlyLook: true });
    return status === ALREADY_CONNECTED;
  };
  if (await isThere()) return true;
  await connectInJson(file, server, { force, lock: lockOf(file) });
  return isThere();
}

/** Claude Code creates this folder before it reads the file to change it, and waits for others. */
function lockOf(file: string): string {
  return `${file}.lock`;
}

function unanswered(guard: GuardInstallState): Pick<ClaudeConnection, "guardDidNotStart"> {
  switch (guard.state) {
    case "did-not-answer":
    case "program-blocked":
      return { guardDidNotStart: { program: guard.program, detail: guard.detail } };
    case "program-missing":
      return { guardDidNotStart: { program: guard.program, detail: "it isn't there" } };
    default:
      return {};
  }
}
