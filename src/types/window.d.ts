import type { PageFacts, TavrinBridge } from "../../common/bridge.js";

declare global {
  interface Window {
    /** Absent in an ordinary browser. */
    tavrin?: TavrinBridge & PageFacts;
    __corvaneDiagnosticsInstalled?: boolean;
  }
}
