import type { BoardEffects } from "./effects.js";

/** A record as its writer hands it over: plain JSON data, without the chain's own members. */
export interface NewBoardEvent {
  id: string;
  type: string;
  /** Must read as a date. */
  at: string;
}

export interface AppendedEvent {
  chainPrev: string | null;
  chainHash: string;
  chainPosition: number;
  /** The record landed, and a later step failed. Never write it again. */
  warning?: string;
  /** Why the head records didn't move: the next append refuses until the board is repaired. */
  headBehind?: string;
}

export interface AppendOptions {
  /** The caller holds `withEventLogLock` for this very log. */
  assumeLocked?: boolean;
  effects?: BoardEffects;
}

/** The one way onto a board's record, `<board>/.tavrin/events.jsonl`. */
export async function appendEventLine<Event extends NewBoardEvent>(
  _eventPath: string,
  _record: Event,
  _options: AppendOptions = {},
): Promise<AppendedEvent> {
  throw new Error("Not built yet.");
}

/** The same for writers outside the board's own modules: takes the board's folder and the lock. */
export async function appendBoardEventLine<Event extends NewBoardEvent>(
  _boardFolderPath: string,
  _record: Event,
): Promise<AppendedEvent> {
  throw new Error("Not built yet.");
}

/** The log is gone while its head records say that it had records. */
export async function eventLogMissingButAnchored(_eventPath: string): Promise<boolean> {
  throw new Error("Not built yet.");
}

/** The guard rules that the record names, or null when the record can't be verified. */
export async function recordedGuardSettingsRules(
  _boardFolderPath: string,
): Promise<string[] | null> {
  throw new Error("Not built yet.");
}
