// `npm run bench`: how long the paths take that grow with a board.
import { runVitest } from "./packages.mjs";

await runVitest("vitest.bench.config.ts");
