/*
 * Condenses the board's event records into two short lists, the latest sessions and the latest
 * finished turns, each newest first. One walk from the end of the chain fills both: `placeOf`
 * checks what every row needs, then the record's type decides which fields are added. Records of
 * an unverified chain yield two empty lists.
 */
import type { BoardEventRecord } from "../../common/board/boardRecord.js";
import type { AcpActivity } from "../../common/board/opsSnapshot.js";
import { isJsonObject, type JsonObject } from "../../common/lib/json.js";
import { CHAIN_HASH_RE } from "./guardActivity.js";

const SESSIONS = 5;
const TURNS = 10;
const COUNT_MAX = 100_000;

/** What editors did with agents that the relay governs. Uses validated records only. */
export function projectAcpActivity(
  records: readonly BoardEventRecord[],
  verified: boolean,
): AcpActivity {
  const activity: AcpActivity = { sessions: [], turns: [] };
  const { sessions, turns } = activity;
  // An unverified chain ends the loop before its first step.
  for (let index = records.length - 1; verified && index >= 0; index -= 1) {
    const record = records[index];
    // Positions on the chain count from 1, so index 0 is position 1.
    const place = placeOf(record, index + 1);
    if (!record || !place) continue;
    if (record.type === "acp.session_new" && sessions.length < SESSIONS) {
      sessions.push({ ...place, ...sessionOf(record) });
    } else if (record.type === "acp.turn_end" && turns.length < TURNS) {
      // A turn with unusable counts takes up no place, so an older one can still fill the list.
      const turn = turnOf(record);
      if (turn) turns.push({ ...place, ...turn });
    }
    if (sessions.length === SESSIONS && turns.length === TURNS) break;
  }
  return activity;
}

function placeOf(record: BoardEventRecord | undefined, chainPosition: number) {
  // Checks the type first, because this runs for every record.
  if (record?.type !== "acp.session_new" && record?.type !== "acp.turn_end") return undefined;
  const { chainHash, at } = record;
  if (typeof at !== "string" || !CHAIN_HASH_RE.test(chainHash)) return undefined;
  return { chainHash, chainPosition, at: at.slice(0, 64) };
}

/**
 * Unlike a turn, a session with malformed fields is kept, with a substitute name or fewer servers.
 * Entries that aren't strings are dropped before the cut to 20.
 */
function sessionOf({ downstream, mcpServers }: Readonly<JsonObject>) {
  const name = isJsonObject(downstream) ? downstream.name : undefined;
  const servers = (Array.isArray(mcpServers) ? mcpServers : []).filter(
    (server) => typeof server === "string",
  );
  return {
    downstreamName: typeof name === "string" && name !== "" ? name.slice(0, 120) : "unknown agent",
    mcpServers: servers.slice(0, 20).map((server) => server.slice(0, 80)),
  };
}

function turnOf(record: Readonly<JsonObject>) {
  const { stopReason, permissionRequests, refusedByGuard, forwardedToEditor } = record;
  // One bad count rejects the whole turn: 2.5, -1 and 100,001 all fail, while 0 and 100,000 pass.
  if (!isCount(permissionRequests) || !isCount(refusedByGuard) || !isCount(forwardedToEditor)) {
    return undefined;
  }
  return {
    stopReason: typeof stopReason === "string" ? stopReason.slice(0, 40) : null,
    failed: record.failed === true,
    canonAdded: record.canonAdded === true,
    permissionRequests,
    refusedByGuard,
    forwardedToEditor,
  };
}

function isCount(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value >= 0 && value <= COUNT_MAX;
}
