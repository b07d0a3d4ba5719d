import { spawn } from "node:child_process";
import type { Readable } from "node:stream";
import { findProgram } from "../platform/findProgram.js";
import type { StartedProgram } from "../platform/processes.js";

/**
 * When the operator quits but keeps an agent running, the agent still prints into a pipe that this
 * process reads, and the first unread line would end it. So the last thing that this process does
 * is to start a `cat` for every open pipe, which reads it until the agent ends. It can't happen
 * earlier, because then two processes would read and this one could be blocked.
 *
 * On Windows agents end with the application, so nothing needs to be done.
 */

const openOutputs = new Set<Readable>();

/** Includes the outputs of agents that have ended while a process they started still uses them. */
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
      // The pipe was closed at this moment, so nobody writes to it any more.
    }
  }
}
