/**
 * What checks have said about returned texts, by artifact id. It is kept for the whole window, so that
 * an operator who leaves a task's page loses nothing that he has paid for.
 */
import { createStore, useStore } from "zustand";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { type DriftFlag, detectDecisionDrift } from "../../drift/textCheck/decisionDrift.js";
import type { ProjectRecord } from "../../project/projectRecord.js";

interface ComparedReturn {
  /** The complete text. */
  body: string;
  /** The decisions that it seems to go against. */
  flags: readonly DriftFlag[];
  /** The hosted service is comparing the text with the decisions. */
  isCompared: boolean;
  /** How the last such comparison went. */
  note?: string;
}

const store = createStore<Readonly<Record<string, ComparedReturn>>>()(() => ({}));

export function useComparedReturn(artifactId: string): ComparedReturn | undefined {
  return useStore(store, (all) => all[artifactId]);
}

export function comparedReturn(artifactId: string): ComparedReturn | undefined {
  return store.getState()[artifactId];
}

/** Call this when a text arrives. It is compared with the project's decisions on this computer. */
export function keepReturn(
  artifactId: string,
  body: string,
  project: ProjectRecord | undefined,
  kind: "hosted-review" | "manual-return",
): void {
  let flags: readonly DriftFlag[] = [];
  try {
    flags = detectDecisionDrift({ returnBody: body, canon: project?.canon ?? null });
  } catch (error) {
    console.warn(
      `[drift-detect] ${kind} detection failed (return still lands): ${errorMessageOf(error)}`,
    );
  }
  store.setState({ [artifactId]: { body, flags, isCompared: false } });
}

export function changeComparedReturn(artifactId: string, changes: Partial<ComparedReturn>): void {
  store.setState(({ [artifactId]: checks }) =>
    checks ? { [artifactId]: { ...checks, ...changes } } : {},
  );
}
