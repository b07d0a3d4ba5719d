/*
 * Turns the signal blocks in a packet's text into records. Each block's body is split into
 * `key=value` lines, the known keys are taken out one by one, and what is left becomes the extras.
 */
import { headingBodies } from "../../common/board/packet/signalPayloads.js";
import { withoutDirections } from "../../common/lib/signalText.js";
import type { SignalRecord } from "./packetRecord.js";

/** Parses all signal blocks below a heading, including repeated ones. */
export function parseSignalBlocks(text: string): SignalRecord[] {
  return Array.from(headingBodies(text, /```[a-z]*\r?\n/gi), (found) => signalRecord(found.text));
}

function signalRecord(body: string): SignalRecord {
  const values = new Map<string, string>();
  for (const line of body.split("\n")) {
    const equals = line.indexOf("=");
    const key = line.slice(0, Math.max(0, equals)).trimEnd();
    // Keys are stored in lower case, so `Owner` replaces an earlier `owner`. A line without an
    // equals sign gives an empty key and is skipped.
    if (/^[a-z]\w*$/i.test(key)) values.set(key.toLowerCase(), line.slice(equals + 1).trim());
  }
  const take = (key: string) => {
    const value = values.get(key);
    values.delete(key);
    return value ?? null;
  };
  /**
   * These texts are quoted in sentences, so characters that change the reading direction are
   * removed.
   */
  const takeWords = (key: string) => {
    const words = take(key);
    return words && withoutDirections(words);
  };
  // `extras` must stay last, because each `take` before it removes its key from the map.
  return {
    task: take("task"),
    state: take("state"),
    owner: take("owner"),
    reviewer: take("reviewer"),
    action: take("action"),
    verdict: takeWords("verdict"),
    report: take("report"),
    next: takeWords("next"),
    at: take("at"),
    extras: Object.fromEntries(values),
  };
}
