import { execFileSync } from "node:child_process";
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { devNull, tmpdir } from "node:os";
import path from "node:path";

/** A folder for a test, with its own git settings that are independent of the machine's. */
export interface TestFolder {
  path: string;
  remove(): void;
}

export function makeTestFolder(
  settings = "[user]\nname = Ana\nemail = ana@example.com\n",
): TestFolder {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), "ostrand-git-")));
  const settingsFile = path.join(folder, "gitconfig");
  writeFileSync(
    settingsFile,
    `[init]\ndefaultBranch = main\n[maintenance]\nauto = false\n${settings}`,
  );
  process.env.GIT_CONFIG_GLOBAL = settingsFile;
  process.env.GIT_CONFIG_NOSYSTEM = "1";
  return { path: folder, remove: () => rmSync(folder, { recursive: true, force: true }) };
}

export interface TestRepository {
  top: string;
  /** Runs git and returns its trimmed output. */
  git(...gitArguments: string[]): string;
  write(files: Record<string, string | Buffer>): void;
  commit(files: Record<string, string>): void;
}

export function repositoryAt(top: string): TestRepository {
  const git = (...gitArguments: string[]) =>
    execFileSync("git", ["-C", top, ...gitArguments], { encoding: "utf8", stdio: "pipe" }).trim();
  const write = (files: Record<string, string | Buffer>) => {
    for (const [name, content] of Object.entries(files)) {
      const file = path.join(top, name);
      mkdirSync(path.dirname(file), { recursive: true });
      writeFileSync(file, content);
    }
  };
  const commit = (files: Record<string, string>) => {
    write(files);
    git("add", "--all");
    git("commit", "--quiet", "--allow-empty", "--message", "A change");
  };
  return { top, git, write, commit };
}

/**
 * All files of the repositories that were made before, including git's own. Writing them again is
 * much quicker than starting git.
 */
const madeBefore = new Map<string, Record<string, Buffer>>();

/** Creates a repository with one commit. */
export function makeTestRepository(
  top: string,
  files: Record<string, string> = { "README.md": "hello\n" },
): TestRepository {
  mkdirSync(top, { recursive: true });
  const repository = repositoryAt(top);
  const settings = readFileSync(process.env.GIT_CONFIG_GLOBAL ?? devNull, "utf8");
  const key = readdirSync(top).length === 0 ? JSON.stringify([files, settings]) : "";
  const known = madeBefore.get(key);
  if (known) {
    repository.write(known);
    // Git notes when each file last changed.
    repository.git("update-index", "--refresh");
    return repository;
  }
  repository.git("init", "--quiet");
  repository.commit(files);
  if (key !== "") madeBefore.set(key, filesIn(top));
  return repository;
}

function filesIn(top: string): Record<string, Buffer> {
  const entries = readdirSync(top, { recursive: true, withFileTypes: true });
  const names = entries
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(top, path.join(entry.parentPath, entry.name)));
  return Object.fromEntries(names.map((name) => [name, readFileSync(path.join(top, name))]));
}
