import { readdir } from "node:fs/promises";
import path from "node:path";
import { isJsonObject, parseJson } from "../../common/lib/json.js";
import type { ProcessEvidence, ProcessSample } from "../../common/runs/leftovers.js";
import { processStartMark } from "../platform/processFacts.js";
import { readRegularFile } from "../platform/regularFiles.js";
import type { ProcessInventory } from "./processInventory.js";
import {
  isPid,
  isRecordedLaunch,
  type RecordedLaunch,
  RUN_TEMP_MARKER,
  tempRoot,
} from "./runTempLifecycle.js";

/** A process that some start of this application recorded for a run. A claim, not yet a proof. */
export interface OwnChildRecord {
  pid: number;
  runId: string;
  /** The application's process that started it; -1 when unknown. */
  ownerPid: number;
  recordedAt: string;
  startMark?: string;
  tempDir: string;
  launch: RecordedLaunch | null;
}

/** A child is recorded right after its start, so its start lies just before the record. */
const OWN_CHILD_LOOKBEHIND_MS = 5 * 60_000;
const OWN_CHILD_LOOKAHEAD_MS = 60_000;
const EVIDENCE_COMMAND_LINE_MAX = 200;

/** Every claim in the run temp folders. A folder without a readable marker makes none. */
export async function readOwnChildRegistry(base?: string): Promise<OwnChildRecord[]> {
  const root = tempRoot(base);
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  const records = await Promise.all(
    entries
      .filter((entry) => entry.isDirectory())
      .map(({ name }) => readOwnChild(path.join(root, name))),
  );
  return records.filter((record) => record !== undefined);
}

async function readOwnChild(tempDir: string): Promise<OwnChildRecord | undefined> {
  const text = await readRegularFile(path.join(tempDir, RUN_TEMP_MARKER), "utf8").catch(() => "");
  const marker = parseJson(text);
  if (!isJsonObject(marker) || !isPid(marker.childPid)) return undefined;
  const { childPid, runId, ownerPid, childRecordedAt, createdAt, childStartMark, launch } = marker;
  const recordedAt = [childRecordedAt, createdAt].find((time) => typeof time === "string");
  return {
    pid: childPid,
    runId: typeof runId === "string" ? runId : path.basename(tempDir),
    ownerPid: typeof ownerPid === "number" && Number.isInteger(ownerPid) ? ownerPid : -1,
    recordedAt: recordedAt ?? new Date(0).toISOString(),
    ...(typeof childStartMark === "string" && { startMark: childStartMark }),
    tempDir,
    launch: isRecordedLaunch(launch) ? launch : null,
  };
}

/** One record for each process id: the latest, or the first when their times don't tell. */
export function mergeOwnChildren(
  base: readonly OwnChildRecord[],
  extra: readonly OwnChildRecord[],
): OwnChildRecord[] {
  const byPid = new Map<number, OwnChildRecord>();
  for (const record of [...base, ...extra]) {
    const held = byPid.get(record.pid);
    const isLater = held && Date.parse(record.recordedAt) > Date.parse(held.recordedAt);
    if (!held || isLater) byPid.set(record.pid, record);
  }
  return [...byPid.values()];
}

export type CommandLineCheck =
  | "match"
  | "mismatch"
  /** This platform's process table shows none. */
  | "not-collected"
  | "unreadable"
  | "unrecorded";

function checkOwnChildCommandLine(
  { launch }: OwnChildRecord,
  { commandLine }: ProcessSample,
  { unavailableFields }: Pick<ProcessInventory, "unavailableFields">,
): CommandLineCheck {
  if (unavailableFields.includes("commandLine")) return "not-collected";
  if (commandLine === null) return "unreadable";
  if (!launch?.commandLine) return "unrecorded";
  const comparable = (text: string) => text.trim().toLowerCase();
  return comparable(commandLine) === comparable(launch.commandLine) ? "match" : "mismatch";
}

export interface OwnChildAttribution {
  ours: boolean;
  startWindow: "consistent" | "inconsistent";
  commandLine: CommandLineCheck;
  evidence: ProcessEvidence[];
}

/** Proves that a live process is the recorded one, and not a stranger that got its id. */
export function attributeOwnChild(
  record: OwnChildRecord,
  sample: ProcessSample,
  inventory: Pick<ProcessInventory, "unavailableFields">,
): OwnChildAttribution {
  const startMark = record.startMark && processStartMark(record.pid);
  const startedAfterRecord = Date.parse(sample.startedAt ?? "") - Date.parse(record.recordedAt);
  // The time of a start is worked out from the clock, which may have been set since.
  const isInWindow = startMark
    ? startMark === record.startMark
    : startedAfterRecord >= -OWN_CHILD_LOOKBEHIND_MS &&
      startedAfterRecord <= OWN_CHILD_LOOKAHEAD_MS;
  const commandLine = checkOwnChildCommandLine(record, sample, inventory);
  const ours = isInWindow && (commandLine === "match" || commandLine === "not-collected");
  return {
    ours,
    startWindow: isInWindow ? "consistent" : "inconsistent",
    commandLine,
    evidence: ours ? [recordedEvidence(record), commandLineEvidence(sample.commandLine)] : [],
  };
}

function recordedEvidence({ pid, runId, recordedAt }: OwnChildRecord): ProcessEvidence {
  return {
    kind: "recorded-child",
    detail: `Ostrand recorded spawning pid ${pid} for run ${runId} at ${recordedAt}`,
  };
}

function commandLineEvidence(commandLine: string | null): ProcessEvidence {
  if (commandLine === null) {
    return {
      kind: "command-line-not-collected",
      detail:
        "command lines are not collected on this platform, so this attribution rests on the pid and the start-time window alone",
    };
  }
  const text = commandLine.trim();
  const shown =
    text.length > EVIDENCE_COMMAND_LINE_MAX ? `${text.slice(0, EVIDENCE_COMMAND_LINE_MAX)}…` : text;
  return {
    kind: "command-line-matched",
    detail: `its command line is the launch Ostrand recorded: ${shown}`,
  };
}
