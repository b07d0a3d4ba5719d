import { build, preview } from "vite";

/** Serves the built page: a development server's looser policy would hide what is blocked. */
const configFile = "vite.web.config.ts";
await build({ configFile, logLevel: "warn" });
// The port is fixed, because the work that a browser holds belongs to an address.
const server = await preview({ configFile });
server.printUrls();
