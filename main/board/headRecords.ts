import path from "node:path";
import type { EventChainCheck } from "../../common/boardRecord.js";
import type { BoardEffects } from "./effects.js";
import type { EventChainWalk, WalkOptions } from "./eventChain.js";

/** A walk whose end was compared with the head records. Trust records only when both flags are true. */
export interface AnchoredEventChainWalk extends EventChainWalk {
  readonly anchorValid: boolean;
}

/** The folder above the log's folder, when that one is the record folder. */
export function eventChainBoardRoot(eventPath: string): string {
  const folder = path.dirname(eventPath);
  return path.basename(folder).toLowerCase() === ".tavrin" ? path.dirname(folder) : folder;
}

/**
 * The walk that every reader of trusted records uses. It takes no lock: read while another writer
 * is between its line and its head records, it says `anchorValid` false.
 */
export async function walkAnchoredEventChain(
  _eventPath: string,
  _options: WalkOptions = {},
): Promise<AnchoredEventChainWalk> {
  throw new Error("Not built yet.");
}

export function eventChainCheckFromWalk(walk: AnchoredEventChainWalk): EventChainCheck {
  return {
    valid: walk.valid && walk.anchorValid,
    recordsValid: walk.valid,
    checked: walk.chained.length,
    length: walk.length,
    brokenAt: walk.valid && !walk.anchorValid ? walk.length : walk.brokenAt,
  };
}

export async function verifyEventChain(
  eventPath: string,
  options: WalkOptions = {},
): Promise<EventChainCheck> {
  return eventChainCheckFromWalk(await walkAnchoredEventChain(eventPath, options));
}

export type { BoardEffects };
