/** Observations about the state of the record and the agents. They don't guarantee anything. */
import type { AgentProfile } from "../../../common/agents/agents.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { countNoun } from "../../lib/shortTexts.js";
import { TOWER_WATCHDOG_LIMIT, type TowerTick } from "./sentenceParts.js";
import type { TowerTicker } from "./ticker.js";

export interface TowerWatch {
  watchdog: readonly Pick<TowerTick, "id" | "text" | "at">[];
  integrity: IntegrityStamp;
  connectors: readonly ConnectorRow[];
}

/**
 * The watchdog list is drawn from the finished ticks, so it holds only signals that survived the
 * ticker's limit and its choice of tasks, newest first. The integrity stamp and the connectors
 * read the snapshot itself and ignore that choice.
 */
export function towerWatchModel(ops: OpsSnapshot, { ticks }: TowerTicker): TowerWatch {
  return {
    watchdog: ticks
      .filter(({ trigger }) => trigger === "watchdog")
      .slice(0, TOWER_WATCHDOG_LIMIT)
      .map(({ id, text, at }) => ({ id, text, at })),
    integrity: towerIntegrityStamp(ops),
    connectors: ops.agents.map(connectorRow),
  };
}

interface IntegrityStamp {
  tone: "verified" | "blocked" | "unknown";
  label: string;
  fact: string;
  /** What the observation doesn't prove. */
  limit: string;
}

type ChainFacts = Pick<OpsSnapshot, "laneControlIntegrity" | "chainHeadPosition" | "chainHeadHash">;

function towerIntegrityStamp(ops: ChainFacts): IntegrityStamp {
  const { chainHeadPosition: head = 0, chainHeadHash: hash } = ops;
  // Any value but “verified” ends here, before the head is looked at, so a chain that can't be
  // proved is never shown as merely empty.
  if (ops.laneControlIntegrity !== "verified") {
    return {
      tone: "blocked",
      label: "Fail closed",
      fact: "the event chain cannot currently prove held or unheld state — HOLD-sensitive verbs fail closed until repaired",
      limit: "unverifiable is not a failed check — it is the absence of one",
    };
  }
  // A missing head position counts as 0. Without this case an empty board would be stamped
  // “Integrity verified” although there was nothing to check.
  if (head === 0) {
    return {
      tone: "unknown",
      label: "Nothing checked yet",
      fact: "this board carries no linked entry, so nothing has been checked",
      limit: "a pass over zero records is not a pass, so nothing is claimed",
    };
  }
  // The hash is optional: a head at 3 without one gives “head #3” alone, and with one its first 12
  // characters follow.
  return {
    tone: "verified",
    label: "Integrity verified",
    fact: `lane-control chain validated · head #${head}${hash ? ` · ${hash.slice(0, 12)}` : ""}`,
    limit:
      "record hashes recomputed from their own contents, links and positions checked · keyless — shows whether a record changed, never that none did, and not who wrote it; anyone who can write the board folder can append a self-consistent line",
  };
}

interface ConnectorRow {
  id: string;
  name: string;
  state: string;
  fact: string;
}

/**
 * An empty name gives way to the id, and an agent with 0 pending dispatches reads as idle even if
 * an earlier dispatch is shown.
 */
function connectorRow({ id, name, pendingDispatches, lastDispatchAt }: AgentProfile): ConnectorRow {
  return {
    id,
    name: name || id,
    state:
      pendingDispatches > 0
        ? `${countNoun(pendingDispatches, "dispatch", "dispatches")} in flight`
        : "idle — no dispatch in flight",
    fact: lastDispatchAt
      ? `last dispatch ${lastDispatchAt}`
      : "no dispatch recorded in the registry",
  };
}
