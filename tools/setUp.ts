/**
 * Prepares what `npm start` needs besides the packages: a browser to draw the windows, and the
 * build.
 */
import { buildApplication } from "./build.js";
import { installBrowser } from "./systemPackages.js";

installBrowser();
console.log("Building the application…");
await buildApplication();
