/*
 * Checks how a program and its arguments become something that Windows can start, with a made-up
 * search path and files in place of real ones. The cases go from programs that are started
 * directly, over batch files that need the command shell, to the command line for a window of the
 * shell's own. What matters throughout is that each argument arrives unchanged or is refused,
 * except that a line break becomes a space in a new window.
 */
import { expect, it } from "vitest";
import {
  processInWindow,
  quoteWindowsCommandArg,
  resolveWindowsLaunch,
  withoutFolderSearch,
} from "./commandLaunch.js";

/**
 * Runs a script with Node. `%dp0%` is the batch file's own folder, so both paths depend on where
 * the test puts the file.
 */
const SHIM = '@"%dp0%\\node.exe" "%dp0%\\node_modules\\codex\\bin\\codex.js" %*\r\n';

/** What npm writes for a package whose program is native. */
const NATIVE_SHIM = [
  ...["@ECHO off", "GOTO start", ":find_dp0", "SET dp0=%~dp0", "EXIT /b", ":start", "SETLOCAL"],
  ...["CALL :find_dp0", '"%dp0%\\node_modules\\@vendor\\tool\\bin\\tool.exe"   %*', ""],
].join("\r\n");

/** A search path and the content of the files on it. */
function machine(hits: Record<string, string[]>, files: Record<string, string> = {}) {
  return {
    // The first hit with an accepted ending wins, whatever its case, so the order of the hits
    // matters.
    find: (name: string, endings: readonly string[]) =>
      hits[name]?.find((hit) => endings.some((end) => hit.toLowerCase().endsWith(end))) ?? null,
    readFile(path: string) {
      const text = files[path];
      if (text === undefined) throw new Error("no such file");
      return text;
    },
    // The key decides, not the text, so a file with empty content exists.
    exists: (path: string) => path in files,
  };
}

const launch = (program: string, args: string[], deps: ReturnType<typeof machine>) =>
  resolveWindowsLaunch({ program, args }, deps);

it("starts native programs and unwrapped shims without a command shell", () => {
  const args = ["--say", 'a "quoted" 100%'];
  // The hit without an ending comes first and has to be passed over for the batch file.
  const shims = { codex: ["C:\\npm\\codex", "C:\\npm\\codex.cmd"], node: ["D:\\n\\node.exe"] };
  const script = "C:\\npm\\node_modules\\codex\\bin\\codex.js";
  const files = { "C:\\npm\\codex.cmd": SHIM, [script]: "" };

  expect(launch("vendor", args, machine({ vendor: ["C:\\v\\vendor.EXE"] }))).toEqual({
    file: "C:\\v\\vendor.EXE",
    args,
    shell: false,
  });
  // The batch file is read, not run. Its script exists, but no node.exe lies beside it, so the one
  // on the search path is used.
  expect(launch("codex", args, machine(shims, files))).toEqual({
    file: "D:\\n\\node.exe",
    args: [script, ...args],
    shell: false,
  });
  // A node.exe beside the batch file goes before the one on the search path.
  const own = { ...files, "C:\\npm\\node.exe": "" };
  expect(launch("codex", [], machine(shims, own)).file).toBe("C:\\npm\\node.exe");
});

it("passes over npm's launcher of a native program, which then gets quoted words whole", () => {
  const program = "C:\\npm\\node_modules\\@vendor\\tool\\bin\\tool.exe";
  const files = { "C:\\npm\\tool.cmd": NATIVE_SHIM, [program]: "" };
  // The quotes in this argument would be refused if the batch file had to run in the command
  // shell.
  const args = ["--allowedTools", 'Bash(python -m pytest -k "not slow")'];
  const hits = { tool: ["C:\\npm\\tool.cmd"] };
  expect(launch("tool", args, machine(hits, files))).toEqual({ file: program, args, shell: false });
  // Without the program, only the launcher knows what to do.
  const missing = { "C:\\npm\\tool.cmd": NATIVE_SHIM };
  expect(launch("tool", [], machine(hits, missing)).shell).toBe(true);
});

it("gives the command shell only what it can't read differently", () => {
  const shims = { codex: ["C:\\my npm\\codex.cmd"], node: ["D:\\n\\node.exe"] };
  // The script that the batch file names doesn't exist.
  const deps = machine(shims, { "C:\\my npm\\codex.cmd": SHIM });
  // With a shell, the whole command line goes into `file` and `args` stays empty. Every word is
  // quoted, even "run", which has no space.
  expect(launch("codex", ["run", "a b"], deps)).toEqual({
    file: '"C:\\my npm\\codex.cmd" "run" "a b"',
    args: [],
    shell: true,
  });
  // Even within quotes, the shell can act on these: a quote ends the quoted part, percent signs
  // and exclamation marks can insert variables, and a line break ends the command.
  for (const value of ['" & calc "', "%PATH%", "a!b", "a\nb", "a\0b"]) {
    expect(() => launch("codex", [value], deps)).toThrow(
      "This Windows command shim cannot safely accept quotes, percent signs",
    );
  }
});

it("refuses what Windows can't start", () => {
  // Neither hit has an ending that can be started, so the program counts as not found. A program
  // given as a path is judged by its own ending and gets another message.
  const deps = machine({ script: ["C:\\x\\script.ps1", "C:\\x\\script"] });
  expect(() => launch("script", [], deps)).toThrow("Agent executable not found on PATH: script");
  expect(() => launch("none", [], deps)).toThrow("Agent executable not found on PATH: none");
  expect(() => launch("C:\\x\\script", [], deps)).toThrow(
    "Agent executable has an unsupported extension on Windows: C:\\x\\script",
  );
});

// Backslashes are doubled only in front of a quote, as Windows programs read them. So the one at
// the end of "a b\" becomes two, because the closing quote follows, while those in a path stay
// single. In front of a quote inside the text, one becomes three: two for itself and one for the
// quote.
it.each([
  ["", '""'],
  ["abc", "abc"],
  ["a\\b", "a\\b"],
  ["a b", '"a b"'],
  ["a b\\", '"a b\\\\"'],
  ['say "hi"', '"say \\"hi\\""'],
  ["C:\\dir with space\\x", '"C:\\dir with space\\x"'],
  ['x\\"y', '"x\\\\\\"y"'],
])("Windows gets %j as %s", (arg, quoted) => expect(quoteWindowsCommandArg(arg)).toBe(quoted));

it.each([
  ["C:\\My tools\\vendor.exe", ["a & b", ""], '"C:\\My tools\\vendor.exe" "a & b" ""'],
  // Otherwise the shell would end the quotes early, and replace the variable.
  ["C:\\v.exe", ['say "%X%" & go'], '"C:\\v.exe" ^"say \\^"^%X^%\\^" ^& go^"'],
  ["C:\\v.exe", ["two\nlines"], '"C:\\v.exe" "two lines"'],
  [
    "C:\\My npm\\vendor.cmd",
    ["a & b"],
    '"C:\\Windows\\System32\\cmd.exe" /d /v:off /c call "C:\\My npm\\vendor.cmd" "a & b"',
  ],
])("Windows' command shell opens a window for %s %j", (program, args, line) => {
  // `/s` makes the shell remove just the outer pair of quotes and keep the rest as it is. The
  // empty quotes after `start` are the window's title, since it would otherwise take the quoted
  // program for one. The arguments are verbatim because Node would quote them a second time.
  expect(processInWindow({ program, args }, "win32")).toEqual({
    program: "C:\\Windows\\System32\\cmd.exe",
    args: ["/d", "/v:off", "/s", "/c", `"start "" ${line}"`],
    verbatimArguments: true,
  });
});

it("the current folder is switched off as a place of programs, on Windows alone", () => {
  const own = { PATH: "C:\\x", NODEFAULTCURRENTDIRECTORYINEXEPATH: "" };
  expect(withoutFolderSearch(own, "linux")).toBe(own);
  // Windows ignores case in the names of variables, so the differently written one has to go, or
  // two values would compete.
  expect(withoutFolderSearch(own, "win32")).toEqual({
    PATH: "C:\\x",
    NoDefaultCurrentDirectoryInExePath: "1",
  });
});
