/*
 * Turns a source kind and a target path into one result that says what is there and what to check
 * next. Unset, URL and missing targets are answered early with an empty result; a folder is then
 * examined whatever its kind, and a single file is accepted for a few kinds only. For a folder,
 * marker files, package data and git state are read side by side, and the frameworks and next
 * checks are derived from them. The empty result also serves as the base of the file result, so
 * callers get the same fields in each case.
 */
import { stat } from "node:fs/promises";
import path from "node:path";
import { isJsonObject, type JsonObject } from "../../common/lib/json.js";
import type { SourceGitState, SourceScanResult } from "../../common/verify/sourceScan.js";
import { orNull } from "../repository/git/answers.js";
import { currentBranch } from "../repository/git/currentBranch.js";
import { tryGit } from "../repository/git/runner.js";
import { topFolder } from "../repository/git/topFolder.js";
import { existingOf } from "./existingOf.js";
import { readPackage } from "./packageManager.js";

/** Examines the source on which agents are to work. It only reads. */

const IMPORTANT_FILES = [
  "package.json",
  "vite.config.ts",
  "vite.config.js",
  "next.config.js",
  "next.config.mjs",
  "tsconfig.json",
  "electron/main.ts",
  "src",
  "tests",
  ".git",
] as const;

/**
 * Ties the framework table to the list above: a file that isn't looked up can't be named there, as
 * it would never be found present.
 */
type ImportantFile = (typeof IMPORTANT_FILES)[number];

/**
 * One hit is enough, either the dependency or one of the files. The labels come out in this order.
 */
const FRAMEWORKS: readonly { label: string; dependency: string; files?: ImportantFile[] }[] = [
  { label: "React", dependency: "react" },
  { label: "Electron", dependency: "electron" },
  { label: "Vite", dependency: "vite", files: ["vite.config.ts", "vite.config.js"] },
  { label: "Next.js", dependency: "next", files: ["next.config.js", "next.config.mjs"] },
  { label: "TypeScript", dependency: "typescript", files: ["tsconfig.json"] },
  { label: "Vitest", dependency: "vitest" },
  { label: "Tailwind", dependency: "tailwindcss" },
];

/**
 * The kinds for which a single file is accepted. With another kind, a target that isn't a folder
 * is unsupported.
 */
const FILE_LABELS = new Map([
  ["automation", "Automation file"],
  ["app-export", "App export file"],
  ["docs", "Document file"],
]);

/**
 * Several results share this one object, so it must be copied, not changed. A null `changedFiles`
 * means that the number isn't known, which differs from 0.
 */
const NO_GIT: SourceGitState = {
  isRepo: false,
  root: null,
  branch: null,
  changedFiles: null,
  status: "unknown",
};

/** Never rejects: what can't be found out is part of the answer. */
export async function scanSource({
  kind,
  target,
}: {
  kind: string;
  target: string;
}): Promise<SourceScanResult> {
  const given = target.trim();
  // Binds the kind, so that each early exit gives only its root, message and status.
  const nothing = (root: string, message: string, status: "unsupported" | "missing") =>
    emptyResult(kind, root, message, status);
  if (kind === "none" || given === "") return nothing("", "No source target set.", "unsupported");
  if (kind === "url") {
    const message = "URL sources are captured by the URL reader, not the repo scanner.";
    return nothing(given, message, "unsupported");
  }
  // A relative target is resolved against this process's current folder.
  const root = path.resolve(given);
  // Any failure counts as missing, a denied access too. That keeps the promise not to reject.
  const status = await stat(root).catch(() => null);
  if (!status) return nothing(root, "Source path does not exist.", "missing");
  if (status.isDirectory()) return await folderResult(kind, root);
  const label = FILE_LABELS.get(kind);
  return label === undefined
    ? nothing(root, "Source checks need a local folder for this source type.", "unsupported")
    : fileResult(kind, root, label);
}

async function folderResult(kind: string, root: string): Promise<SourceScanResult> {
  const [present, { packageJson, packageManager, scripts }, git] = await Promise.all([
    existingOf(root, IMPORTANT_FILES),
    readPackage(root),
    readGit(root),
  ]);
  const { name, version } = packageJson;
  // The next checks depend on the other fields, so the result is first made with an empty list and
  // then copied with the real one.
  const result: SourceScanResult = {
    ok: true,
    status: "ready",
    kind,
    root,
    message: "Source folder scanned.",
    packageName: typeof name === "string" ? name : null,
    packageVersion: typeof version === "string" ? version : null,
    packageManager,
    frameworks: inferFrameworks(present, packageJson),
    scripts,
    importantFiles: markers(present),
    git,
    nextChecks: [],
  };
  return { ...result, nextChecks: buildNextChecks(result) };
}

function inferFrameworks(present: ReadonlySet<ImportantFile>, packageJson: JsonObject): string[] {
  // package.json may hold anything under these names; what isn't an object is dropped. With no
  // dependencies listed but a tsconfig.json present, the answer is still ["TypeScript"].
  const named = [packageJson.dependencies, packageJson.devDependencies].filter(isJsonObject);
  return FRAMEWORKS.filter(
    ({ dependency, files = [] }) =>
      named.some((list) => Object.hasOwn(list, dependency) && Boolean(list[dependency])) ||
      files.some((file) => present.has(file)),
  ).map(({ label }) => label);
}

/** Keeps a slow or disconnected network share from blocking the scan. */
const QUESTION = { timeLimitMs: 4000, atMost: 1024 * 1024, isForeign: true };

async function readGit(root: string): Promise<SourceGitState> {
  const [top, branch, status] = await Promise.all([
    topFolder(root, QUESTION).then(orNull),
    currentBranch(root, QUESTION).then(orNull),
    readStatus(root),
  ]);
  // One missing answer discards the other two, so no half-known state is shown. A `.git` directly
  // in the folder still marks it as a repository, with status "unknown"; without one the answer is
  // the plain `NO_GIT`.
  if (top === null || branch === null || status === null) {
    const isRepo = (await existingOf(root, [".git"])).size > 0;
    return isRepo ? { ...NO_GIT, isRepo, root } : NO_GIT;
  }
  // Git ends each entry with a line feed, so " M a.ts\n?? b.ts\n" splits into three parts, the
  // last one empty, and counts as 2. An untracked folder is one entry by default.
  const changedFiles = status.split(/\r?\n/).filter((line) => line !== "").length;
  return {
    isRepo: true,
    root: path.resolve(top),
    branch: branch === "HEAD" ? null : branch,
    changedFiles,
    status: changedFiles === 0 ? "clean" : "dirty",
  };
}

/**
 * The folder may come from anybody and is only looked at. So git starts no filter that the folder's
 * own settings name, and doesn't look into submodules, which have settings of their own.
 */
async function readStatus(root: string): Promise<string | null> {
  // With -z, each entry is scope, NUL, name, line feed, value, NUL. Only the scopes stored with
  // the repository are matched, so the user's global filters keep working. If the list can't be
  // read, status isn't run at all.
  const list = await tryGit(root, ["config", "--list", "-z", "--show-scope"], QUESTION);
  if (list === null) return null;
  const settings: Record<string, string> = {};
  for (const [, name] of list.matchAll(
    /(?:^|\0)(?:local|worktree)\0filter\.([^\0]*)\.[^.\0]+\n/g,
  )) {
    // Git prefers a process, and an empty one does nothing.
    settings[`filter.${name}.process`] = "";
    // Git treats a required filter that does nothing as an error, and status would fail. A local
    // `filter.x.clean` thus yields both `filter.x.process` and `filter.x.required`.
    settings[`filter.${name}.required`] = "false";
  }
  const status = ["status", "--porcelain", "--ignore-submodules=dirty"];
  return await tryGit(root, status, { ...QUESTION, settings });
}

function buildNextChecks({ git, scripts, frameworks }: SourceScanResult): string[] {
  const checks: string[] = [];
  if (git.status === "dirty") checks.push("Review uncommitted repo changes before dispatch.");
  for (const name of ["test", "type-check", "build"]) {
    // Gives false for a script that isn't there, and an empty script is skipped as well.
    const script = Object.hasOwn(scripts, name) && scripts[name];
    if (script) checks.push(`Run ${name} script: ${script}`);
  }
  if (frameworks.length === 0) {
    checks.push("Classify framework manually before assigning agent work.");
  }
  // The general advice appears only if nothing above applied. An unknown git state adds no check
  // of its own.
  return checks.length > 0
    ? checks
    : ["Capture source summary and dispatch with scoped instructions."];
}

/**
 * Absent files are listed too, so the list has the same length and order in every result.
 */
function markers(present: ReadonlySet<string>): SourceScanResult["importantFiles"] {
  return IMPORTANT_FILES.map((file) => ({ path: file, present: present.has(file) }));
}

function fileResult(kind: string, root: string, label: string): SourceScanResult {
  // The spread has to come first, because the fields after it replace its values. Git stays
  // `NO_GIT` even if the file lies in a repository.
  return {
    ...emptyResult(kind, root, "", "unsupported"),
    ok: true,
    status: "ready",
    message: `${label} captured. Folder-level code scanning is not available for a single file, but Ostrand can still dispatch agents with this source attached.`,
    frameworks: [label],
    nextChecks: [
      "Have agents inspect the file contents and map triggers, credentials, and side effects.",
      "Attach any companion screenshots, exports, or docs before asking agents to edit or rebuild it.",
      "Convert the flow into a folder-backed project when you want tests, monitoring, or deployment proof.",
    ],
  };
}

function emptyResult(
  kind: string,
  root: string,
  message: string,
  status: "unsupported" | "missing",
): SourceScanResult {
  return {
    ok: false,
    status,
    kind,
    root,
    message,
    packageName: null,
    packageVersion: null,
    packageManager: "unknown",
    frameworks: [],
    scripts: {},
    importantFiles: markers(new Set()),
    git: NO_GIT,
    nextChecks: ["Attach a local folder or repo before running source checks."],
  };
}
