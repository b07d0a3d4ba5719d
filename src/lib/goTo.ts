import { useCallback, useEffect, useRef } from "react";
import { useLocation, useNavigate } from "react-router";

interface Options {
  /** Data for the new page that isn't part of its address. */
  state?: unknown;
  /** Replaces the current history entry, so that "back" skips the page being left. */
  replace?: boolean;
}

/**
 * Returns a function that navigates to an address. Going to the current path with another fragment
 * or state replaces the history entry; otherwise "back" would lead to the same page again.
 */
export function useGoTo(): (to: string, options?: Options) => void {
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const here = useRef(pathname);
  useEffect(() => {
    here.current = pathname;
  }, [pathname]);
  return useCallback(
    (to, { state, replace = false } = {}) => {
      const path = to.split(/[?#]/)[0];
      void navigate(to, { state, replace: replace || path === here.current });
    },
    [navigate],
  );
}
