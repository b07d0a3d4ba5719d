import { useEffect, useRef } from "react";

/** Runs the effect each time the condition changes from false to true. */
export function useEffectOnTurn(holds: boolean, effect: () => void): void {
  const held = useRef(holds);
  useEffect(() => {
    if (holds && !held.current) effect();
    held.current = holds;
  });
}
