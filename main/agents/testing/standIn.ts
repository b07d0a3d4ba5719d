import { chmod, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { pause } from "../../platform/heldFiles.js";

/** What a stand-in program was started with. */
export interface SeenStart {
  args: string[];
  env: Record<string, string>;
  cwd: string;
}

/**
 * A real program that writes down how it was started, beside itself. `wait` is shell text that it
 * runs first.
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
  await writeFile(
    program,
    `#!/bin/sh\n${wait}\nexec '${process.execPath}' -e '${noteStart}' -- '${report}' "$@"\n`,
  );
  await chmod(program, 0o755);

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
