import { resolve } from "node:path";
import { inject } from "vitest";

/** The file of a test's second program, as Node.js runs it: built from `name.program.ts`. */
export function testProgram(name: string): string {
  return resolve(inject("testProgramFolder"), `${name}.js`);
}
