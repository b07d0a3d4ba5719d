import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setGitSettings } from "../main/repository/testing/gitSettings.js";

/**
 * Gives the tests the same surroundings on every machine. Must be called before Vitest starts its
 * workers, which take over the environment.
 */
export function surroundTests(): void {
  // In production, React lacks what tests of pages need.
  process.env.NODE_ENV = "test";
  // A git hook that starts the tests passes on where its own repository lies.
  for (const name of Object.keys(process.env)) {
    if (name.startsWith("GIT_")) delete process.env[name];
  }
  // Many account names have such letters, and folders for temporary files are often named after
  // them. So whoever forgets a pair of quotes sees it at once.
  const folder = mkdtempSync(join(tmpdir(), "Ana Müller-"));
  process.env.TMPDIR = folder;
  setGitSettings(join(folder, "gitconfig"));
  process.once("exit", () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
}
