/**
 * The returns that came after the operator had accepted other work on their task, and that he has
 * opened since. Nobody else needs to know, so only this page keeps them, by the hash of their record.
 */
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { isText, parseJson } from "../../common/lib/json.js";
import { listOf } from "../../common/lib/typeChecks.js";
import { readStored, writeStored } from "../lib/storedValues.js";

const STORAGE_KEY = "corvane.openedReturns";
const MOST_RETURNS = 200;

const isList = listOf(isText);

function openedReturns(): readonly string[] {
  const stored = parseJson(readStored(STORAGE_KEY) ?? "");
  return isList(stored) ? stored : [];
}

export function withOpenedReturns(snapshot: OpsSnapshot): OpsSnapshot {
  return { ...snapshot, openedReturns: openedReturns() };
}

/** The board shows it the next time that it is read. */
export function keepOpenedReturn(hash: string): void {
  const all = new Set([...openedReturns(), hash]);
  writeStored(STORAGE_KEY, JSON.stringify([...all].slice(-MOST_RETURNS)));
}
