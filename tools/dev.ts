import { createServer } from "vite";
import { buildApplication } from "./build.js";
import { installBrowser } from "./systemPackages.js";

installBrowser();
await buildApplication();
// The build has set this to "production", in which the page would reload for every change.
process.env.NODE_ENV = "development";
const server = await createServer();
await server.listen();
// When the application ends, this process and the server end too.
await import(new URL("../build/main/main.js", import.meta.url).href);
