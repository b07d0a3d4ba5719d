import type { TavrinBridge } from "../../common/bridge.js";

declare global {
  interface Window {
    /** Absent in an ordinary browser. */
    tavrin?: TavrinBridge;
    __corvaneDiagnosticsInstalled?: boolean;
  }
}
