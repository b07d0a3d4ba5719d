// `npm run agents`: a task's whole road with the real agent programs.
import { setUpPackages } from "./packages.mjs";

setUpPackages();
const { startVitest } = await import("vitest/node");
const trial = await startVitest("test", [], { config: "vitest.agents.config.ts", run: true });
await trial.close();
