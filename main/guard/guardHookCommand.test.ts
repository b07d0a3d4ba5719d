/*
 * Checks that a hook command written from a program and a board reads back as the same two paths,
 * and that text which shells could read differently is refused both in writing and in reading.
 * Where the rules depend on the system, the platform is passed as an argument, so the Windows
 * cases run on any host. One test hands a written command to a real `sh` to confirm the quoting.
 * The last tests cover commands in other forms, which are recognised but not accepted as the
 * current one.
 */
import { execFileSync } from "node:child_process";
import { describe, expect, it } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import {
  guardProgramName,
  hookPathProblems,
  isFullyQualified,
  launcherIn,
  olderRailCommand,
  parseGuardHookCommand,
  programPathProblem,
  programPathProblems,
  railGuardCommand,
  recordPathProblem,
  tokenize,
  userFolderCause,
} from "./guardHookCommand.js";

/**
 * The file name alone decides the form. After this program the event follows directly; after
 * HELPER the word `hook` comes first, and the command reads back as multiplexed.
 */
const HOOK = "C:\\Apps\\connect\\corvane-hook\\corvane-hook.exe";
const HELPER = "C:\\Apps\\connect\\corvane-connect.exe";

// On Windows the quote opens after the drive, and the reader joins `C:` and the quoted rest into
// one word again. Brackets are allowed in a board but not in a program. On Linux, the backslash in
// the last board switches it to single quotes.
it.each<[NodeJS.Platform, string | null, string, string]>([
  [
    "win32",
    HOOK,
    "D:\\Boards\\alpha",
    `C:"\\Apps\\connect\\corvane-hook\\corvane-hook.exe" pretooluse --board "D:\\Boards\\alpha"`,
  ],
  [
    "win32",
    HELPER,
    "D:\\a [b]",
    `C:"\\Apps\\connect\\corvane-connect.exe" hook pretooluse --board "D:\\a [b]"`,
  ],
  ["linux", null, "/Users/me/board", 'corvane-hook pretooluse --board "/Users/me/board"'],
  [
    "linux",
    "/o p/corvane-connect",
    "/b\\c",
    `"/o p/corvane-connect" hook pretooluse --board '/b\\c'`,
  ],
])("writes a command of %s that reads back whole", (platform, program, board, command) => {
  expect(railGuardCommand(program, board, platform)).toBe(command);
  expect(parseGuardHookCommand(command, platform)).toEqual({
    exe: program ?? "corvane-hook",
    board,
    multiplexed: program !== null && program !== HOOK,
  });
});

it("a real shell reads the same command", async () => {
  const folder = await makeFolder();
  const program = `${folder}/corvane-hook`;
  // Combines the characters that force single quotes with a single quote itself, which is written
  // as `'"'"'`: close, quote it in double quotes, reopen.
  const board = `${folder}/it's $HOME "\`x\`" \\n`;
  const command = railGuardCommand(program, board, "linux");
  // `printf` repeats its format for every argument and ends each with a NUL, so blanks can't hide
  // a wrong split. The last NUL leaves the empty text at the end of the list.
  const shown = execFileSync("sh", ["-c", `printf '%s\\0' ${command}`], { encoding: "utf8" });
  expect(shown.split("\0")).toEqual([program, "pretooluse", "--board", board, ""]);
});

describe("a path that no command can carry", () => {
  // Character problems come first, then the backslash ones. A network folder is reported only as
  // such, not also for its two backslashes in a row.
  it.each([
    ["D:\\100%", ["it contains %"]],
    ["\\\\server\\share\\b", ["it is a network folder (\\\\server\\share)"]],
    [
      "D:\\a\\\\b!\\",
      ["it contains !", "it contains two backslashes in a row", "it ends in a backslash"],
    ],
    ["D:\\a\u0007", ["it contains a control character"]],
  ])("on Windows: %j", (path, problems) => {
    expect(hookPathProblems(path, "win32")).toEqual(problems);
    expect(railGuardCommand(null, path, "win32")).toBeNull();
  });

  it("the text for boards and programs says what would help", () => {
    // The board is resolved first, which removes a trailing backslash from a folder but not from a
    // drive's root.
    expect(recordPathProblem("D:\\", "win32")).toBe("it ends in a backslash");
    expect(recordPathProblem("D:\\board\\", "win32")).toBeNull();
    expect(recordPathProblem("/it's $HOME", "linux")).toBeNull();
    expect(programPathProblems("C:\\a[1]\\corvane-hook.exe", "win32")).toEqual([
      "it contains [",
      "it contains ]",
    ]);
    expect(programPathProblems("bin\\x", "win32")).toEqual(["it is not a full path"]);
    // A missing full path is reported only when nothing else is wrong.
    expect(programPathProblems("bin\\%x", "win32")).toEqual(["it contains %"]);
    expect(programPathProblem(HELPER, "win32")).toBeNull();
    // The path itself has no problem, but its file name is neither of the two known programs, so
    // the command fails to read back.
    expect(programPathProblem("/opt/other-program", "linux")).toBe(
      "a shell can read it differently",
    );
    const program = "C:\\Users\\100%\\AppData\\corvane-hook.exe";
    // The profile is trimmed and normalized, then compared without regard to case. The result
    // keeps the profile's own spelling, hence the small `c`.
    const env = { USERPROFILE: " c:/Users/100%/ " };
    expect(userFolderCause(program, "win32", env)).toBe("c:\\Users\\100%");
    // The `%` lies below the profile, and a drive's root has no name of its own to blame.
    expect(userFolderCause("C:\\100%\\x.exe", "win32", { USERPROFILE: "C:\\" })).toBeNull();
  });
});

// Adjacent pieces form one word, so `a"b c"'d e'` gives `ab cd e`, and `""` counts as an empty
// word. Null means that the whole command is refused, not just the doubtful word.
it.each<[NodeJS.Platform, string, string[] | null]>([
  ["linux", `a"b c"'d e'  "" -`, ["ab cd e", "", "-"]],
  ["linux", "a && b", null],
  ["linux", "a\\b", null],
  ["linux", '"$HOME"', null],
  ["linux", "'$HOME'", ["$HOME"]],
  ["linux", '"open', null],
  ["win32", `C:"\\x y"`, ["C:\\x y"]],
  ["win32", `C:"\\a\\b\\"`, null],
  ["win32", "'a'", null],
  ["win32", "a,b", null],
])("splits on %s the command %j", (platform, command, words) => {
  expect(tokenize(command, platform)).toEqual(words);
});

// Null stands for a valid command that names no board, undefined for a command that is refused
// altogether.
it.each([
  ["corvane-hook pretooluse --board=/b", "/b"],
  ['corvane-hook pretooluse --board ""', null],
  ["corvane-hook.EXE pretooluse", null],
  ["corvane-hook pretooluse --board /a --board /b", undefined],
  ["corvane-hook pretooluse --check", undefined],
  ["corvane-hook pretooluse --board /a --check", undefined],
  ["bin/corvane-hook pretooluse", undefined],
  ["corvane-hook hook pretooluse", undefined],
  ["/x/corvane-connect pretooluse", undefined],
  ["/x/other-hook pretooluse", undefined],
])("reads the board of %j as %j", (command, board) => {
  expect(parseGuardHookCommand(command, "linux")?.board).toBe(board);
});

it("recognises older forms, launchers and look-alikes", () => {
  // The current parser refuses `$` inside double quotes; the one for older forms takes the path as
  // it stands.
  const older = `"${HELPER}" hook pretooluse --board "C:\\b $x"`;
  expect(olderRailCommand(older)).toEqual({ exe: HELPER, board: "C:\\b $x", multiplexed: true });
  expect(olderRailCommand('corvane-hook pretooluse --board " "')).toEqual({
    exe: "corvane-hook",
    board: null,
    multiplexed: false,
  });
  expect(olderRailCommand(older.replace("corvane-connect", "x"))).toBeNull();

  expect(launcherIn('python3.11 "C:\\x\\corvane-start.py" pretooluse', "win32")).toBe(
    "C:\\x\\corvane-start.py",
  );
  expect(launcherIn("/x/corvane-guard2 pretooluse", "linux")).toBe("/x/corvane-guard2");
  // Only the word right after Python counts as its script, so the guard's name further on is
  // ignored.
  expect(launcherIn("python audit.py C:/x/corvane-hook.exe pretooluse", "win32")).toBeNull();
  // `&&` makes every parser give up, which leaves the first 300 characters of the command.
  expect(guardProgramName(`${"x".repeat(400)} &&`, "linux")).toBe("x".repeat(300));
});

// `C:x` and `\x` depend on the current folder or drive, `\\server` lacks a share, and `\\.\` is
// excluded as a device path.
it.each([
  ["C:/x", true],
  ["\\\\server\\share", true],
  ["\\\\.\\pipe\\x", false],
  ["\\\\server", false],
  ["C:x", false],
  ["\\x", false],
])("takes %j for a full path of Windows: %s", (path, full) => {
  expect(isFullyQualified(path, "win32")).toBe(full);
});
