import type { PageTransport } from "../platform/desktop.js";
import { createPageBridge } from "./pageBridge.js";

/** Available only in this script, not in the page's own. */
declare const transport: PageTransport;

Object.defineProperty(window, "tavrin", {
  value: Object.freeze(createPageBridge(transport)),
  enumerable: true,
});
