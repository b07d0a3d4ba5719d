import { useEffect, useState } from "react";
import { isAnalyticsTransportReady } from "./flusher.js";

/** Whether events can be sent at all. False until the main process has answered. */
export function useAnalyticsTransportReady(): boolean {
  const [ready, setReady] = useState(false);
  useEffect(() => {
    let closed = false;
    void isAnalyticsTransportReady().then((answer) => !closed && setReady(answer));
    return () => {
      closed = true;
    };
  }, []);
  return ready;
}
