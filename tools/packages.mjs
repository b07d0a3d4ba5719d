// Installs what a fresh clone lacks, using Node.js alone. Does nothing when everything is there.
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { fileURLToPath } from "node:url";

process.chdir(fileURLToPath(new URL("..", import.meta.url)));

const SOURCES = [
  "build-resources",
  "common",
  "companions",
  "index.html",
  "main",
  "package-lock.json",
  "public",
  "src",
  "tools/build.ts",
  "tools/companions.ts",
  "tools/contentPolicy.ts",
  "vite.config.ts",
];

export function setUpPackages() {
  refuseOldNode();
  if (packagesAreInstalled()) return;
  console.log("Installing the packages…");
  // Building needs all packages, whatever mode the environment sets. A package that npm has stored
  // needn't be asked for again, because the lock file names its content.
  run("npm ci --include=dev --prefer-offline", [], {
    // On Windows, npm is a script for the shell.
    shell: true,
    // On virtual machines, threads that write many small files at once hinder each other.
    env: { ...process.env, UV_THREADPOOL_SIZE: "1" },
  });
}

/** Runs one of the TypeScript tools in this folder. */
export function runTool(name, args = []) {
  // Its cache lies in the system's folder for temporary files, where agents could replace code.
  const env = { ...process.env, TSX_DISABLE_CACHE: "1" };
  run(process.execPath, ["--import", "tsx", `tools/${name}.ts`, ...args], { env });
}

/** Runs the files of one configuration. Arguments of the command choose among them. */
export async function runVitest(config) {
  setUpPackages();
  const { startVitest } = await import("vitest/node");
  const run = await startVitest("test", process.argv.slice(2), { config, run: true });
  await run.close();
}

export function buildIsFresh() {
  const built = changedAt("build/main/main.js");
  return SOURCES.flatMap((path) =>
    statSync(path).isDirectory() ? filesBelow(path) : [path],
  ).every((path) => changedAt(path) <= built);
}

/** Exactly the versions that `engines` names can load modules with `require`. */
function refuseOldNode() {
  if (process.features.require_module) return;
  const { node } = process.versions;
  console.error(`Ostrand needs Node.js 20.19, or 22.12 and newer. This is Node.js ${node}.`);
  process.exit(1);
}

function packagesAreInstalled() {
  if (!existsSync("node_modules/.package-lock.json")) return false;
  const wanted = packagesOf("package-lock.json");
  const installed = packagesOf("node_modules/.package-lock.json");
  return Object.entries(wanted).every(
    ([path, { version, optional }]) =>
      path === "" || optional || installed[path]?.version === version,
  );
}

function packagesOf(lockFile) {
  return JSON.parse(readFileSync(lockFile, "utf8")).packages;
}

function filesBelow(folder) {
  return readdirSync(folder, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile() && !/(\.(test|bench)\.tsx?|\.pyc)$/.test(entry.name))
    .map((entry) => `${entry.parentPath ?? entry.path}/${entry.name}`);
}

function changedAt(path) {
  return statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
}

function run(program, args, options = {}) {
  const { status, error } = spawnSync(program, args, { stdio: "inherit", ...options });
  if (error) console.error(`${program} could not be started: ${error.message}`);
  if (status !== 0) process.exit(status ?? 1);
}
