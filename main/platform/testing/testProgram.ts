import { resolve } from "node:path";
import { inject } from "vitest";

/** The path of a test's second program, which was built from `name.program.ts`. */
export function testProgram(name: string): string {
  return resolve(inject("testProgramFolder"), `${name}.js`);
}
