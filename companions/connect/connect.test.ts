/*
 * Runs the built corvane-connect program against temporary home folders, then compares what it
 * reports with the files that it leaves behind. Every test opens its own home with `openHome`,
 * prepares settings there with `put`, and starts the program with `connect`, which returns the
 * exit code, the error text and the parsed report together. The homes lie in one folder that is
 * made before the tests and deleted after them. Since no two tests share a home, they can run at
 * the same time.
 */
import { mkdirSync, readFileSync, renameSync, rmdirSync, writeFileSync } from "node:fs";
import {
  appendFile,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  symlink,
  writeFile,
} from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { makeProgram } from "../../main/agents/testing/standIn.js";
import { claudeSettingsPath } from "../../main/guard/guardSetup.js";
import { pause } from "../../main/platform/heldFiles.js";
import { runProgram } from "../../main/platform/processes.js";
import { openBoardFolder } from "../../main/record/boardPathSafety.js";
import { builtProgram } from "../testing/hookCalls.js";
import { valueAt } from "./jsonText.js";

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "homes-"));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

/** A home folder with a board, and with all coding tools installed. */
async function openHome(variables: NodeJS.ProcessEnv = {}) {
  const home = await mkdtemp(join(folder, "home-"));
  for (const name of ["claude", "codex", "cursor", "kimi"]) {
    await makeProgram(join(home, "bin", name), "exit 0");
  }
  return {
    home,
    board: await newBoard(home),
    async connect(...args: string[]) {
      const environment = {
        HOME: home,
        PATH: `${join(home, "bin")}:${process.env.PATH}`,
        ...variables,
      };
      const { end, stdout, stderr } = await runProgram(builtProgram("corvane-connect"), args, {
        environment,
      });
      // A refused request may print no report. The result then has only `code` and `error`, and
      // `results` is undefined.
      const report = stdout.text === "" ? {} : JSON.parse(stdout.text);
      // `code` is false when the program ended in another way than by exiting, so a killed run
      // can't pass for exit code 1.
      return { code: end.kind === "exited" && end.code, error: stderr.text, ...report };
    },
    async put(name: string, text: string) {
      await mkdir(join(home, name, ".."), { recursive: true });
      await writeFile(join(home, name), text);
    },
  };
}

async function newBoard(home: string): Promise<string> {
  const board = await mkdtemp(join(home, "board-"));
  await openBoardFolder(board, { connect: true });
  return board;
}

// Connecting mostly waits, to see whether a running tool puts its old settings back. These tests
// therefore run at the same time.

test.concurrent("each tool says what became of it, and a file that can't be changed safely stays", async () => {
  const { home, board, connect, put } = await openHome();
  // Each file resists in its own way: JSON that breaks off, a server inside an inline TOML table,
  // and a list where an object belongs.
  const files = {
    ".claude/settings.json": "{",
    ".codex/config.toml": 'mcp_servers = { corvane = { command = "x" } }\n',
    ".cursor/mcp.json": '{"mcpServers": []}',
  };
  for (const [name, text] of Object.entries(files)) await put(name, text);
  // An older program used this folder.
  await mkdir(join(home, ".kimi"));
  // `--force` allows an existing entry to be replaced, but it must not make the program rewrite a
  // file that it can't change safely.
  const { results } = await connect("--board", board, "--force");
  expect(results).toEqual({
    claude: `unreadable config (${home}/.claude/settings.json: not valid JSON in line 1)`,
    codex: "failed (mcp_servers.corvane can't be changed alone: remove it by hand)",
    cursor: "mcpServers is not an object",
    kimi: "connected",
  });
  for (const [name, text] of Object.entries(files)) {
    expect(await readFile(join(home, name), "utf8")).toBe(text);
  }
  expect(await readFile(join(home, ".kimi-code", "mcp.json"), "utf8")).toContain('"kimi"');
});

test.concurrent("a tool is connected in the folder from which it reads its settings", async () => {
  const moved = await mkdtemp(join(folder, "moved-"));
  const at = (name: string) => join(moved, name);
  // The two full paths lie outside the home. `CODEX_HOME` is relative, so it would mean another
  // folder in each project, and Codex has to be refused without holding up the others.
  const { home, board, connect } = await openHome({
    CLAUDE_CONFIG_DIR: at("claude"),
    CODEX_HOME: "codex",
    KIMI_CODE_HOME: at("kimi"),
  });
  expect((await connect("--board", board)).results).toEqual({
    claude: "connected",
    codex: "failed (it has other settings in each project: codex is no full path)",
    cursor: "connected",
    kimi: "connected",
  });
  for (const file of ["claude/.claude.json", "claude/settings.json", "kimi/mcp.json"]) {
    expect(await readFile(at(file), "utf8")).toContain(board);
  }
  // Only Cursor's folder wasn't moved. Any other name here would mean that settings were also
  // written to a default place, where the tool wouldn't read them.
  expect((await readdir(home)).filter((name) => name.startsWith("."))).toEqual([".cursor"]);
});

test.concurrent("settings written by hand lose nothing, and what is connected really is", async () => {
  const { home, board, connect, put } = await openHome();
  await mkdir(join(home, ".codex"));
  // In Latin-1 the é is the single byte e9, which isn't valid UTF-8 here. Reading it as UTF-8 and
  // writing it back would destroy the letter.
  await writeFile(join(home, ".codex", "AGENTS.md"), "caf\xe9\n", "latin1");
  await put(".claude/settings.json", '{"hooks": []}');
  // `JSON.parse` keeps the last of two equal keys. An entry added to the first `mcpServers` would
  // be in the file but have no effect, so it has to join `other` in the second.
  await put(".cursor/mcp.json", '{"mcpServers": {}, "mcpServers": {"other": {"command": "x"}}}');
  await mkdir(join(home, ".kimi-code"));
  // The link's target doesn't exist yet, nor does its folder. Connecting must create both and keep
  // the link, instead of putting a file in its place.
  await symlink("../dotfiles/kimi.json", join(home, ".kimi-code", "mcp.json"));
  const { results } = await connect("--board", board);
  expect(results).toEqual({
    claude: "hooks is not an object",
    codex: `unreadable config (${home}/.codex/AGENTS.md: it isn't UTF-8 text)`,
    cursor: "connected",
    kimi: "connected",
  });
  // Claude Code gets both the tools and the guard, or neither, and Codex the tools and their text.
  await expect(readFile(join(home, ".claude.json"))).rejects.toThrow("ENOENT");
  // `connectCodex` tries the change to `AGENTS.md` before it touches `config.toml`, which is why
  // the unreadable instructions also keep the server out.
  await expect(readFile(join(home, ".codex", "config.toml"))).rejects.toThrow("ENOENT");
  expect(await readFile(join(home, ".codex", "AGENTS.md"), "latin1")).toBe("caf\xe9\n");
  const { mcpServers } = JSON.parse(await readFile(join(home, ".cursor", "mcp.json"), "utf8"));
  expect(Object.keys(mcpServers)).toEqual(["other", "corvane"]);
  expect(await readFile(join(home, "dotfiles", "kimi.json"), "utf8")).toContain("corvane");
});

test.concurrent("an entry never lands in a comment, and connecting again changes nothing", async () => {
  const { home, board, connect, put } = await openHome();
  const cursor =
    '\ufeff{ "mcpServers": { "github": { "command": "gh-mcp" } // work account\r\n} }\n';
  // The operator's own start mark has no end mark. If it were taken for the beginning of our
  // block, connecting again would replace “Never push.” as well.
  const rules = "Use tabs.\n<!-- Ostrand -->\nNever push.\n";
  await put(".cursor/mcp.json", cursor);
  await put(".codex/AGENTS.md", rules);
  await put(".kimi-code/mcp.json", "");
  const files = [
    ".cursor/mcp.json",
    ".codex/AGENTS.md",
    ".codex/config.toml",
    ".kimi-code/mcp.json",
  ];
  const read = () => Promise.all(files.map((name) => readFile(join(home, name), "utf8")));
  const connectAgain = async () =>
    (await connect("--board", board, "--targets", "codex,cursor,kimi")).results;

  const all = (status: string) => ({ codex: status, cursor: status, kimi: status });
  expect(await connectAgain()).toEqual(all("connected"));
  const connected = await read();
  const [changed = "", instructions = ""] = connected;
  // Takes out the new entry and the comma that had to go before the comment, not after it. What
  // remains must equal the original exactly, with its byte order mark and its CRLF line ends.
  expect(changed.replace(/,( \/\/.*\r\n) {2}"corvane": .*?\r\n {2}\}\r\n/s, "$1")).toBe(cursor);
  expect(valueAt(changed, ["mcpServers"])).toMatchObject({ github: {}, corvane: {} });
  // The rules end with a line break, so `withBlock` adds one more as an empty line, and then the
  // block.
  expect(instructions.startsWith(`${rules}\n<!-- Ostrand -->\n`)).toBe(true);
  expect(await connectAgain()).toEqual(all("already-connected"));
  expect(await read()).toEqual(connected);

  // Codex doesn't start a server that is switched off.
  await appendFile(join(home, ".codex", "config.toml"), "enabled = false\n");
  // In TOML a line belongs to the last table opened above it, so the appended setting counts as
  // part of the server's entry. Without `--force` the changed entry is only reported.
  expect(await connectAgain()).toMatchObject({ codex: "differs (use --force to replace)" });
});

/** As Claude Code does before it reads the file to change it. False while others write. */
function takeLock(file: string): boolean {
  try {
    // Creating a folder succeeds for one process only, and fails while it exists. The name has to
    // match the one that `lockOf` gives to the connecting program.
    mkdirSync(`${file}.lock`);
    return true;
  } catch {
    return false;
  }
}

// With `remembers`, each save writes only the count and so drops the new entry. `staysConnected`
// looks after two seconds, writes again, looks once more and gives up. Otherwise each save starts
// from the file's content and keeps the entry.
test.concurrent.each([
  { remembers: false, status: "connected" },
  { remembers: true, status: expect.stringMatching(/^failed \(Claude Code put its old settings/) },
])("while Claude Code saves its settings all the time: %o", async ({ remembers, status }) => {
  const { home, board, connect } = await openHome();
  const file = join(home, ".claude.json");
  await writeFile(file, "{}");
  const saving = { goesOn: true, count: 0 };
  // Not awaited here, so that the saves go on while the program connects.
  const saves = (async () => {
    // The pause stands in the loop's header, so it also follows a `continue`: a taken lock is
    // tried again after 50 ms.
    for (; saving.goesOn; await pause(50)) {
      if (!takeLock(file)) continue;
      // Fails when the file can't be parsed or has lost the latest change.
      const saved = JSON.parse(readFileSync(file, "utf8"));
      // Finding 6 where 7 was saved last would mean that the program had written back an older
      // reading of the file.
      expect(saved.count ?? 0).toBe(saving.count);
      saving.count += 1;
      writeFileSync(
        `${file}.new`,
        JSON.stringify({ ...(!remembers && saved), count: saving.count }),
      );
      // Renaming puts the finished file in place at once, so a reader never meets half of it.
      renameSync(`${file}.new`, file);
      rmdirSync(`${file}.lock`);
    }
  })();
  const { results } = await connect("--board", board, "--targets", "claude");
  saving.goesOn = false;
  // Waits for the last save before the file is judged, and passes on a failure from inside the
  // loop.
  await saves;
  expect(results).toEqual({ claude: status });
  expect((await readFile(file, "utf8")).includes("corvane")).toBe(!remembers);
});

test.concurrent("when two boards connect at once, neither is told that it has the other's connection", async () => {
  const { home, board, connect } = await openHome();
  const boards = [board, await newBoard(home)];
  const runs = await Promise.all(boards.map((each) => connect("--board", each)));
  const tools = await readFile(join(home, ".claude.json"), "utf8");
  const guard = await readFile(claudeSettingsPath(home), "utf8");
  const connected = boards.filter((_, index) => runs[index]?.results.claude === "connected");
  // Which board wins is left open. A board may count as connected only if both files name it, and
  // one that both files name must have been told so.
  expect(connected).toEqual(boards.filter((each) => tools.includes(each) && guard.includes(each)));
});

test.concurrent("replaces the guard of a copy that no longer exists, and that of another copy only on request", async () => {
  const { home, board, connect, put } = await openHome();
  const guardOf = (command: string) =>
    JSON.stringify({
      hooks: { PreToolUse: [{ hooks: [{ type: "command", command, timeout: 20 }] }] },
    });
  const settings = () => readFile(claudeSettingsPath(home), "utf8");
  const own = builtProgram("corvane-hook");
  // Nothing exists at this path, so the guard can be replaced without `--force`.
  await put(".claude/settings.json", guardOf(`"/gone/corvane-hook" pretooluse --board "${board}"`));
  expect((await connect("--board", board, "--targets", "claude")).results.claude).toBe("connected");
  expect(await settings()).not.toContain("/gone/");

  const launcher = await makeProgram(join(home, "other", "corvane-hook.py"), "");
  const copy = guardOf(`python3 ${launcher} pretooluse --board "${board}"`);
  await put(".claude/settings.json", copy);
  await connect("--board", board, "--targets", "claude");
  // Compares the whole text, so not even a greeting may have been added beside the other copy's
  // guard.
  expect(await settings()).toBe(copy);
  await runProgram(
    builtProgram("corvane-connect"),
    ["hook", "install", "--replace-other-copies", "--board", board],
    { environment: { HOME: home, PATH: process.env.PATH } },
  );
  expect(await settings()).toContain(own);
  expect(await settings()).not.toContain("python3");
});

test.concurrent("impossible requests are refused before any file is changed", async () => {
  const { home, board, connect } = await openHome();
  const refused = async (...args: string[]) => {
    const { code, error } = await connect(...args);
    expect(code).toBe(1);
    return error;
  };
  expect(await refused("--board", "board")).toContain("by its full path");
  // The home exists and contains a board, but isn't one itself.
  expect(await refused("--board", home)).toContain("isn't a board");
  expect(await refused("--board", board, "--colour")).toContain("--colour");
  // The second line isn't JSON. This case comes last, because the damaged log makes the board
  // unusable for the others.
  await writeFile(join(board, ".tavrin", "events.jsonl"), "{}\nbroken\n");
  expect(await refused("--board", board)).toContain("nothing can be added to it");
  await expect(readFile(join(home, ".claude.json"))).rejects.toThrow("ENOENT");
});
