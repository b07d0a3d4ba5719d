import type { TavrinBridge } from "../../common/bridge.js";

declare global {
  interface Window {
    /** Absent when the page is opened in an ordinary browser. */
    tavrin?: TavrinBridge;
    __corvaneDiagnosticsInstalled?: boolean;
  }
}
