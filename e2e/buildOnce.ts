import { rm } from "node:fs/promises";
import type { TestProject } from "vitest/node";
import { buildApplication } from "../tools/build.js";

declare module "vitest" {
  interface ProvidedContext {
    /** The folder with the application under test. */
    applicationFolder: string;
  }
}

/** Builds the application for the journeys, separately from the build that `npm start` uses. */
export default async function buildOnce(project: TestProject): Promise<() => Promise<void>> {
  const folder = `build/journeys-${process.pid}`;
  const { NODE_ENV } = process.env;
  // Vitest sets this to "test", which would build the page differently from the one that operators
  // get.
  process.env.NODE_ENV = "production";
  await buildApplication(folder);
  process.env.NODE_ENV = NODE_ENV;
  project.provide("applicationFolder", folder);
  return () => rm(folder, { recursive: true, force: true });
}
