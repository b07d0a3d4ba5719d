import { createServer } from "vite";
import { buildApplication } from "./build.js";
import { BROWSER, installSystemPackages } from "./systemPackages.js";

installSystemPackages([BROWSER]);
await buildApplication();
const server = await createServer();
await server.listen();
process.env.NODE_ENV = "development";
// When the application ends, this process and the server end too.
await import(new URL("../build/main/main.js", import.meta.url).href);
