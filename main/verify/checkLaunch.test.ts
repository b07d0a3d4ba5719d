/*
 * Pins down how a check's command becomes something to start: whether it goes through cmd.exe,
 * with which line and which environment, and how a tool that cmd.exe can't find is told from a
 * failed test. The platform is passed in, so the Windows cases run on any system.
 */
import { expect, it } from "vitest";
import { checkEnv, checkLaunch, cmdNotRecognized, resolveCheckSpawn } from "./checkLaunch.js";
import { lookupProblem, notRecognizedProblem } from "./checkTexts.js";

// Program names must match exactly, letter case and extension included. On Windows, `=` and `&` in
// an argument rule cmd.exe out.
it.each<[[string, ...string[]], NodeJS.Platform, boolean]>([
  [["npm", "run", "test:unit"], "win32", true],
  [["npm", "run", "test"], "linux", false],
  [["NPM", "test"], "win32", false],
  [["npm.cmd", "test"], "win32", false],
  [["npm", "--grep=x"], "win32", false],
  [["npm", "a&calc"], "win32", false],
  [["node", "x.js"], "win32", false],
])("%j on %s goes through cmd.exe: %s", (command, platform, shell) => {
  expect(resolveCheckSpawn(command, platform)).toBe(shell);
});

it("says what to do if a script for cmd.exe can't get its arguments", () => {
  // The same lookup gives two texts: npm is a known cmd.exe script, so its arguments are to blame,
  // while gradle isn't on that list.
  const lookup = { kind: "not-runnable", path: "C:\\shims\\npm.cmd", folder: false } as const;
  expect(lookupProblem("test", "npm", lookup, "win32")).toBe(
    "On Windows, npm can't be started with such arguments. Put the command into a script of package.json, and name that.",
  );
  expect(lookupProblem("test", "gradle", lookup, "win32")).toContain("Windows starts only a .com");
});

it("gives cmd.exe a line without special meanings", () => {
  const npm = "C:\\Program Files\\npm.cmd";
  // The path has a space and needs its own quotes. The outer pair is for cmd.exe to strip, hence
  // the doubled quote at the start.
  expect(checkLaunch(["npm", "run", "test"], npm, "win32", "D:\\Win")).toEqual({
    file: "D:\\Win\\System32\\cmd.exe",
    args: ["/d", "/v:off", "/s", "/c", `""${npm}" run test"`],
    argv0: "cmd.exe",
    verbatim: true,
  });
  // Even inside quotes, cmd.exe expands percent signs, so such a path is refused.
  expect(checkLaunch(["npm"], "C:\\100%\\npm.cmd", "win32")).toEqual({
    refused: "cmd-would-rewrite",
  });
  expect(checkLaunch(["npm", "a b"], "/bin/npm", "linux")).toEqual({
    file: "/bin/npm",
    args: ["a b"],
    argv0: "npm",
    verbatim: false,
  });
});

it("a check's variables override existing ones, on Windows in any letter case", () => {
  const own = { Path: "own", HOME: "h" };
  const lookup = "NoDefaultCurrentDirectoryInExePath";
  expect(checkEnv(null, "linux", own)).toEqual(own);
  expect(checkEnv({ PATH: "new" }, "linux", own)).toEqual({ ...own, PATH: "new" });
  // `PATH` displaces `Path`, and the check's "0" for the lookup variable gives way to "1".
  expect(checkEnv({ PATH: "new", [lookup.toUpperCase()]: "0" }, "win32", own)).toEqual({
    HOME: "h",
    PATH: "new",
    [lookup]: "1",
  });
});

it("distinguishes a tool that cmd.exe didn't find from a failing test", () => {
  const output = "'jest' is not recognized as an internal or external command,\r\noperable program";
  const missing = cmdNotRecognized(output, "npm");
  // `asWritten` is false because the missing tool is jest, not the npm that the check names.
  expect(missing).toEqual({ tool: "jest", asWritten: false });
  expect(cmdNotRecognized("1 failed", "npm")).toBeNull();
  const problem = (file: string | null) =>
    notRecognizedProblem("test", "npm", { tool: "jest", asWritten: false }, file, output);
  expect(problem("jest.cmd")).toContain("there is a jest.cmd at the top of the run’s copy");
  expect(problem(null)).toContain("This is not a test result. (cmd.exe: 'jest' is not");
});
