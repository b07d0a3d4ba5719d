import { mkdirSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setGitSettings } from "../main/repository/testing/gitSettings.js";
import { clearAtExit } from "./testFolders.js";

/**
 * What tests see of the machine's environment: where its programs lie, and how the run goes on.
 * Everything else could change a result, or lead a test to the settings, keys or desktop of whoever
 * runs it. A git hook that starts the tests even names its own repository there, and `npm test` asks
 * for colours in a terminal, which a test would read in the output of its programs.
 */
const KEPT = /^(?:PATH|PATHEXT|SYSTEMROOT|COMSPEC|CI|TERM|NO_COLOR|VITEST_.*|\w+_PROXY)$/i;

/**
 * Gives the tests the same surroundings on every machine. Must be called before Vitest starts its
 * workers, which take over the environment.
 */
export function surroundTests(): void {
  // Many account names have such letters, and folders for temporary files are often named after
  // them. So whoever forgets a pair of quotes sees it at once.
  const folder = mkdtempSync(join(tmpdir(), "Ana Müller-"));
  const home = join(folder, "home");
  mkdirSync(home);
  clearAtExit(folder);

  for (const name of Object.keys(process.env)) if (!KEPT.test(name)) delete process.env[name];
  // In production, React lacks what tests of pages need.
  const own = { HOME: home, TMPDIR: folder, LANG: "C.UTF-8", NODE_ENV: "test" };
  Object.assign(process.env, own);
  setGitSettings(join(home, ".gitconfig"));
}
