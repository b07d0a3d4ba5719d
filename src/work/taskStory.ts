import type { Liveness } from "../board/ledger/whoseMove.js";
import { integrityLabels } from "../board/stateLabels.js";
import { chainIntactSentence } from "../record/chainCheckTexts.js";
import type { TimelineEntry, TimelineVerify } from "./taskTimeline.js";

export type StoryTone = "neutral" | "working" | "attention" | "alarm" | "claim" | "verified";

/** One step of a task as the operator reads it, with where the knowledge of it comes from. */
export interface StorySentence {
  at: string;
  sentence: string;
  provenance: string;
  tone: StoryTone;
}

/** A timeline tells of no pauses and claims of its own; who knows of one adds it. */
export type StoryEvent =
  | TimelineEntry
  | { kind: "hold"; at: string; provenance: string; actor?: string }
  | { kind: "claim"; at: string; provenance: string; actor?: string; text: string };

type Said = Pick<StorySentence, "sentence" | "tone">;

export function runStateSentence(actor: string, liveness: Liveness): Said {
  switch (liveness) {
    case "running":
      return { sentence: `${actor} is working.`, tone: "working" };
    case "exited":
      return { sentence: `${actor} finished its run.`, tone: "neutral" };
    case "died_silently":
      return {
        sentence: `${actor} stopped without finishing — the board caught it (it did not claim success).`,
        tone: "attention",
      };
    case "never_ignited":
      return { sentence: `${actor} never started.`, tone: "attention" };
  }
}

export function taskStorySentences(events: readonly StoryEvent[]): StorySentence[] {
  return events.flatMap((event) => {
    const said = sentenceOf(event);
    return said ? { at: event.at, provenance: event.provenance, ...said } : [];
  });
}

function sentenceOf(event: StoryEvent): Said | null {
  const actor = ("actor" in event && event.actor?.trim()) || "The agent";
  switch (event.kind) {
    case "request":
      return { sentence: `You asked for: "${event.text}"`, tone: "neutral" };
    case "dispatch":
      return { sentence: `${actor} was put on the task.`, tone: "working" };
    case "liveness":
      return runStateSentence(actor, event.liveness);
    case "measurement": {
      const { label, value } = event.measurement;
      return { sentence: `${label}: ${value}`, tone: "neutral" };
    }
    case "verify":
      return verifySentence(event.verify);
    case "hold":
      return {
        sentence: `Paused by ${actor} — the next step is blocked until it's cleared.`,
        tone: "attention",
      };
    case "claim":
      return { sentence: `${actor} says: "${event.text.trim()}" — [unverified]`, tone: "claim" };
    // Only the operator accepts.
    case "accept":
      return event.override
        ? {
            sentence: "Accepted by you with a recorded override — its checks had not passed.",
            tone: "attention",
          }
        : { sentence: "Accepted by you ✓ — a receipt was minted.", tone: "verified" };
  }
}

function verifySentence({ verified, checked }: TimelineVerify): Said | null {
  if (!verified) {
    return { sentence: "The record has been changed since it was written.", tone: "alarm" };
  }
  if (checked === 0) return null;
  const sentence = `${integrityLabels.verified}. ${chainIntactSentence(checked)} It doesn't mean the work is correct.`;
  return { sentence, tone: "neutral" };
}
