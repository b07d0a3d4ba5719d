import type { TestProject } from "vitest/node";
import { buildApplication } from "../tools/build.js";
import { removeAtExit } from "../tools/testFolders.js";

declare module "vitest" {
  interface ProvidedContext {
    /** The folder with the application under test. */
    applicationFolder: string;
  }
}

/**
 * Builds with these environment variables, and in the same way as for operators. Vitest sets
 * `NODE_ENV` to "test", which would lead to a slower page.
 */
export async function withBuildVariables(
  variables: Record<string, string>,
  build: () => Promise<unknown>,
): Promise<void> {
  const { NODE_ENV } = process.env;
  Object.assign(process.env, variables, { NODE_ENV: "production" });
  await build();
  for (const name of Object.keys(variables)) delete process.env[name];
  process.env.NODE_ENV = NODE_ENV;
}

/** Builds the application for the journeys, separately from the build that `npm start` uses. */
export default async function buildOnce(project: TestProject): Promise<void> {
  const folder = `build/journeys-${process.pid}`;
  removeAtExit(folder);
  await withBuildVariables({}, () => buildApplication(folder));
  project.provide("applicationFolder", folder);
}
