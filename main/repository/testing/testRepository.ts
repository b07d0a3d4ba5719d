import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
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
  write(files: Record<string, string>): void;
  commit(files: Record<string, string>): void;
}

export function repositoryAt(top: string): TestRepository {
  const git = (...gitArguments: string[]) =>
    execFileSync("git", ["-C", top, ...gitArguments], { encoding: "utf8", stdio: "pipe" }).trim();
  const write = (files: Record<string, string>) => {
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

/** Creates a repository with one commit. */
export function makeTestRepository(
  top: string,
  files: Record<string, string> = { "README.md": "hello\n" },
): TestRepository {
  mkdirSync(top, { recursive: true });
  const repository = repositoryAt(top);
  repository.git("init", "--quiet");
  repository.commit(files);
  return repository;
}
