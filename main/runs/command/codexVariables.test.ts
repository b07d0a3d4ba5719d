/*
 * Checks how variables that lead to the copy move from the environment of Codex into its options,
 * and where these options are placed among the declared arguments. Another program keeps its
 * command and environment as they were.
 */
import { parse } from "smol-toml";
import { expect, test } from "vitest";
import { withVariablesInside } from "./codexVariables.js";

test("Codex gets what leads to its copy for the commands in its sandbox alone", () => {
  const leading = {
    PYTHONPATH: "/home/ana/Übung 'a\"b\\c'/src:/lib",
    VIRTUAL_ENV: "C:\\Ana Müller\\.venv",
    CORVANE_COPY: "/copy",
    CORVANE_REPOSITORY: "/shop",
  };
  const given = { PATH: "/bin", ...leading };
  const codex = withVariablesInside({ cmd: "codex", args: ["exec", "Sort"] }, given);
  expect(codex.environment).toEqual({ PATH: "/bin" });
  const [subcommand, ...options] = codex.command.args;
  expect([subcommand, options.pop()]).toEqual(["exec", "Sort"]);
  // Without the `-c` marks, the options are lines of TOML. Parsing them back shows that quotes,
  // backslashes and umlauts survive.
  expect(parse(options.filter((option) => option !== "-c").join("\n"))).toEqual({
    allow_login_shell: false,
    shell_environment_policy: { set: leading },
  });

  const claude = { command: { cmd: "claude", args: ["-p"] }, environment: given };
  expect(withVariablesInside(claude.command, given)).toEqual(claude);
});

// Options go right behind a leading `exec`, otherwise in front. The environment is empty here, so
// OURS is the login shell setting alone.
test.each([
  ["exec Sort", "exec -c OURS Sort"],
  ["exec -c THEIRS Sort", "exec -c OURS -c THEIRS Sort"],
  // Older versions would ignore what stays in front.
  ["-c THEIRS exec Sort", "-c OURS -c THEIRS exec Sort"],
  ["Sort", "-c OURS Sort"],
])("codex %s starts with further options as %s", (declared, started) => {
  const { args } = withVariablesInside({ cmd: "codex", args: declared.split(" ") }, {}).command;
  expect(args.join(" ")).toBe(started.replace("OURS", "allow_login_shell=false"));
});
