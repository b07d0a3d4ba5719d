import type { PageTransport } from "../platform/desktop.js";
import { createPageBridge } from "./pageBridge.js";

/** In the scope of this script alone; the page's own scripts never see it. */
declare const transport: PageTransport;

Object.defineProperty(window, "tavrin", {
  value: Object.freeze(createPageBridge(transport)),
  enumerable: true,
});
