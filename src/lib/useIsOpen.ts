import { useCallback, useEffect, useRef } from "react";

/**
 * Returns a function that says whether the component is still on screen. If it isn't, the result of
 * an action has to be shown elsewhere.
 */
export function useIsOpen(): () => boolean {
  const isOpen = useRef(true);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  return useCallback(() => isOpen.current, []);
}
