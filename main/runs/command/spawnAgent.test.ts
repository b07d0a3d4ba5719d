/*
 * Checks the launch record by which a process can be found again, and that a started program
 * receives its arguments unchanged.
 */
import { expect, test } from "vitest";
import { recordedLaunch, spawnAgent } from "./spawnAgent.js";

test("the recorded launch is what Windows' process table shows", () => {
  const direct = ["C:\\Tools\\agent.exe", "-p", "two words"];
  expect(
    recordedLaunch({ spawnfile: direct[0] ?? "", spawnargs: direct }, { platform: "win32" }),
  ).toEqual({
    file: "C:\\Tools\\agent.exe",
    args: ["-p", "two words"],
    commandLine: 'C:\\Tools\\agent.exe -p "two words"',
  });
  const shell = ["C:\\Windows\\System32\\cmd.exe", "/d", "/s", "/c", '""C:\\a.cmd" "x y""'];
  const launch = { spawnfile: shell[0] ?? "", spawnargs: shell };
  // With `verbatim`, the parts are only joined by spaces. Quoting the last one again would give a
  // different line.
  expect(recordedLaunch(launch, { platform: "win32", verbatim: true }).commandLine).toBe(
    'C:\\Windows\\System32\\cmd.exe /d /s /c ""C:\\a.cmd" "x y""',
  );
});

test.runIf(process.platform !== "win32")("a program gets its arguments as they stand", async () => {
  // A shell would end the command at `;` and replace `$HOME`. The printed folder also shows that
  // `cwd` was applied.
  const args = ["-e", "console.log(process.cwd(), process.argv[1])", "two words; $HOME"];
  const { child, launch } = spawnAgent({ cmd: process.execPath, args }, "/", "run-1", {});
  let output = "";
  for await (const text of child.stdout.setEncoding("utf8")) output += text;
  expect(output).toBe("/ two words; $HOME\n");
  expect(launch).toEqual({ file: process.execPath, args, commandLine: null });
});
