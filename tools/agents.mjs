// `npm run agents`: a task's whole road with the real agent programs.
import { runVitest } from "./packages.mjs";

await runVitest("vitest.agents.config.ts");
