/*
 * Puts the events of a task into words, each with a tone for display. The events are taken in the
 * order given and never sorted, so the caller decides the order of the story. The wording is
 * chosen by the kind of event, with helpers for run states and for checks of the record. An event
 * without wording is dropped, so the story can be shorter than the list of events. Time and
 * provenance pass through unchanged.
 */
import type { RunStatus } from "../../common/runs/runs.js";
import { integrityLabels } from "../board/stateLabels.js";
import { overrideText } from "../lanes/ledger/overrides.js";
import { chainIntactSentence } from "../record/chainCheckTexts.js";
import { runStates } from "../runs/runStates.js";
import type { TimelineEntry, TimelineVerify } from "./taskTimeline.js";

export type StoryTone = "neutral" | "working" | "attention" | "alarm" | "claim" | "verified";

/** One step in a task's history, and how Ostrand knows about it. */
export interface StorySentence {
  at: string;
  sentence: string;
  provenance: string;
  tone: StoryTone;
}

/** The timeline contains no holds and no claims by agents. Callers that know of one add it. */
type StoryEvent =
  | TimelineEntry
  | { kind: "hold"; at: string; provenance: string; actor?: string }
  | { kind: "claim"; at: string; provenance: string; actor?: string; text: string };

/**
 * What the wording decides. The other two fields come from the event itself.
 */
type Said = Pick<StorySentence, "sentence" | "tone">;

function runSentence(actor: string, status: RunStatus): Said {
  const { sentence, isAtWork, needsAttention } = runStates[status];
  // Attention wins over work, so a run with both flags set is shown as needing attention.
  const tone = needsAttention ? "attention" : isAtWork ? "working" : "neutral";
  return { sentence: sentence(actor), tone };
}

export function taskStorySentences(events: readonly StoryEvent[]): StorySentence[] {
  return events.flatMap((event) => {
    const said = sentenceOf(event);
    // The empty array makes flatMap drop the event.
    return said ? { at: event.at, provenance: event.provenance, ...said } : [];
  });
}

function sentenceOf(event: StoryEvent): Said | null {
  // Never empty: a missing or blank actor becomes "The agent". Branches that need other words when
  // nobody is named must therefore test `event.actor` instead.
  const actor = ("actor" in event && event.actor?.trim()) || "The agent";
  switch (event.kind) {
    case "request": {
      const asked = event.actor ? `${actor} proposed` : "You asked for";
      return { sentence: `${asked}: "${event.text}"`, tone: "neutral" };
    }
    case "dispatch":
      return {
        sentence: `${actor} was put on the task${event.isAgain ? " again" : ""}.`,
        tone: "working",
      };
    case "liveness":
      return runSentence(actor, event.status);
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
      // The mark and the separate tone keep an agent's own words apart from what was measured or
      // recorded.
      return { sentence: `${actor} says: "${event.text.trim()}" — [unverified]`, tone: "claim" };
    // Only the operator can accept work.
    case "accept": {
      const accepted = event.actor ? `You accepted the work of ${actor}` : "Accepted by you";
      // Only an acceptance without an override gets the verified tone and mentions a receipt.
      return event.override
        ? {
            sentence: `${accepted} with a recorded override — ${overrideText(event.cause)}.`,
            tone: "attention",
          }
        : { sentence: `${accepted} ✓ — a receipt was minted.`, tone: "verified" };
    }
    case "return": {
      const ran = event.hasRun ? "ran and returned" : "returned";
      const what = event.isUnfinished ? "its work unfinished" : "its work";
      // No full stop here, since `endWith` closes the sentence. A question "Which way?" gives
      // `returned its work: "Which way?"`, and none gives `returned its work.`
      return { sentence: `${actor} ${ran} ${what}${endWith(event.question)}`, tone: "neutral" };
    }
    case "note":
      return { sentence: `You wrote to ${actor}${endWith(event.text)}`, tone: "neutral" };
    case "move":
      return { sentence: `You gave the task to ${actor}.`, tone: "neutral" };
    case "changes": {
      // The space belongs to the name, so that without an actor the sentence reads "You asked for
      // changes".
      const whom = event.actor ? ` ${actor}` : "";
      return { sentence: `You asked${whom} for changes${endWith(event.reason)}`, tone: "neutral" };
    }
    case "merge":
      return { sentence: `The work of ${actor} was merged into your branch.`, tone: "verified" };
  }
}

function endWith(words: string | undefined): string {
  return words ? `: "${words}"` : ".";
}

/**
 * A failed check is told first, even if no records were counted. Only an intact record with
 * nothing in it stays silent.
 */
function verifySentence({ verified, checked }: TimelineVerify): Said | null {
  if (!verified) {
    return { sentence: "The record has been changed since it was written.", tone: "alarm" };
  }
  // An omitted count isn't 0, so such a check still gets its sentence.
  if (checked === 0) return null;
  const sentence = `${integrityLabels.verified}. ${chainIntactSentence(checked)} It doesn't mean the work is correct.`;
  // Neutral rather than verified, because an intact record says nothing about the quality of the
  // work.
  return { sentence, tone: "neutral" };
}
