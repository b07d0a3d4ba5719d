import {
  createContext,
  type ReactNode,
  useContext,
  useLayoutEffect,
  useMemo,
  useState,
} from "react";
import { useLocation } from "react-router";
import { surfaceKey } from "../../common/shell/navigation.js";
import "./pageSurface.css";

type SetReading = (reading: boolean) => void;
const FirstRead = createContext<SetReading>(() => {});

/**
 * Wraps every page and sets a test id for tools that take screenshots: `agents-loading` while the
 * page waits for its first data, then `agents-surface`.
 */
export function PageSurface({ children }: { children: ReactNode }) {
  const { pathname, search, hash } = useLocation();
  const [readers, setReaders] = useState(0);
  const report = useMemo<SetReading>(
    () => (reading) => setReaders((before) => before + (reading ? 1 : -1)),
    [],
  );
  const key = surfaceKey(`#${pathname}${search}${hash}`);
  return (
    <div className="page-surface" data-testid={`${key}-${readers > 0 ? "loading" : "surface"}`}>
      <FirstRead value={report}>{children}</FirstRead>
    </div>
  );
}

/** Call this in a page, or a part of one, that waits for its first data. */
export function useFirstRead(reading: boolean): void {
  const report = useContext(FirstRead);
  useLayoutEffect(() => {
    if (!reading) return;
    report(true);
    return () => report(false);
  }, [reading, report]);
}
