/**
 * Runs before each test file. Test files share worker processes, because starting one takes longer
 * than most tests, so the state that another file left in modules or the environment is reset here.
 */
import { afterAll, vi } from "vitest";

vi.resetModules();

/**
 * How long tests wait for something that must happen. Only a failure or a busy machine takes this
 * long.
 */
const timeout = 30_000;
type Limits = number | { timeout?: number; interval?: number };
const patient = (limits?: Limits) => (typeof limits === "number" ? limits : { timeout, ...limits });
const { waitFor, waitUntil } = vi;
Object.assign(vi, {
  waitFor: (look: () => unknown, limits?: Limits) => waitFor(look, patient(limits)),
  waitUntil: (look: () => unknown, limits?: Limits) => waitUntil(look, patient(limits)),
});

const environment = { ...process.env };
afterAll(() => {
  Object.assign(vi, { waitFor, waitUntil });
  vi.useRealTimers();
  vi.unstubAllGlobals();
  for (const name of Object.keys(process.env)) {
    if (!(name in environment)) delete process.env[name];
  }
  Object.assign(process.env, environment);
});
