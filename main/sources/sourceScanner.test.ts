/*
 * Runs the source scanner on real folders and Git repositories and checks the report it returns.
 * The tests cover what it recognises in a project, that it doesn't run commands named in a
 * repository's Git settings, and which status and message it gives for sources that it can't scan
 * as a folder. Each test gets a new folder, which is removed afterwards.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  fetchMissingWith,
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
  type TestFolder,
} from "../repository/testing/testRepository.js";
import { scanSource } from "./sourceScanner.js";

let folder: TestFolder;
beforeEach(() => {
  folder = makeTestFolder();
});
afterEach(() => folder.remove());

// The project holds two lock files, and yarn is expected over npm. Vite is listed with an empty
// version and must not appear among the frameworks. The blanks around the target must not reach
// the reported root.
it("tells what a project is made with and what to look at next", async () => {
  const packageJson = {
    name: "shop",
    scripts: { test: "vitest run" },
    dependencies: { react: "19", vite: "" },
    devDependencies: { vitest: "4" },
  };
  const top = path.join(folder.path, "shop");
  const shop = makeTestRepository(top, {
    "package.json": JSON.stringify(packageJson),
    "yarn.lock": "",
    "package-lock.json": "",
    "web/tsconfig.json": "",
  });
  expect(await scanSource({ kind: "repo", target: ` ${top} ` })).toMatchObject({
    ok: true,
    status: "ready",
    root: top,
    packageName: "shop",
    packageVersion: null,
    packageManager: "yarn",
    frameworks: ["React", "Vitest"],
    git: { isRepo: true, root: top, branch: "main", changedFiles: 0, status: "clean" },
    nextChecks: ["Run test script: vitest run"],
  });
  // Two new files make two changes, and a detached head has no branch name. The scan starts in the
  // subfolder, so the frameworks come from there while Git still reports the top of the
  // repository.
  shop.write({ a: "", b: "" });
  shop.git("checkout", "--quiet", "--detach");
  expect(await scanSource({ kind: "folder", target: path.join(top, "web") })).toMatchObject({
    frameworks: ["TypeScript"],
    git: { root: top, branch: null, changedFiles: 2, status: "dirty" },
    nextChecks: ["Review uncommitted repo changes before dispatch."],
  });
});

it("starts nothing that the settings of the folder name", async () => {
  const trace = path.join(folder.path, "trace");
  const top = path.join(folder.path, "received");
  const received = makeTestRepository(top, { ".gitattributes": "* filter=theirs", "a.txt": "a" });
  // Each of these commands would create the trace file if Git ran it, so the absence of that file
  // proves that none was started.
  received.git("config", "core.fsmonitor", `touch '${trace}'; false`);
  for (const setting of ["clean", "process"]) {
    received.git("config", `filter.theirs.${setting}`, `touch '${trace}'; cat`);
  }
  // Git treats the failure of a required filter as an error. The scan must still count the one
  // changed file without running the filter.
  received.git("config", "filter.theirs.required", "true");
  received.write({ "a.txt": "b" });
  const { git } = await scanSource({ kind: "folder", target: top });
  expect(existsSync(trace)).toBe(false);
  expect(git).toMatchObject({ changedFiles: 1, status: "dirty" });
  fetchMissingWith(received, `touch '${trace}';`, received.git("rev-parse", "HEAD^{tree}"));
  await scanSource({ kind: "folder", target: top });
  expect(existsSync(trace)).toBe(false);
});

// A blank target is reported before the kind is considered. The same zip file is unsupported as a
// repository but ready as an app export, so the kind decides, not the file.
it.each([
  ["url", " ", "unsupported", "No source target set."],
  [
    "url",
    "https://a.b",
    "unsupported",
    "URL sources are captured by the URL reader, not the repo scanner.",
  ],
  ["repo", "/none", "missing", "Source path does not exist."],
  ["repo", "flow.zip", "unsupported", "Source checks need a local folder for this source type."],
  [
    "app-export",
    "flow.zip",
    "ready",
    "App export file captured. Folder-level code scanning is not available for a single file, but Ostrand can still dispatch agents with this source attached.",
  ],
])("scans %s %j: %s", async (kind, name, status, message) => {
  repositoryAt(folder.path).write({ "flow.zip": "" });
  const target = name === "flow.zip" ? path.join(folder.path, name) : name;
  expect(await scanSource({ kind, target })).toMatchObject({
    status,
    message,
    ok: status === "ready",
  });
});
