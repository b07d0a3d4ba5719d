import type { PageFacts } from "../../common/bridge.js";
import type { PageTransport } from "../platform/desktop.js";
import { createPageBridge } from "./pageBridge.js";

/** Available only in this script, not in the page's own. */
declare const transport: PageTransport;
declare const facts: PageFacts;

Object.defineProperty(window, "tavrin", {
  value: Object.freeze({ ...createPageBridge(transport), ...facts }),
  enumerable: true,
});
