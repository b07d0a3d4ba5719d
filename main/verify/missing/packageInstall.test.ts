/*
 * Builds small projects on disk, puts empty folders where installed packages would lie, and checks
 * which command `missingPackagesOf` advises, or that it advises none. No package manager runs: a
 * folder, a link or a name in Yarn's notes is enough to count as installed. The table covers the
 * choice of command and the parts of a project, and the last test covers links.
 */
import { mkdirSync, symlinkSync } from "node:fs";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { makeTestFolder, makeTestRepository } from "../../repository/testing/testRepository.js";
import { missingPackagesOf } from "./packageInstall.js";

const LISTED = { "package.json": '{"dependencies":{"a":"1"},"devDependencies":{"@x/b":"1"}}' };
/** A lock file with the packages that the project, and perhaps a part of it, listed before. */
const lock = (own: object, web?: object) => {
  // Without `web`, the value is undefined and `JSON.stringify` drops the key, so the lock file
  // says nothing of that part and it is passed over. An empty object does leave an entry, which
  // lists nothing, so `b` counts as not locked.
  const packages = { "": { devDependencies: own }, web: web && { dependencies: web } };
  return { "package-lock.json": JSON.stringify({ packages }) };
};
/**
 * The lock file has `a` at 2 and the project at 1. Names alone are compared, so this still gives
 * `npm ci`.
 */
const LOCKED = { ...LISTED, ...lock({ a: "2", "@x/b": "1" }) };
/** Installed as a link to the project's part. */
const WEB = "@shop/web";
const PARTS = {
  "package.json": '{"workspaces":["web"],"devDependencies":{"a":"1"}}',
  "web/package.json": '{"name":"@shop/web","dependencies":{"b":"1"}}',
  // An installation brings nothing for this one.
  "samples/package.json": '{"name":"sample","dependencies":{"a":"1","c":"1"}}',
};
/** Called like an installed package. */
const NAMESAKE = { "samples/a/package.json": '{"dependencies":{"c":"1"}}' };
/** Comes with packages, so nobody installs those that it also lists. */
const SAMPLE = { "samples/node_modules/a/package.json": '{"name":"a","dependencies":{"d":"1"}}' };
/** What Yarn notes in place of installing, with the names that the project and its part use. */
const yarn = (own: string, web = "b") => {
  // The closing `}]` matters, as the reader cuts a part's notes there. For `yarn("a")`, the part
  // `.` keeps `"packageDependencies": [["a", "npm:1"]]`, which is then searched for `["a",`.
  const used = (name: string) => `"packageDependencies": [["${name}", "npm:1"]]}]`;
  const noted = `["workspace:.", {${used(own)}, ["workspace:web", {${used(web)}`;
  return { ...PARTS, "yarn.lock": "", ".pnp.cjs": `'[${noted}, ["npm:1", {${used("c")}]'` };
};
/**
 * Turning this name into text would throw, since its `toString` is no function. The part goes by
 * its folder's name instead, and as `node_modules/web` doesn't exist, the missing `b` isn't
 * counted.
 */
const ODD = { "web/package.json": '{"name":{"toString":1},"dependencies":{"b":"1"}}' };

it.each<[what: string, files: Record<string, string>, installed: string[], command: string | null]>(
  [
    ["nothing", LISTED, ["a", "@x/b"], null],
    ["all packages", LOCKED, [], "npm ci"],
    ["one that is locked", LOCKED, ["a"], "npm ci"],
    ["one that isn't", { ...LISTED, ...lock({ a: "1" }) }, ["a"], "npm install"],
    ["one, with an old lock file", { ...LISTED, "package-lock.json": "{}" }, ["a"], "npm ci"],
    ["one, without a lock file", LISTED, ["a"], "npm install --no-package-lock"],
    ["what lies elsewhere", LISTED, [".cache"], null],
    ["nothing in its parts", PARTS, ["a", "b", WEB], null],
    ["those of a sample", { ...PARTS, ...SAMPLE }, ["a", "b", WEB], null],
    ["those of a sample called like a package", { ...PARTS, ...NAMESAKE }, ["a", "b", WEB], null],
    ["those beside a tool's cache", PARTS, ["a", "b", "../samples/node_modules/.vite"], null],
    ["those of a part without a right name", { ...PARTS, ...ODD }, ["a"], null],
    ["the one that replaced the only one", LISTED, ["old"], "npm install --no-package-lock"],
    ["nothing that Yarn has noted", yarn("a"), [], null],
    ["what Yarn hasn't noted", yarn("b"), [], "yarn install"],
    ["what Yarn has noted for others only", yarn("a", "c"), [], "yarn install"],
    ["what Yarn notes in another file", { ...yarn("b"), ".pnp.cjs": "" }, [], null],
    [
      "the one that replaced a part's only one",
      PARTS,
      ["a", "../web/node_modules/old"],
      "npm install --no-package-lock",
    ],
    ["one of a part", { ...PARTS, ...lock({ a: "1" }, {}) }, ["a", WEB], "npm install"],
    [
      "one of a part that is locked",
      { ...PARTS, ...lock({ a: "1" }, { b: "1" }) },
      ["a", WEB],
      "npm ci",
    ],
  ],
)("knows how a copy gets its packages if it lacks %s", async (_what, files, installed, command) => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const { top } = makeTestRepository(path.join(folder.path, "shop"), files);
  for (const name of installed) {
    const place = path.join(top, "node_modules", name);
    // Just the scope's folder is made for the part, because `symlinkSync` fails where something
    // already stands.
    mkdirSync(name === WEB ? path.dirname(place) : place, { recursive: true });
    if (name === WEB) symlinkSync(path.join(top, "web"), place);
  }
  expect((await missingPackagesOf(top))?.command ?? null).toBe(command);
});

it("advises no installation through a link, nor for a neighbour that isn't there", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const made = (name: string) => makeTestRepository(path.join(folder.path, name), LISTED).top;
  const [own, linked] = [made("own"), made("linked")];
  const packages = path.join(own, "node_modules");
  mkdirSync(path.join(packages, "a"), { recursive: true });
  symlinkSync(packages, path.join(linked, "node_modules"));
  expect(await missingPackagesOf(linked)).toBeNull();
  expect(await missingPackagesOf(own)).not.toBeNull();
  mkdirSync(path.join(packages, "@x"));
  symlinkSync("../../../neighbour", path.join(packages, "@x/b"));
  expect(await missingPackagesOf(own)).toBeNull();
});
