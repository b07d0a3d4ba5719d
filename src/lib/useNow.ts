import { useEffect, useState } from "react";

/**
 * The current time, updated regularly so that ages on screen stay correct. Pass null to stop the
 * updates.
 */
export function useNow(intervalMs: number | null = 30_000): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (intervalMs === null) return;
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), intervalMs);
    return () => clearInterval(timer);
  }, [intervalMs]);
  return now;
}
