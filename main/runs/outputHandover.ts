import { spawn } from "node:child_process";
import type { Readable } from "node:stream";
import { findProgram } from "../platform/findProgram.js";
import type { StartedProgram } from "../platform/processes.js";

/**
 * An agent that the operator keeps running at quit still prints into a pipe whose other end is
 * ours, and would die of the first line that nobody reads. So the very last act of this process
 * gives every open pipe to a `cat` that empties it until the agent ends. Earlier would be wrong:
 * two programs would read, and the shared pipe would block this one.
 *
 * Windows ends the agents with the application, so there is nothing to hand over.
 */

const openOutputs = new Set<Readable>();

/** Covers also the outputs of an agent that has ended, while a program it started holds them. */
export function handOverAtExit({ stdout, stderr }: StartedProgram): void {
  if (process.platform === "win32") return;
  if (!process.listeners("exit").includes(emptyOpenOutputs)) process.on("exit", emptyOpenOutputs);
  for (const output of [stdout, stderr]) {
    openOutputs.add(output);
    output.once("close", () => openOutputs.delete(output));
  }
}

function emptyOpenOutputs(): void {
  const cat = findProgram("cat");
  if (cat === null) return;
  for (const output of openOutputs) {
    try {
      spawn(cat, { stdio: [output, "ignore", "ignore"], detached: true });
    } catch {
      // It closed at this very moment, and nobody writes to it any more.
    }
  }
}
