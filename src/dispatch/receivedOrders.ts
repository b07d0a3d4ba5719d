/**
 * A board's record gives agents words as the operator's too: steers, and requests for changes. What
 * the page has seen being recorded is his. What came with a board may be somebody else's.
 */
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { addTo } from "../../common/lib/groups.js";
import { membersOf, parseJson } from "../../common/lib/json.js";
import { openChangeRequest } from "../lanes/laneRecords.js";
import { getTavrinBridge, savedBoardFolderPath } from "../lib/bridge.js";
import { readStored, writeStored } from "../lib/storedValues.js";
import type { ChatMessage } from "../project/projectRecord.js";
import { operatorMessage } from "./keptNotes.js";

const ORIGINS_KEY = "corvane.recordedOrders";

interface Order {
  id: string;
  taskId: string;
  text: string;
  at: string;
}

/** Requests for changes have no id of their own. */
export function changeRequestId(taskId: string, at: string): string {
  return `changes-${taskId}-${at}`;
}

function steersOn({ pendingSteering, recentLaneCommands }: OpsSnapshot): Order[] {
  const steers = [...pendingSteering, ...recentLaneCommands].flatMap((command) =>
    command.action === "operator_steer" ? [{ ...command, text: command.note }] : [],
  );
  return [...new Map(steers.map((steer) => [steer.id, steer])).values()];
}

function changeRequestsOn(requests: OpsSnapshot["changeRequests"]): (Order & { agent: string })[] {
  return requests.flatMap(({ taskId, agent = "", reason: text, at }) =>
    text && at ? [{ id: changeRequestId(taskId, at), taskId, agent, text, at }] : [],
  );
}

/** The board that was open last in a version that didn't note what the operator has recorded. */
let formerBoard: string | null = null;

/** Called before any board is opened, since the next one may be somebody else's. */
export function findFormerBoard(): void {
  if (!getTavrinBridge() || readStored(ORIGINS_KEY) !== null) return;
  formerBoard = savedBoardFolderPath();
  const { since, origins } = readOrigins();
  saveOrigins(since, origins);
}

export function isFormerBoard(folder: string): boolean {
  return folder === formerBoard;
}

/**
 * What came with a board that was just opened, by task. Earlier versions didn't note what the
 * operator has recorded: if he worked on the board then, it counts as his.
 */
export function ordersBroughtBy(
  ops: OpsSnapshot,
  isKnownBoard: boolean,
): ReadonlyMap<string, readonly ChatMessage[]> {
  const { since, origins } = readOrigins();
  const pending = new Set(ops.pendingSteering.map(({ id }) => id));
  const requests = changeRequestsOn(ops.changeRequests);
  const open = [
    ...steersOn(ops).filter(({ id }) => pending.has(id)),
    ...requests.filter(
      ({ taskId, agent, at }) => openChangeRequest(ops, taskId, agent)?.requestedAt === at,
    ),
  ];
  for (const { id, at } of open) {
    if (!origins.has(id)) origins.set(id, isKnownBoard && at < since ? "page" : "board");
  }
  saveOrigins(since, origins);
  const brought = new Map<string, ChatMessage[]>();
  for (const { id, taskId, text, at } of [...steersOn(ops), ...requests]) {
    if (origins.get(id) === "board") addTo(brought, taskId, operatorMessage(id, text, at));
  }
  return brought;
}

/** Notes what was recorded while the board was open. */
export function rememberOwnOrders(now: OpsSnapshot, before: OpsSnapshot): void {
  const earlier = new Set(before.pendingSteering.map(({ id }) => id));
  const recorded = [
    ...now.pendingSteering.filter(({ id }) => !earlier.has(id)),
    ...changeRequestsOn(now.changeRequests.slice(before.changeRequests.length)),
  ];
  if (recorded.length === 0) return;
  const { since, origins } = readOrigins();
  const added = recorded.filter(({ id }) => !origins.has(id));
  if (added.length === 0) return;
  for (const { id } of added) origins.set(id, "page");
  saveOrigins(since, origins);
}

interface Origins {
  /** When this page began to note them. */
  since: string;
  origins: Map<string, unknown>;
}

function readOrigins(): Origins {
  const { since, ...origins } = membersOf(parseJson(readStored(ORIGINS_KEY) ?? ""));
  return {
    since: typeof since === "string" ? since : new Date().toISOString(),
    origins: new Map(Object.entries(origins)),
  };
}

function saveOrigins(since: string, origins: Origins["origins"]): void {
  const text = JSON.stringify({ since, ...Object.fromEntries(origins) });
  if (text !== readStored(ORIGINS_KEY)) writeStored(ORIGINS_KEY, text);
}
