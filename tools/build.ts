import { cp } from "node:fs/promises";
import { build, type InlineConfig } from "vite";
import { buildCompanions } from "./companions.js";

/**
 * Builds the whole application: the page, its bridge, the main process and the companion programs.
 */
export async function buildApplication(folder = "build"): Promise<void> {
  await Promise.all([
    build({ logLevel: "warn", build: { outDir: `${folder}/dist`, emptyOutDir: true } }),
    build(pageBridge(folder)),
    build(mainProcess(folder)),
    buildCompanions(`${folder}/connect`),
    cp("main/verify/surroundings/python", `${folder}/main/python`, { recursive: true }),
    cp("build-resources", `${folder}/build-resources`, { recursive: true }),
  ]);
}

/** Built as one classic script, because it runs before the page's own scripts. */
function pageBridge(folder: string): InlineConfig {
  return {
    ...forNode(folder),
    build: {
      ...forNode(folder).build,
      rollupOptions: {
        input: "main/shell/pageBridgeEntry.ts",
        output: { format: "iife", entryFileNames: "pageBridge.js" },
      },
    },
  };
}

/** Packages aren't bundled; Node.js loads them from `node_modules`. */
function mainProcess(folder: string): InlineConfig {
  return {
    ...forNode(folder),
    build: {
      ...forNode(folder).build,
      sourcemap: true,
      ssr: "main/shell/main.ts",
      rollupOptions: { output: { entryFileNames: "main.js" } },
    },
  };
}

export function forNode(folder: string): InlineConfig {
  return {
    logLevel: "warn",
    configFile: false,
    publicDir: false,
    build: { outDir: `${folder}/main`, emptyOutDir: false, target: "node20" },
  };
}
