export interface LaneAct<Phase> {
  /** Undefined: nothing was begun, or nothing is left to tell. */
  phase(): Phase | undefined;
  set(phase: Phase | undefined): void;
  /** Ends a step. If no control shows the act any more, the outcome is a toast. */
  finish(phase: Phase | undefined, outcome: string): void;
}
