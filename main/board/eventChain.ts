import { createHash } from "node:crypto";
import type { BoardEventRecord } from "../../common/boardRecord.js";
import { chainCanonicalRecord } from "../../common/chainCanonicalJson.js";
import type { JsonObject } from "../../common/json.js";
import { type BoardEffects, realEffects } from "./effects.js";

/**
 * What a walk of the log found. It is frozen, with every record in it, and may be shared freely.
 * The same bytes give the same `chained` list, so what is derived from it can be kept with it
 * (in a `WeakMap`, for example).
 */
export interface EventChainWalk {
  readonly valid: boolean;
  /** Non-empty lines, those without a hash included. Not a count to show to anybody. */
  readonly length: number;
  /** Counted from zero among the non-empty lines. */
  readonly brokenAt: number | null;
  /** The only records to trust, oldest first: a record's position is its index plus one. */
  readonly chained: readonly BoardEventRecord[];
  /** A line shows that this board keeps both head records. */
  readonly requiresMirroredAnchors: boolean;
  /** The log ends in a line that was cut off. */
  readonly lastWriteUnfinished: boolean;
}

export interface WalkOptions {
  /** Check every record again, even when the bytes are the ones last walked. */
  fresh?: boolean;
  effects?: BoardEffects;
}

export function computeChainHash(record: JsonObject, chainPrev: string | null): string {
  return createHash("sha256")
    .update(`${chainPrev ?? ""}\n${chainCanonicalRecord(record)}`)
    .digest("hex");
}

export function walkEventChainText(_text: string): EventChainWalk {
  throw new Error("Not built yet.");
}

export async function walkEventChain(
  _eventPath: string,
  { effects: _effects = realEffects }: WalkOptions = {},
): Promise<EventChainWalk> {
  throw new Error("Not built yet.");
}
