import { useCallback, useEffect, useRef } from "react";

/** Whether the component that asks is still on the screen: else an outcome needs another place. */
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
