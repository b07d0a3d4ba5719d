/*
 * Checks with fixed strings which keys a command leads to, how a key becomes a path again, how
 * keys are ordered and where npm's settings files lie. Where the system matters, the platform is
 * an argument, so Windows and Linux cases run on the same machine.
 */
import { describe, expect, it } from "vitest";
import {
  captureInputKeys,
  checkInputKeys,
  checkInputKind,
  foldersAbove,
  inputPath,
  kindKeys,
  orderCheapestFirst,
  programInputKeys,
} from "./checkInputKeys.js";
import { npmConfigKeys } from "./npmSettingsFiles.js";

// Windows names are cut at `\`, `/` and `:`, lowercased and stripped of one extension, so
// `C:\Tools\NPM.CMD` becomes `npm`. On Linux the part after the last `/` must match exactly, so
// `npm.cmd` and `NPM` have no kind.
it.each([
  ["C:\\Tools\\NPM.CMD", "win32", "node"],
  ["npm.cmd", "linux", null],
  ["NPM", "linux", null],
  ["/usr/bin/cargo", "linux", "rust"],
  ["python", "linux", null],
] as const)("%s on %s is of kind %s", (program, platform, kind) => {
  expect(checkInputKind(program, platform)).toBe(kind);
});

// Only a path that has a folder part and stays inside the copy gets a key. `C:check` and
// `\tools\check` depend on the current drive or its folder, so they get none.
describe("a program named by its place", () => {
  it.each([
    ["npm", "linux", []],
    ["./tools/check", "linux", ["tools/check"]],
    ["../tools/check", "linux", []],
    ["/opt/tools/check", "linux", []],
    ["/w/copy/tools/check", "linux", ["tools/check"]],
    ["tools\\check", "win32", ["tools/check.com", "tools/check.exe"]],
    [".\\a.cmd", "win32", ["a.cmd", "a.cmd.com", "a.cmd.exe"]],
    ["c:/W/COPY/x", "win32", ["x.com", "x.exe"]],
    ["C:check", "win32", []],
    ["\\tools\\check", "win32", []],
  ] as const)("%s on %s", (program, platform, keys) => {
    const runCopy = platform === "win32" ? "C:\\w\\copy" : "/w/copy";
    expect(programInputKeys(program, platform, runCopy)).toEqual(keys);
  });
});

it("names an input in the copy and in every folder above it", () => {
  expect(kindKeys("node", 2).slice(0, 5)).toEqual([
    "node_modules/.bin",
    "../node_modules/.bin",
    "../../node_modules/.bin",
    ".npmrc",
    "../.npmrc",
  ]);
  expect(kindKeys("go", 0)).toEqual(["go.work"]);
  expect(checkInputKeys(["python", "-m", "pytest"], 4, "linux")).toEqual([]);
  // At depth 0, node gives 5 of its 7 paths, because two are recorded only above the copy; uv
  // gives 2, go 1, rust 4 and the program itself 1.
  expect(captureInputKeys([["./gradlew"]], 0, "linux")).toHaveLength(5 + 2 + 1 + 4 + 1);
  expect(foldersAbove("/home/ana/shop-worktrees/codex-TASK-0007", "linux")).toBe(4);
  expect(inputPath("C:\\a\\b", "../.npmrc", "win32")).toBe("C:\\a\\.npmrc");
});

it("puts the largest folders last", () => {
  const keys = ["node_modules/.bin", "../node_modules/.bin", ".npmrc", "go.work"];
  // The sort is stable, so `.npmrc` stays ahead of `go.work` at equal cost.
  expect(orderCheapestFirst(keys)).toEqual([
    ".npmrc",
    "go.work",
    "../node_modules/.bin",
    "node_modules/.bin",
  ]);
});

describe("npm's settings files", () => {
  const keys = (line: string, env: NodeJS.ProcessEnv = {}, node: string | null = null) =>
    npmConfigKeys(env, {
      platform: "linux",
      home: "/home/ana",
      node,
      runCopy: "/w/copy",
      arguments: line.split(" "),
    }).map((key) => key.replace(/^npm-(.*)config:/, "$1 "));

  // The default user file stays in the list even when an argument names another. A missing or
  // empty value adds nothing, and neither does an option after `--`.
  it.each([
    ["--userconfig=./ci.npmrc test", ["user /home/ana/.npmrc", "user /w/copy/ci.npmrc"]],
    [
      "--USERC ~/x ---pre=p -C q",
      [
        "user /home/ana/.npmrc",
        "user /home/ana/x",
        "global /w/copy/p/etc/npmrc",
        "global /w/copy/q/etc/npmrc",
      ],
    ],
    ["--userconfig", ["user /home/ana/.npmrc"]],
    ["--userconfig= test", ["user /home/ana/.npmrc"]],
    ["--global test", ["user /home/ana/.npmrc"]],
    ["-- --userconfig x", ["user /home/ana/.npmrc"]],
    ["--userconfig -- x", ["user /home/ana/.npmrc"]],
    ["-u x", ["user /home/ana/.npmrc"]],
  ])("with the arguments %s", (line, expected) => {
    expect(keys(line)).toEqual(expected);
  });

  it("follows the environment, where the last value wins", () => {
    // The two names differ only in case, so the later `/b` replaces `/a`. The empty prefix counts
    // as unset, which leaves the global file to follow from node's own place.
    const env = { npm_config_userconfig: "/a", NPM_CONFIG_USERCONFIG: "/b", npm_config_prefix: "" };
    expect(keys("test", env, "/usr/local/bin/node")).toEqual([
      "user /b",
      "global /usr/local/etc/npmrc",
    ]);
    expect(keys("test", { HOME: "/h", PREFIX: "/p" }, "/usr/bin/node")).toEqual([
      "user /h/.npmrc",
      "global /p/etc/npmrc",
    ]);
  });

  it("lie elsewhere on Windows", () => {
    const context = { platform: "win32", home: "D:\\x", node: null, runCopy: "C:\\w" } as const;
    // Variable names match in any case here, and `userprofile` wins over the `D:\x` passed as
    // home.
    const env = { userprofile: "C:\\ana", AppData: "C:\\ana\\Roaming" };
    expect(npmConfigKeys(env, { ...context, arguments: [] })).toEqual([
      "npm-userconfig:C:\\ana\\.npmrc",
      "npm-globalconfig:C:\\ana\\Roaming\\npm\\etc\\npmrc",
    ]);
  });
});
