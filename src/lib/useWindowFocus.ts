import { useEffect, useRef } from "react";

/** Calls the newest function each time the operator returns to the window. */
export function useWindowFocus(comeBack: () => void): void {
  const newest = useRef(comeBack);
  newest.current = comeBack;
  useEffect(() => {
    const call = () => newest.current();
    window.addEventListener("focus", call);
    return () => window.removeEventListener("focus", call);
  }, []);
}
