import { useEffect, useRef } from "react";

/** Runs each time that the condition begins to hold. */
export function useEffectOnTurn(holds: boolean, effect: () => void): void {
  const held = useRef(holds);
  useEffect(() => {
    if (holds && !held.current) effect();
    held.current = holds;
  });
}
