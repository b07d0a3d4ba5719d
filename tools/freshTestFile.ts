/**
 * Test files share worker processes, since a process of its own costs a file more than its tests do.
 * This runs before each file, so that none finds what another left in modules or in the environment.
 */
import { afterAll, vi } from "vitest";

vi.resetModules();

const environment = { ...process.env };
afterAll(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  for (const name of Object.keys(process.env)) {
    if (!(name in environment)) delete process.env[name];
  }
  Object.assign(process.env, environment);
});
