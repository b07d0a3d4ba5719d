/*
 * Turns an untrusted launch request into a running agent program and an `agent_wake` entry in the
 * board's record. The request is reduced to known text fields, the agent is looked up in the
 * board's registry, and its command and work folder are settled before the record is locked. Under
 * the lock, the record is verified, the program started and the entry appended, in that order.
 * Failures to find or start the program are reworded for the operator on the way out.
 */
import path from "node:path";
import { isKnownAgent } from "../../common/agents/agentPrograms.js";
import type { LaunchAgentRequest, LaunchAgentResult } from "../../common/agents/agents.js";
import { safeAgentSlug } from "../../common/board/lanes.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject } from "../../common/lib/json.js";
import { RefusalError } from "../../common/lib/refusals.js";
import { requireString } from "../../common/lib/signalText.js";
import { processInWindow, withoutFolderSearch } from "../platform/commandLaunch.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { startDetachedProgram } from "../platform/processes.js";
import { compactTimestamp } from "../platform/times.js";
import { appendEventLine, requireVerifiableRecord } from "../record/appendEvent.js";
import { withEventLogLock } from "../record/appendLock.js";
import { requireBoardPath } from "../record/boardPathSafety.js";
import { eventPathOf } from "../record/headRecords.js";
import {
  agentRegistryPathOf,
  bridgeCapabilityForAgent,
  readAgentRegistryFile,
} from "./agentRegistry.js";
import { approvedWake } from "./customWake.js";
import { launchFolderFor } from "./launchFolder.js";
import { builtinWake, type LaunchContext, type Wake } from "./wakeCommands.js";

/**
 * Opens an agent's own program, with or without a task, and records that. The program isn't
 * supervised. `dataFolder` holds the operator's approvals and must never come from a request.
 */
export async function launchConfiguredAgent(
  input: unknown,
  dataFolder: string,
): Promise<LaunchAgentResult> {
  const request = launchRequestOf(input);
  const board = requireBoardPath(request.boardFolderPath, "launchAgent");
  // The id is brought into slug form before the lookup, which compares it exactly with the ids in
  // the registry.
  const agentId = safeAgentSlug(requireString(request.agentId, "agentId"));
  const agents = await readAgentRegistryFile(agentRegistryPathOf(board), board);
  const entry = agents.find(({ id }) => id === agentId);
  if (!entry) {
    throw new RefusalError("UNKNOWN_AGENT", `launchAgent: unknown agent ${agentId}`);
  }
  const { name, kind } = entry;

  // For a built-in kind, the stored command is ignored, because agents can edit it.
  const wakeFor = isKnownAgent(kind)
    ? (context: LaunchContext) => builtinWake(kind, context)
    : await approvedWake(entry, board, dataFolder);
  // The folder is settled before the wake is built, because the wake is given it as
  // `workingDirectory`.
  const cwd = await launchFolderFor(entry, board, request, dataFolder);
  // The checked values come after the spread, so they replace the raw `agentId` and
  // `boardFolderPath` of the request.
  const wake = await wakeFor({
    ...request,
    agentId,
    boardFolderPath: board,
    workingDirectory: cwd,
  });
  // This runs the preparation and yields a function that does the actual start. Both steps go
  // through `orSayWhyNot`, since either can fail on the program.
  const start = await orSayWhyNot(name, wake, () => prepareStart(wake, cwd));

  const eventPath = eventPathOf(board);
  const woken = { agentId, agent: name, kind, bridgeCapability: bridgeCapabilityForAgent(entry) };
  // If the record can't take the entry, nothing is started. Otherwise the operator might start the
  // agent twice.
  await withEventLogLock(eventPath, async () => {
    // Must stay ahead of the start: a program that is already open can't be taken back if the
    // record turns out to be unusable.
    await requireVerifiableRecord(eventPath);
    await orSayWhyNot(name, wake, start);
    const record = {
      id: `wake-${compactTimestamp()}-${agentId}`,
      type: "agent_wake" as const,
      ...woken,
      cwd,
      taskId: request.taskId,
      inboxPath: request.inboxPath,
      handoffPath: request.handoffPath,
      at: new Date().toISOString(),
    };
    // From here on the agent is running, so a failure gets a message of its own that says so.
    // `assumeLocked` is needed because this callback already holds the lock.
    try {
      await appendEventLine(eventPath, record, { assumeLocked: true });
    } catch (error) {
      const reason = errorMessageOf(error);
      throw new Error(`${name} was started, but its start was not recorded: ${reason}`);
    }
  });
  return { ...woken, launched: true, cwd, eventPath };
}

/**
 * `satisfies` rejects a name that isn't a field of the request type, but it doesn't demand that
 * the list is complete. A field added to the type arrives here only once it is listed.
 */
const REQUEST_FIELDS = [
  "boardFolderPath",
  "agentId",
  "taskId",
  "title",
  "packetPath",
  "inboxPath",
  "handoffPath",
  "mode",
  "prompt",
  "sourcePath",
] as const satisfies readonly (keyof LaunchAgentRequest)[];

/**
 * Drops unknown fields and values that aren't text without an error: `{ agentId: "codex", mode: 3,
 * x: "y" }` becomes `{ agentId: "codex" }`. Input that is no object counts as empty, so the checks
 * on the required fields decide about it.
 */
function launchRequestOf(input: unknown): Partial<LaunchAgentRequest> {
  const request = isJsonObject(input) ? input : {};
  const texts = REQUEST_FIELDS.filter((field) => typeof request[field] === "string");
  return Object.fromEntries(texts.map((field) => [field, request[field]]));
}

/** Finds the program in advance, so that the record isn't locked for that long. */
function prepareStart(wake: Wake, folder: string): () => Promise<void> {
  const { program, args, ...options } = processOfWake(wake);
  return () => startDetachedProgram(program, args, { ...options, folder });
}

/**
 * The wake's variables are spread last and win over inherited ones of the same name.
 */
export function processOfWake(wake: Wake, platform: NodeJS.Platform = process.platform) {
  return {
    ...processInWindow(wake, platform),
    environment: withoutFolderSearch({ ...process.env, ...wake.environment }, platform),
  };
}

async function orSayWhyNot<Result>(
  name: string,
  { program }: Wake,
  step: () => Result | Promise<Result>,
): Promise<Result> {
  // The `await` is needed: without it, a rejected promise would leave this function before `catch`
  // could reword it.
  try {
    return await step();
  } catch (error) {
    const code = errorCodeOf(error);
    // An error without a system code already has its own message, such as a refusal, and passes
    // unchanged.
    if (code === "") throw error;
    // `EACCES` gives "could not be started (EACCES)". For `ENOENT`, the form of the name decides:
    // `./vendor` "is no full path", while `no-such-vendor` "was not found on this machine".
    const problem =
      code !== "ENOENT"
        ? `could not be started (${code})`
        : program.includes("/") && !path.isAbsolute(program)
          ? "is no full path"
          : "was not found on this machine";
    throw new Error(
      `launchAgent: ${name} was not started, because ${program} ${problem}. Open ${name} yourself and give it its hand-off file.`,
    );
  }
}
