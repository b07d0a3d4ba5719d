/**
 * Prepares what `npm start` needs besides the packages: a browser to draw the windows, and the
 * build.
 */
import { buildApplication } from "./build.js";
import { BROWSER, installSystemPackages } from "./systemPackages.js";

installSystemPackages([BROWSER]);
console.log("Building the application…");
await buildApplication();
