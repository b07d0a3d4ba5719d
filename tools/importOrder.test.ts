/*
 * Checks the imports between source folders by reading the files as text, without loading them.
 * Each relative import is resolved to a path, then held first against the parts that its own part
 * may use, then against the order of folders. Paths are relative to the working directory, which
 * must be the root of the repository.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";

/** What each part of the repository may import. */
const PARTS: Readonly<Record<string, readonly string[]>> = {
  common: ["common"],
  main: ["common", "main"],
  companions: ["common", "main", "companions"],
  src: ["common", "src"],
};

/** Each folder imports only what stands before it. */
const ORDER = [
  "common/product",
  ...inOrder(
    "common",
    "lib verify runs agents repository board guard authority account hosted shell",
  ),
  "common",
  ...inOrder(
    "main",
    `platform account record repository sources copies merging verify agents guard board runs hosted
      authority`,
  ),
  "companions",
  "main/shell",
  ...inOrder(
    "src",
    `types styles lib components/ui agents connect boundaries board project account analytics runs
      lanes record drift settings newTask dispatch laneControls boardPage agentRuns`,
  ),
  ...inOrder(
    "src/task",
    `state attach canon decisions hostedReview launch crew thread artifacts source proof preview code
      evidence tower page`,
  ),
  ...inOrder("src", "teams approvals firstRun work components/shell routes App main web"),
];

/**
 * Splits at any white space, so a list may run over several lines.
 */
function inOrder(parent: string, folders: string): string[] {
  return folders.split(/\s+/).map((folder) => `${parent}/${folder}`);
}

const modules = Object.keys(PARTS)
  .flatMap((part) =>
    readdirSync(part, { recursive: true, encoding: "utf8" }).map((file) => path.join(part, file)),
  )
  .filter((file) => /\.tsx?$/.test(file))
  .map((file) => file.replaceAll("\\", "/"));

test("each folder imports only what stands before it", () => {
  const mayImportAll = /\.(test|bench)\.tsx?$|\/testing\//;
  const crossed = modules
    .filter((file) => !mayImportAll.test(file))
    .flatMap((file) => importsOf(file).map((imported) => crossedBorder(file, imported)));
  // Allowed imports come back as undefined or as an empty string; both are dropped here.
  expect(crossed.filter(Boolean)).toEqual([]);
});

test("no two modules have names that a disk without upper and lower case can't tell apart", () => {
  const names = modules.map(withoutEnding);
  const known = new Set<string>();
  // The left size is read before the name is added. If both are equal, the set already had the
  // name, as with "src/App" and "src/app".
  const isTaken = (name: string) => known.size === known.add(name.toLowerCase()).size;
  expect(names.filter(isTaken)).toEqual([]);
});

/**
 * Sees only double-quoted paths that begin with a dot, so packages are left out. In
 * "main/agents/a.ts", "../board/b.js" becomes "main/board/b.js".
 */
function importsOf(file: string): string[] {
  const imports = readFileSync(file, "utf8").matchAll(/\b(?:from|import)[\s(]*"(\.[^"]+)"/g);
  return [...imports].map(([, to = ""]) => path.posix.join(path.posix.dirname(file), to));
}

function crossedBorder(file: string, imported: string): string | undefined {
  const [part = "", other = ""] = [file, imported].map((name) => name.split("/")[0]);
  if (!(other in PARTS)) return undefined;
  const border = `${file} imports ${imported}, but`;
  if (!PARTS[part]?.includes(other)) return `${border} ${part}/ may not import ${other}/.`;
  const [from = "", to = ""] = [file, imported].map(folderOf);
  if (!from || !to) return `${border} ${from ? imported : file} has no place in the order.`;
  // Imports within one folder have equal positions and pass.
  return ORDER.indexOf(to) > ORDER.indexOf(from) ? `${border} ${from} stands before ${to}.` : "";
}

/**
 * The first match wins, so "common" must stand after its own folders, or it would claim their
 * files. The added slash lets a single file such as "src/App.tsx" be a place, and keeps "src/App"
 * from matching "src/Apple.ts".
 */
function folderOf(file: string): string | undefined {
  return ORDER.find((place) => `${withoutEnding(file)}/`.startsWith(`${place}/`));
}

/**
 * Imports name ".js" where the file on disk ends in ".ts" or ".tsx"; without endings both compare
 * alike.
 */
function withoutEnding(file: string): string {
  return file.replace(/\.(tsx?|js)$/, "");
}
