import { existsSync, mkdirSync, mkdtempSync, readdirSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { KNOWN_AGENTS } from "../common/agents/agentPrograms.js";
import { setGitSettings } from "../main/repository/testing/gitSettings.js";
import { mendPath } from "../main/shell/npmEnvironment.js";
import { clearAtExit, removeAtExit } from "./testFolders.js";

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

  // As the application does at its start, and before the home folder changes.
  mendPath();
  process.env.PATH = (process.env.PATH ?? "").split(delimiter).map(withoutAgents).join(delimiter);

  for (const name of Object.keys(process.env)) if (!KEPT.test(name)) delete process.env[name];
  // In production, React lacks what tests of pages need.
  const own = { HOME: home, TMPDIR: folder, LANG: "C.UTF-8", NODE_ENV: "test" };
  Object.assign(process.env, own);
  setGitSettings(join(home, ".gitconfig"));
}

const AGENTS: readonly string[] = KNOWN_AGENTS;

/**
 * Some tests need an agent that is missing, and others bring their own. So a folder in which one lies
 * is replaced by links to all else that it holds.
 */
function withoutAgents(searched: string): string {
  if (!AGENTS.some((agent) => existsSync(join(searched, agent)))) return searched;
  // Pyenv can't cope with a blank in there.
  const others = mkdtempSync(join(tmpdir(), "programs-"));
  removeAtExit(others);
  for (const name of readdirSync(searched)) {
    if (!AGENTS.includes(name)) symlinkSync(join(searched, name), join(others, name));
  }
  return others;
}
