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
  const { args } = codex.command;
  expect(args.splice(-2)).toEqual(["exec", "Sort"]);
  expect(parse(args.filter((arg) => arg !== "-c").join("\n"))).toEqual({
    allow_login_shell: false,
    shell_environment_policy: { set: leading },
  });

  const claude = { command: { cmd: "claude", args: ["-p"] }, environment: given };
  expect(withVariablesInside(claude.command, given)).toEqual(claude);
});
