/*
 * Asks the bridge for the guard's status while a run key is given, and returns the latest answer
 * for that key. Each answer schedules the next request, so requests of one effect don't overlap,
 * and the cleanup ends the chain.
 */
import { useEffect, useState } from "react";
import { answeredLook, type GuardLook, guardStatusRecheckDelay } from "../../connect/guardLook.js";
import { getTavrinBridge } from "../../lib/bridge.js";

const NOT_ASKED: GuardLook = { kind: "not-asked" };
const LOOKING: GuardLook = { kind: "looking" };

/**
 * Checks about once a minute whether the guard is set up, while a run is shown for which that
 * matters.
 */
export function useGuardLook(runKey: string | null): GuardLook {
  // The key is kept with the answer, so an answer for the previous run is never shown for a new
  // one.
  const [held, setHeld] = useState<{ runKey: string | null; look: GuardLook }>();
  useEffect(() => {
    const bridge = getTavrinBridge();
    if (runKey === null || !bridge) return;
    let isOver = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const lookAgain = async () => {
      const look = await bridge
        .guardStatusRecent()
        .then(answeredLook, (): GuardLook => ({ kind: "failed" }));
      // Without this, an answer that arrives after the cleanup would start a timer that nothing
      // clears.
      if (isOver) return;
      setHeld({ runKey, look });
      timer = setTimeout(lookAgain, guardStatusRecheckDelay(look, Date.now()));
    };
    void lookAgain();
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [runKey]);
  if (runKey === null) return NOT_ASKED;
  return held?.runKey === runKey ? held.look : LOOKING;
}
