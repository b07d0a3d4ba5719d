/*
 * Checks which custom launch commands are accepted, and that a command is split into words before
 * its placeholders are filled in, so a value can't add words of its own.
 */
import { expect, it } from "vitest";
import { cutIntoWords, isSafeCustomLaunchCommand, launchWords } from "./launchCommand.js";

it.each([
  ['"C:\\Program Files (x86)\\Vendor\\agent.exe" --task {taskId}', true],
  ["vendor --say 'it' {prompt}", true],
  ["CMD.exe /c x", false],
  ["cmd/c x", false],
  ["C:\\tools\\Agent.EXE --x", true],
  ['"C:\\Windows\\pwsh.exe" -c x', false],
  ["/usr/bin/env vendor", false],
  ["node.cmd x.js", false],
  ["   ", false],
  ['"" x', false],
  ["vendor $(x)", false],
  ["vendor\nx", false],
])("judges the command %j as safe: %s", (command, safe) => {
  expect(isSafeCustomLaunchCommand(command)).toBe(safe);
});

it.each<[NodeJS.Platform, string, string[]]>([
  [
    "linux",
    `~/bin/v 'a "b" $X' "c '\\$X' $X" d\\ e "" ~/f=~/g`,
    ["/home/me/bin/v", 'a "b" $X', "c '$X' 1 2", "d e", "", "/home/me/f=~/g"],
  ],
  ["linux", "v $X$NONE $NONE '$'x $1", ["v", "1", "2", "$x", "$1"]],
  [
    "win32",
    '"C:\\a b\\v.exe" --x="c d"e %X% %NONE% it\'s ""',
    ["C:\\a b\\v.exe", "--x=c de", "1", "2", "%NONE%", "it's", ""],
  ],
])("cuts a command into words as the shell of %s would", (platform, command, words) => {
  // The blank in X shows the splitting: unquoted `$X$NONE` gives 1 and 2 as separate words, while
  // X inside double quotes stays within one.
  const env = { HOME: "/home/me", X: "1 2" };
  expect(cutIntoWords(command, { platform, env })).toEqual(words);
});

it("fills in a value only once, and keeps it from being an option", () => {
  const machine = { platform: "linux", env: {} } as const;
  // The title's {mode} stays as it is, since replacement runs once. Its leading dashes get a blank
  // in front, but `--{taskId}` gets none, because that word itself starts with a dash.
  const context = { title: "--all {mode}", mode: "x", taskId: "-1" };
  expect(launchWords("v {title} --{taskId} {mode}{taskId} {other}", context, machine)).toEqual([
    "v",
    " --all {mode}",
    "---1",
    "x-1",
    "{other}",
  ]);
});
