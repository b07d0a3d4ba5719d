import { useEffect, useRef } from "react";
import { useLocation, useNavigate } from "react-router-dom";
import { isJsonObject } from "../../../common/lib/json.js";

/** Takes a task up again when the address that led here asks for it: once, also after a reload. */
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
