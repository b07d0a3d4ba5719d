import { useEffect, useRef } from "react";
import { useLocation, useNavigate } from "react-router";
import { isJsonObject } from "../../../common/lib/json.js";

/**
 * Resumes a project if the link to this page asked for it. This happens only once, even if the page
 * is reloaded.
 */
export function useResumeRequest(resume: () => void): void {
  const { state, pathname, search } = useLocation();
  const navigate = useNavigate();
  const newest = useRef(resume);
  newest.current = resume;
  const isAsked = isJsonObject(state) && Boolean(state.resume);
  useEffect(() => {
    if (!isAsked) return;
    void navigate(pathname + search, { replace: true, state: null });
    newest.current();
  }, [isAsked, pathname, search, navigate]);
}
