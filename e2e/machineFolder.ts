import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestProject } from "vitest/node";
import { clearAtExit } from "../tools/testFolders.js";

declare module "vitest" {
  interface ProvidedContext {
    /** The folder with the home folders of all machines of this run. */
    machineFolder: string;
  }
}

/** Whatever still runs on the machines ends with the run. A worker that was killed closes none. */
export default function makeMachineFolder(project: TestProject): void {
  const folder = mkdtempSync(join(tmpdir(), "journeys-"));
  clearAtExit(folder);
  project.provide("machineFolder", folder);
}
