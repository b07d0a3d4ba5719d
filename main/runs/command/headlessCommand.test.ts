/*
 * Checks which command line a run gets for each kind of agent, and which rules Claude Code is
 * given with it. The tests share one temporary root with a board, a copy and a stage as separate
 * folders, and vary one base input through a small helper. What an agent may edit or read follows
 * from how these folders lie to one another, so the tests move them into or around the board and
 * look at what is granted.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { AgentEntry } from "../../../common/agents/agents.js";
import { claudeRules } from "./claudePermissions.js";
import { type HeadlessRunInput, resolveHeadlessExec, wakePrompt } from "./headlessCommand.js";
import { stageTaskFiles } from "./stagedTaskFiles.js";

let root: string;
let board: string;
let copy: string;
let input: HeadlessRunInput;

beforeAll(() => {
  // The system's temporary folder can be a symbolic link, as on macOS, so the real path is taken
  // before other paths are built on it.
  root = realpathSync(mkdtempSync(join(tmpdir(), "ostrand-command-")));
  board = join(root, "board");
  copy = join(root, "copy");
  for (const folder of [join(board, ".tavrin"), copy, join(root, "stage")]) {
    mkdirSync(folder, { recursive: true });
  }
  input = {
    cwd: copy,
    handoffPath: join(board, "inbox", "claude", "d1-execute.md"),
    packetPath: join(board, "queue", "TASK-0001-x.md"),
    boardFolderPath: board,
    agentId: "claude",
    ordered: { checks: [["npm", "test"]], install: ["npm", "ci"] },
  };
});

afterAll(() => rmSync(root, { recursive: true, force: true }));

/**
 * The extra rules come right behind these options, because they are further values of
 * `--allowedTools`.
 */
const options = [
  ...["--output-format", "stream-json", "--verbose"],
  ...["--allowedTools", "mcp__corvane"],
];

type Entry = Pick<AgentEntry, "kind" | "headlessExec">;
/**
 * `changes` is spread over the shared input, so an explicit undefined also takes a value away.
 */
const command = (agent: string, entry: Entry | null = null, changes = {}) =>
  resolveHeadlessExec(agent, { ...input, ...changes }, entry);

test("each program gets what it may touch, and no more", async () => {
  const prompt = wakePrompt(input.handoffPath, input.packetPath);
  expect(await command("codex")).toEqual({
    cmd: "codex",
    args: [
      ...["exec", "--cd", copy, "--skip-git-repo-check", "--ignore-rules"],
      ...["-c", "approval_policy='never'"],
      ...["--sandbox", "workspace-write"],
      prompt,
    ],
  });
  // Without a stage, Claude Code gets the folders that hold the handoff and the packet, not the
  // board as a whole.
  const readable = [join(board, "inbox", "claude"), join(board, "queue")];
  // Spaces, capitals and the longer name still lead to `claude`.
  expect(await command(" Claude-Code ")).toEqual({
    cmd: "claude",
    args: [...readable.flatMap((folder) => ["--add-dir", folder]), ...options, "-p", prompt],
    printsEvents: true,
  });
  expect(await command("kimi")).toEqual({ cmd: "kimi", args: ["-p", prompt] });
  expect(await command("cursor")).toBeNull();
});

test("an agent edits only copies that lie apart from the board", async () => {
  const stageDir = join(root, "stage");
  // The copies keep their file names, and the prompt names them in the stage instead of the
  // originals on the board.
  const staged = wakePrompt(join(stageDir, "d1-execute.md"), join(stageDir, "TASK-0001-x.md"));
  expect((await command("claude", null, { stageDir }))?.args).toEqual([
    "--add-dir",
    stageDir,
    "--permission-mode",
    "acceptEdits",
    ...options,
    ...[
      "Bash(git add:*)",
      "Bash(git commit:*)",
      "Bash(git merge:*)",
      "Bash(npm test)",
      "Bash(npm ci)",
    ],
    "-p",
    staged,
  ]);
  expect((await command("kimi", null, { stageDir }))?.args).toEqual([
    "--add-dir",
    stageDir,
    "-p",
    staged,
  ]);
  // Each case breaks one condition: the stage lies in the board, the agent works in the board or
  // in a folder around it, the board is unknown, or both files have the same name and couldn't lie
  // side by side in the stage.
  for (const changes of [
    { stageDir: join(board, "stage") },
    { stageDir, cwd: board },
    { stageDir, cwd: root },
    { stageDir, boardFolderPath: undefined },
    { stageDir, handoffPath: join(board, "inbox", "TASK-0001-x.md") },
  ]) {
    expect((await command("claude", null, changes))?.args).not.toContain("acceptEdits");
  }
});

test("Claude Code may run the commands of its brief, and none that a rule would read otherwise", () => {
  const commits = ["Bash(git add:*)", "Bash(git commit:*)", "Bash(git merge:*)"];
  // Each row holds a command and the forms in which it may be written. A row with the command
  // alone must give no rule, because a `*` there would allow other commands, or because a shell
  // would replace or split something in it. `make` with an empty word needs its quotes, or the
  // word would vanish.
  const forms: [string[], ...string[]][] = [
    [["npm", "run", "test:unit"], "npm run test:unit"],
    [["pnpm", "run", "test"], "pnpm run test", "pnpm test"],
    [["CI=true", "npm", "run", "test"], "CI=true npm run test", "CI=true npm test"],
    [["bun", "run", "test"], "bun run test"],
    [["eslint", "--ext=.ts,.tsx", "src"], "eslint --ext=.ts,.tsx src"],
    [["pytest", "-k", "not slow"], 'pytest -k "not slow"', "pytest -k 'not slow'"],
    [["sh", "-c", "a; b"], 'sh -c "a; b"', "sh -c 'a; b'"],
    [["make", ""], 'make ""', "make ''"],
    [["jest", "a/**/*.js"], 'jest "a/**/*.js"', "jest 'a/**/*.js'", "jest a/**/*.js"],
    [
      ["jest", "-t=a b", "*.js"],
      'jest "-t=a b" "*.js"',
      "jest '-t=a b' '*.js'",
      'jest "-t=a b" *.js',
    ],
    [["prettier", "-c", "*.ts"], 'prettier -c "*.ts"', "prettier -c '*.ts'", "prettier -c *.ts"],
    [["npm", "run", "*"]],
    [["run-s", "test:*"]],
    [["pnpm", "--filter", "./packages/*", "test"]],
    [["sh", "-c", "ls *.js"]],
    [["/bin/bash", "-lc", "./test-*.sh"]],
    [["./gradlew", "test", "--tests", "*.ShopTest"]],
    [["make", "check", "FILES=src/*.c"]],
    [["node", "-e", "run()"]],
    [["echo", "$HOME"]],
    [["echo", "`id`"]],
    [["echo", 'a"; b; "']],
    [["echo", "a\nb"]],
  ];
  for (const [check, ...written] of forms) {
    const rules = written.map((command) => `Bash(${command})`);
    const ordered = { checks: [check], install: null };
    expect(claudeRules(ordered)).toEqual([...commits, ...rules]);
  }
});

test("Claude Code may read where its brief leads it, and write nothing there", () => {
  const look = ["/home/my shop-worktrees/codex-TASK-0001", "/home/ann) Bash(rm"];
  const files = ["/home/my shop/foto (1).jpg", "/home/my shop/*[a-z]{b,c}!.csv"];
  // The first three rules are those for git. A character that a rule would read as its own becomes
  // `?`, so `ann) Bash(rm` can't end one rule and begin another, and `*[a-z]` becomes `??a-z?`.
  expect(claudeRules({ checks: [], install: null, look, files }).slice(3)).toEqual([
    "Read(//home/my shop-worktrees/codex-TASK-0001/**)",
    "Read(//home/ann? Bash?rm/**)",
    "Read(//home/my shop/foto ?1?.jpg)",
    "Read(//home/my shop/??a-z??b,c??.csv)",
  ]);
});

// The two files lie in the record and directly in the root, so granting their folders would open
// both. What remains is the options and `-p` before the prompt.
test("neither the board's root nor its record is ever readable", async () => {
  const files = {
    handoffPath: join(board, ".tavrin", "handoff.md"),
    packetPath: join(board, "packet.md"),
  };
  expect((await command("claude", null, files))?.args.slice(0, -1)).toEqual([...options, "-p"]);
});

// These two get no edit permission that could be withheld, as Claude Code does, so the start
// itself has to fail.
test("a program that writes unasked is refused in a folder near the board", async () => {
  for (const agent of ["codex", "kimi"]) {
    await expect(command(agent, null, { cwd: board })).rejects.toThrow(" was not started.");
  }
});

// The placeholders for folder and prompt are filled in the entry's own arguments. An agent named
// "claude" with the kind "cursor" gets no command, like Cursor itself.
test("the board's entry decides: its own command first, then its kind, never its name", async () => {
  const headlessExec = { cmd: "myagent", args: ["run", "--cd", "{cwd}", "{prompt}"] };
  expect(await command("claude", { kind: "claude", headlessExec })).toEqual({
    cmd: "myagent",
    args: ["run", "--cd", copy, wakePrompt(input.handoffPath, input.packetPath)],
  });
  expect(await command("claude", { kind: "cursor" })).toBeNull();
  expect((await command("Reviewer", { kind: "kimi" }))?.cmd).toBe("kimi");
  // A shell would run the prompt as a script, so this command is passed over and the kind decides.
  const shell = { cmd: "bash", args: ["-c", "{prompt}"] };
  expect((await command("x", { kind: "kimi", headlessExec: shell }))?.cmd).toBe("kimi");
});

// Neither source exists, and the answer is null rather than an error.
test("without copies of its files, an agent gets no folder for them", async () => {
  expect(await stageTaskFiles(join(root, "stage"), "/nowhere/a.md", "/nowhere/b.md")).toBeNull();
});
