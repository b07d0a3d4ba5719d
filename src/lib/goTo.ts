import { useCallback, useEffect, useRef } from "react";
import { useLocation, useNavigate } from "react-router-dom";

interface Options {
  /** What the page is told beside its address. */
  state?: unknown;
  /** "Back" then skips the page that is left. */
  replace?: boolean;
}

/**
 * Goes to another address of the page. To go where one already is, with another fragment or state,
 * replaces the history entry: otherwise "back" would lead to the same page again.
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
