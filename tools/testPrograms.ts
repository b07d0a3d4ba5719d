import { readdirSync } from "node:fs";
import { basename, join } from "node:path";
import { build } from "vite";
import type { TestProject } from "vitest/node";
import { forNode } from "./build.js";
import { removeAtExit } from "./testFolders.js";

declare module "vitest" {
  interface ProvidedContext {
    /** The folder with the programs that tests start, each as one JavaScript file. */
    testProgramFolder: string;
  }
}

/**
 * Builds what tests start as a process of its own: every `name.program.ts`. Node.js reads TypeScript
 * only through a loader, which takes longer than most of these programs.
 */
export default async function buildTestPrograms(project: TestProject): Promise<void> {
  const folder = `build/programs-${process.pid}-${project.name}`;
  removeAtExit(folder);
  const programs = readdirSync("main", { recursive: true, encoding: "utf8" })
    .filter((file) => file.endsWith(".program.ts"))
    .map((file) => [basename(file, ".program.ts"), join("main", file)]);
  const { build: options, ...config } = forNode(folder);
  await build({
    ...config,
    build: { ...options, ssr: true, rollupOptions: { input: Object.fromEntries(programs) } },
  });
  project.provide("testProgramFolder", join(folder, "main"));
}
