import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { build, type InlineConfig } from "vite";
import { writeFileAtomic } from "../main/platform/wholeFiles.js";

interface Companion {
  /** What coding tools start. */
  program: string;
  entry: string;
  script: string;
}

const COMPANIONS: readonly Companion[] = [
  {
    program: "corvane-connect",
    entry: "companions/connect/main.ts",
    script: "corvane-connect.mjs",
  },
  // The console spares processes whose command line holds this name.
  { program: "tavrin-mcp", entry: "companions/server/main.ts", script: "tavrin.mcp.mjs" },
  { program: "corvane-hook", entry: "companions/hook/main.ts", script: "corvane-hook.mjs" },
];

/**
 * The programs around the console, which coding tools start without it. Each is one file that loads
 * no package. A coding tool may start one at any moment, so files are replaced whole.
 */
export async function buildCompanions(folder: string): Promise<void> {
  // A hook on Windows must be a native program, which only an installer can bring.
  if (process.platform === "win32") return;
  await mkdir(folder, { recursive: true });
  await Promise.all(
    COMPANIONS.map(async ({ program, entry, script }) => {
      await writeFileAtomic(join(folder, script), await bundled(entry));
      await writeFileAtomic(join(folder, program), launcherOf(script), { mode: 0o755 });
    }),
  );
}

async function bundled(entry: string): Promise<string> {
  const config: InlineConfig = {
    logLevel: "warn",
    configFile: false,
    publicDir: false,
    ssr: { noExternal: true },
    build: {
      ssr: entry,
      target: "node20",
      write: false,
      rollupOptions: { output: { codeSplitting: false } },
    },
  };
  const [built] = [await build(config)].flat();
  const files = built && "output" in built ? built.output : [];
  const [file] = files;
  if (file?.type !== "chunk" || files.length !== 1) throw new Error(`${entry} isn't one file`);
  return file.code;
}

/** Starts the script beside it, with the Node.js of this build or, once that is gone, with any. */
function launcherOf(script: string): string {
  const node = process.execPath.replaceAll("'", `'"'"'`);
  return `#!/bin/sh
node='${node}'
[ -x "$node" ] || node=node
file=$0
[ -h "$file" ] && file=$(readlink -f "$file")
exec "$node" "\${file%/*}/${script}" "$@"
`;
}
