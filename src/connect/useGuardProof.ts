/*
 * Asks the bridge for the guard's install state and, on request, for a dry run, and keeps the
 * answers as React state. Both share one counter: a check takes a new number, while a dry run only
 * remembers the current one. So a later check makes a running dry run stale, but a dry run doesn't
 * disturb a check.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import type { ProvisionReport } from "../../common/agents/connectStatus.js";
import type { TavrinBridge } from "../../common/bridge.js";
import type { GuardDryRunResult, GuardInstallState } from "../../common/guard/guardStatus.js";
import { plainErrorText } from "../lib/errorTexts.js";
import { dryRunInstallState } from "./guardSetupTexts.js";

type GuardBridge = Pick<TavrinBridge, "guardStatus" | "guardDryRun">;

interface GuardProof {
  /** Null until the first check has finished. */
  install: GuardInstallState | null;
  lookError: string | null;
  looking: boolean;
  asking: boolean;
  dryRun: GuardDryRunResult | null;
  look(): void;
  tryExample(): void;
}

/** Checks the guard when the component mounts, after each connect, and on request. */
export function useGuardProof(bridge: GuardBridge, report: ProvisionReport): GuardProof {
  const [install, setInstall] = useState<GuardInstallState | null>(null);
  const [lookError, setLookError] = useState<string | null>(null);
  const [looking, setLooking] = useState(false);
  const [asking, setAsking] = useState(false);
  const [dryRun, setDryRun] = useState<GuardDryRunResult | null>(null);
  /** The number of the newest check. Answers to earlier checks are dropped. */
  const count = useRef(0);

  const look = useCallback(async () => {
    // If check 2 starts while check 1 waits, the answer to 1 finds the counter at 2 and is
    // dropped. `looking` then stays true until check 2 clears it.
    count.current += 1;
    const mine = count.current;
    setLooking(true);
    setDryRun(null);
    let answer: GuardInstallState | null = null;
    let failure: string | null = null;
    try {
      answer = await bridge.guardStatus();
    } catch (error) {
      failure = plainErrorText(error);
    }
    if (mine !== count.current) return;
    // Both are set each time, so a success clears the old error and a failure clears the old
    // install state back to null.
    setInstall(answer);
    setLookError(failure);
    setLooking(false);
  }, [bridge]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: checks again after each connect, which may have changed the guard
  useEffect(() => {
    void look();
    return () => {
      // Moving the counter on makes pending answers stale when the component unmounts or when the
      // bridge or the report changes.
      count.current += 1;
    };
  }, [look, report]);

  async function tryExample() {
    if (asking) return;
    const mine = count.current;
    setAsking(true);
    setDryRun(null);
    const result = await bridge.guardDryRun().catch(
      (error): GuardDryRunResult => ({
        ok: false,
        example: "",
        reason: "failed",
        detail: plainErrorText(error),
      }),
    );
    // Cleared before the stale test. Otherwise a dropped answer would leave `asking` true, and the
    // check at the top would block later tries.
    setAsking(false);
    if (mine !== count.current) return;
    // A dry run that reveals an install state updates that state instead of being shown as a
    // result.
    const found = dryRunInstallState(result);
    if (found) setInstall(found);
    else setDryRun(result);
  }

  return {
    install,
    lookError,
    looking,
    asking,
    dryRun,
    look: () => void look(),
    tryExample: () => void tryExample(),
  };
}
