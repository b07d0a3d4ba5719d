/**
 * What failed checks printed last. The record keeps their verdict alone, so this page keeps their words
 * beside it, until the same copy is checked again.
 */
import { useStore } from "zustand";
import { createStore } from "zustand/vanilla";
import { isJsonObject, isText, membersOf, parseJson } from "../../common/lib/json.js";
import { readStored, whenStoredValuesOpen, writeStored } from "../lib/storedValues.js";
import { normalizePathKey } from "./laneRecords.js";

/** As it may be shown. */
export interface CheckOutput {
  name: string;
  output: string;
}

interface KeptOutputs {
  /** Of the checks, as in their verdict. */
  summary: string;
  outputs: readonly CheckOutput[];
}

const STORAGE_KEY = "corvane.checkOutputs";
const MOST_COPIES = 20;

/** By copy, the last one checked at the end. */
const kept = createStore<ReadonlyMap<string, KeptOutputs>>()(() => new Map());

whenStoredValuesOpen(() => {
  const stored = Object.entries(membersOf(parseJson(readStored(STORAGE_KEY) ?? "")));
  const readable = stored.flatMap(([copy, value]) =>
    isKept(value) ? [[copy, value] satisfies [string, KeptOutputs]] : [],
  );
  kept.setState(new Map(readable), true);
});

function isKept(value: unknown): value is KeptOutputs {
  return (
    isJsonObject(value) &&
    isText(value.summary) &&
    Array.isArray(value.outputs) &&
    value.outputs.every((each) => isJsonObject(each) && isText(each.name) && isText(each.output))
  );
}

export function keepCheckOutputs(workspacePath: string, checked: KeptOutputs): void {
  const copy = normalizePathKey(workspacePath);
  const others = [...kept.getState()].filter(([other]) => other !== copy);
  const own = checked.outputs.length > 0 ? [[copy, checked] as const] : [];
  const next = new Map([...others, ...own].slice(-MOST_COPIES));
  kept.setState(next, true);
  writeStored(STORAGE_KEY, JSON.stringify(Object.fromEntries(next)));
}

/** `summary`: of the verdict beside which they are shown. */
export function useCheckOutputs(
  workspacePath: string | null,
  summary: string | undefined,
): readonly CheckOutput[] {
  const found = useStore(kept, (all) => all.get(normalizePathKey(workspacePath ?? "")));
  return found && found.summary === summary ? found.outputs : [];
}
