import { build, preview } from "vite";

/** Serves the built page: a development server's looser policy would hide what is blocked. */
const configFile = "vite.web.config.ts";
await build({ configFile, logLevel: "warn" });
// Work that a browser holds belongs to one address, so the port changes only on request.
const port = Number(process.argv[2]);
const server = await preview({ configFile, ...(port > 0 && { preview: { port } }) });
server.printUrls();
