/**
 * Keeps the last output of failed checks. The record stores only their result, so the page keeps
 * the output until the same copy is checked again.
 */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { isText, membersOf, parseJson } from "../../common/lib/json.js";
import { listOf, objectOf, optional } from "../../common/lib/typeChecks.js";
import { readStored, whenStoredValuesOpen, writeStored } from "../lib/storedValues.js";
import { normalizePathKey } from "./laneRecords.js";

/** The output has already been made safe for display. */
interface CheckOutput {
  name: string;
  output: string;
  /** What the copy lacks, if the check may have failed only because of that. */
  hint?: string | undefined;
  /** A command that may help. */
  remedy?: string | undefined;
}

interface KeptOutputs {
  /** The summary of the checks' result. */
  summary: string;
  outputs: readonly CheckOutput[];
}

const STORAGE_KEY = "corvane.checkOutputs";
const MOST_COPIES = 20;

/** By isolated copy. The one checked last is at the end. */
const kept = createStore<ReadonlyMap<string, KeptOutputs>>()(() => new Map());

const isKept = objectOf<KeptOutputs>({
  summary: isText,
  outputs: listOf(
    objectOf<CheckOutput>({
      name: isText,
      output: isText,
      hint: optional(isText),
      remedy: optional(isText),
    }),
  ),
});

whenStoredValuesOpen(() => {
  const stored = Object.entries(membersOf(parseJson(readStored(STORAGE_KEY) ?? "")));
  const readable = stored.flatMap(([copy, value]) =>
    isKept(value) ? [[copy, value] satisfies [string, KeptOutputs]] : [],
  );
  kept.setState(new Map(readable), true);
});

export function keepCheckOutputs(workspacePath: string, checked: KeptOutputs): void {
  const copy = normalizePathKey(workspacePath);
  const others = [...kept.getState()].filter(([other]) => other !== copy);
  const own = checked.outputs.length > 0 ? [[copy, checked] as const] : [];
  const next = new Map([...others, ...own].slice(-MOST_COPIES));
  kept.setState(next, true);
  writeStored(STORAGE_KEY, JSON.stringify(Object.fromEntries(next)));
}

/**
 * `summary` is the result beside which the output is shown. Output of another result isn't
 * returned.
 */
export function useCheckOutputs(
  workspacePath: string | null,
  summary: string | undefined,
): readonly CheckOutput[] {
  const found = useStore(kept, (all) => all.get(normalizePathKey(workspacePath ?? "")));
  return found && found.summary === summary ? found.outputs : [];
}
