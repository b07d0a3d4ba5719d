/** Stores on this computer what referees said about tasks that changed the same files. */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import type { AgentProfile } from "../../../common/agents/agents.js";
import type { TavrinBridge } from "../../../common/bridge.js";
import type { DriftCompareResult } from "../../../common/hosted/referee.js";
import { isJsonObject } from "../../../common/lib/json.js";
import { readStored, whenStoredValuesOpen, writeStored } from "../../lib/storedValues.js";
import { type FileConflict, RECENT_WINDOW_MS } from "../fileConflicts.js";
import { type ConflictRefereeVerdict, runConflictReferee } from "./conflictReferee.js";

export interface ConflictVerdictEntry {
  verdict: ConflictRefereeVerdict;
  origin: "auto" | "manual";
}

export interface ConflictVerdicts {
  /** The verdicts by the key of the pair, the oldest first. */
  verdicts: ReadonlyMap<string, ConflictVerdictEntry>;
  running: ReadonlySet<string>;
  /** Pairs whose check has begun. */
  attempted: ReadonlySet<string>;
  /** Pairs whose check has finished. */
  completed: ReadonlySet<string>;
}

const VERDICTS_KEY = "cv-conflict-verdicts";
const ATTEMPTED_KEY = "cv-conflict-attempted";
const COMPLETED_KEY = "cv-conflict-completed";
const MAX_VERDICTS = 50;
const MAX_KEYS = 200;

export const conflictVerdicts = createStore<ConflictVerdicts>()(() => ({
  verdicts: new Map(),
  running: new Set(),
  attempted: new Set(),
  completed: new Set(),
}));

whenStoredValuesOpen(() => {
  conflictVerdicts.setState({
    verdicts: storedVerdicts(),
    attempted: storedKeys(ATTEMPTED_KEY),
    completed: storedKeys(COMPLETED_KEY),
  });
  conflictVerdicts.subscribe(({ verdicts, attempted, completed }, before) => {
    if (verdicts !== before.verdicts) writeStored(VERDICTS_KEY, JSON.stringify([...verdicts]));
    if (attempted !== before.attempted) writeStored(ATTEMPTED_KEY, JSON.stringify([...attempted]));
    if (completed !== before.completed) writeStored(COMPLETED_KEY, JSON.stringify([...completed]));
  });
});

export function useConflictVerdicts(): ConflictVerdicts {
  return useStore(conflictVerdicts);
}

/**
 * Has a pair checked, unless a check is already running, and stores the result. A check that the
 * operator's boundaries held leaves no trace.
 */
export async function checkConflict(check: {
  conflict: FileConflict;
  origin: ConflictVerdictEntry["origin"];
  bridge: Pick<TavrinBridge, "driftCompare">;
  profiles: readonly AgentProfile[] | undefined;
}): Promise<DriftCompareResult | undefined> {
  const { key } = check.conflict;
  if (conflictVerdicts.getState().running.has(key)) return undefined;
  const wasAttempted = conflictVerdicts.getState().attempted.has(key);
  conflictVerdicts.setState(({ running, attempted }) => ({
    running: new Set([...running, key]),
    attempted: withKey(attempted, key),
  }));
  const { verdict, result } = await runConflictReferee(check);
  if (result && !result.ok && result.code === "held_by_boundary") {
    conflictVerdicts.setState(({ running, attempted }) => ({
      running: without(running, key),
      attempted: wasAttempted ? attempted : without(attempted, key),
    }));
    return result;
  }
  conflictVerdicts.setState(({ verdicts, running, completed }) => ({
    running: without(running, key),
    completed: withKey(completed, key),
    verdicts: new Map(
      [
        ...[...verdicts].filter(([other]) => other !== key),
        [key, { verdict, origin: check.origin }] as const,
      ].slice(-MAX_VERDICTS),
    ),
  }));
  return result;
}

function without(keys: ReadonlySet<string>, key: string): ReadonlySet<string> {
  return new Set([...keys].filter((other) => other !== key));
}

/**
 * True if the list holds as many recent pairs as it can. One more would be forgotten and then
 * checked again and again.
 */
export function isAttemptListFull({ attempted }: Pick<ConflictVerdicts, "attempted">): boolean {
  return [...attempted].filter(isYoung).length >= MAX_KEYS;
}

/**
 * A forgotten pair would be checked and paid for again, so only pairs that are too old to be
 * checked are removed.
 */
function withKey(keys: ReadonlySet<string>, key: string): ReadonlySet<string> {
  const next = new Set([...keys, key]);
  for (const old of keys) {
    if (next.size <= MAX_KEYS) break;
    if (!isYoung(old)) next.delete(old);
  }
  return next;
}

/** The last part of the key is the time of the later return. */
function isYoung(key: string): boolean {
  const time = Date.parse(key.slice(key.lastIndexOf("|") + 1));
  return !(Date.now() - time > RECENT_WINDOW_MS);
}

function storedKeys(name: string): ReadonlySet<string> {
  return new Set(storedList(name).filter((key) => typeof key === "string"));
}

function storedVerdicts(): ReadonlyMap<string, ConflictVerdictEntry> {
  return new Map(storedList(VERDICTS_KEY).filter(isStoredVerdict));
}

function isStoredVerdict(pair: unknown): pair is [string, ConflictVerdictEntry] {
  return (
    Array.isArray(pair) &&
    pair.length === 2 &&
    typeof pair[0] === "string" &&
    isJsonObject(pair[1]) &&
    isJsonObject(pair[1].verdict)
  );
}

function storedList(name: string): readonly unknown[] {
  try {
    const list: unknown = JSON.parse(readStored(name) ?? "[]");
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}
