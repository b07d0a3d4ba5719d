import { chmod, mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { pause } from "../../platform/heldFiles.js";

/** Creates a small shell program, and missing folders in its path. */
export async function makeProgram(file: string, script: string): Promise<string> {
  await mkdir(path.dirname(file), { recursive: true });
  await writeFile(file, `#!/bin/sh\n${script}\n`);
  await chmod(file, 0o755);
  return file;
}

/** How a stand-in program was started. */
interface SeenStart {
  args: string[];
  env: Record<string, string>;
  cwd: string;
}

/**
 * Creates a real program that writes its arguments and environment to a file beside itself. `wait`
 * is shell code that runs first.
 */
export async function makeStandIn(
  folder: string,
  name: string,
  wait = "",
): Promise<{ program: string; seen(): Promise<SeenStart>; wasStarted(): Promise<boolean> }> {
  const program = path.join(folder, name);
  const report = `${program}.json`;
  const noteStart = `
    const { renameSync, writeFileSync } = require("node:fs");
    const [report, ...args] = process.argv.slice(1);
    const { env } = process;
    writeFileSync(report + ".part", JSON.stringify({ args, env, cwd: process.cwd() }));
    renameSync(report + ".part", report);`;
  await makeProgram(
    program,
    `${wait}\nexec '${process.execPath}' -e '${noteStart}' -- '${report}' "$@"`,
  );

  const read = () => readFile(report, "utf8").catch(() => undefined);
  return {
    program,
    async seen() {
      for (;;) {
        const text = await read();
        if (text !== undefined) return JSON.parse(text);
        await pause(20);
      }
    },
    async wasStarted() {
      await pause(300);
      return (await read()) !== undefined;
    },
  };
}
