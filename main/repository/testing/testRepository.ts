import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  lstatSync,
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
import { gitFoldersOf } from "../git/folders.js";
import { setGitSettings } from "./gitSettings.js";

/** A folder for a test, with its own git settings that are independent of the machine's. */
export interface TestFolder {
  path: string;
  remove(): void;
}

export function makeTestFolder(settings?: string): TestFolder {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), "ostrand-git-")));
  setGitSettings(path.join(folder, "gitconfig"), settings);
  return { path: folder, remove: () => rmSync(folder, { recursive: true, force: true }) };
}

export interface TestRepository {
  top: string;
  /** Runs git and returns its trimmed output. */
  git(...gitArguments: string[]): string;
  write(files: Record<string, string | Buffer>): void;
  commit(files: Record<string, string>): void;
  /** The id of the current commit, read from git's files because that is quicker. */
  head(): Promise<string>;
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
    runInShell(top, COMMIT_ALL);
  };
  const head = async () => {
    const { own, common } = await gitFoldersOf(top);
    const text = readFileSync(path.join(own, "HEAD"), "utf8").trim();
    const reference = /^ref: (.+)/.exec(text)?.[1];
    return reference ? readFileSync(path.join(common, reference), "utf8").trim() : text;
  };
  return { top, git, write, commit, head };
}

/**
 * Lets the repository's own settings name a program, which git starts to fetch what the repository
 * lacks. From then on, it lacks the object.
 */
export function fetchMissingWith({ top, git }: TestRepository, program: string, id: string): void {
  rmSync(path.join(top, ".git/objects", id.slice(0, 2), id.slice(2)));
  const settings = {
    "core.repositoryFormatVersion": "1",
    "extensions.partialClone": "origin",
    "remote.origin.promisor": "true",
    "remote.origin.url": top,
    "remote.origin.uploadPack": program,
  };
  for (const [name, value] of Object.entries(settings)) git("config", name, value);
}

const COMMIT_ALL = "git add --all && git commit --quiet --allow-empty --message 'A change'";

/** Starts git from a shell, which is quicker than starting each command from here. */
function runInShell(folder: string, commands: string): void {
  execFileSync("sh", ["-c", commands], { cwd: folder, stdio: "pipe" });
}

/**
 * All files of the repositories that this worker process made before, including git's own. Writing
 * them again is much quicker than starting git.
 */
const worker: typeof globalThis & { madeRepositories?: Map<string, Record<string, Buffer>> } =
  globalThis;
worker.madeRepositories ??= new Map();
const madeBefore = worker.madeRepositories;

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
    refreshIndex(top);
    return repository;
  }
  repository.write(files);
  runInShell(top, `git init --quiet && ${COMMIT_ALL}`);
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

const SECOND_NS = 1_000_000_000n;

/**
 * Notes in git's index when each file last changed, like `git update-index --refresh`. Otherwise git
 * would take all files for edited until it has read them again.
 */
function refreshIndex(top: string): void {
  const file = path.join(top, ".git", "index");
  const index = readFileSync(file);
  const count = index.readUInt32BE(8);
  for (let entry = 12, done = 0; done < count; done++) {
    const nameEnd = index.indexOf(0, entry + 62);
    const name = index.toString("utf8", entry + 62, nameEnd);
    const status = lstatSync(path.join(top, name), { bigint: true });
    const { ctimeNs, mtimeNs, dev, ino, uid, gid, size } = status;
    const times = [ctimeNs, mtimeNs].flatMap((time) => [time / SECOND_NS, time % SECOND_NS]);
    // Between them stands the file's mode, which hasn't changed.
    const fields = [...times, dev, ino, null, uid, gid, size];
    for (const [at, value] of fields.entries()) {
      if (value !== null) index.writeUInt32BE(Number(BigInt.asUintN(32, value)), entry + 4 * at);
    }
    // Each entry is filled up to a multiple of eight bytes.
    entry += 8 * Math.ceil((nameEnd + 1 - entry) / 8);
  }
  const end = index.length - 20;
  createHash("sha1").update(index.subarray(0, end)).digest().copy(index, end);
  writeFileSync(file, index);
}
