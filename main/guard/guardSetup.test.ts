/*
 * Checks which state readGuardSetup reports for many settings, boards and installations on a
 * simulated Windows machine. Settings pass from a literal object through settingsWith and
 * readOnWindows into the function under test, and World overrides what the machine contains. The
 * program policy comes from the real guardProgramPolicy with a fake probe, so both are tested
 * together. No test depends on another, because readOnWindows builds a new machine for every call.
 */
import { describe, expect, it } from "vitest";
import { type GuardMachine, guardProgramPolicy } from "./guardPrograms.js";
import { readGuardSetup } from "./guardSetup.js";

const RESOURCES = "C:\\Ostrand\\resources";
const HOOK = `${RESOURCES}\\connect\\corvane-hook\\corvane-hook.exe`;
const HELPER = `${RESOURCES}\\connect\\corvane-connect.exe`;
/**
 * Lies below the LOCALAPPDATA folder of the simulated machine and exists there by default. The
 * tests expect foreign-program for it, not other-copy.
 */
const OLD = "D:\\Local\\Programs\\Quellan Corvane\\resources\\connect\\corvane-connect.exe";
const OTHER = "E:\\Copy\\corvane-hook.exe";
const BOARD = "D:\\board";
const SETTINGS = "C:\\Users\\me\\.claude\\settings.json";

/**
 * Puts the first quote after the drive, as in C:"\dir\x.exe" pretooluse --board "D:\board",
 * because readForm treats a line that starts with a quote differently. A program ending in
 * connect.exe also gets the word hook before pretooluse.
 */
const guardLine = (program: string, board = BOARD) =>
  `${program.slice(0, 2)}"${program.slice(2)}" ${program.endsWith("connect.exe") ? "hook " : ""}pretooluse --board "${board}"`;

interface Group {
  command: string;
  /**
   * Left out or undefined, it becomes "Bash|PowerShell".
   */
  matcher?: unknown;
  /**
   * Spread last into the entry, so it can replace type, command or timeout as well as add members.
   */
  more?: object;
}

const settingsWith = (...groups: Group[]) => ({
  hooks: {
    PreToolUse: groups.map(({ command, matcher = "Bash|PowerShell", more }) => ({
      matcher,
      hooks: [{ type: "command", command, timeout: 20, ...more }],
    })),
  },
});

interface World {
  files?: string[];
  env?: NodeJS.ProcessEnv;
  settingsPath?: string;
  /**
   * Null stays null, because the default board replaces only undefined.
   */
  board?: string | null;
  /**
   * False makes the probe find no file, so the policy reports parts of the hook program as
   * missing.
   */
  hookParts?: boolean;
  packaged?: boolean;
}

/** Examines a setup on a Windows machine with the given files. Drive E: is disconnected. */
function readOnWindows(settings: unknown, world: World = {}) {
  const { files = [HOOK, HELPER, OLD], board = BOARD, hookParts = true, packaged = true } = world;
  const machine: GuardMachine = {
    platform: "win32",
    env: { LOCALAPPDATA: "D:\\Local", ...world.env },
    lookTimeoutMs: 100,
    files: {
      // An Error stands for a failed read, a string is the raw text of the file, and anything else
      // is serialised. JSON.stringify drops undefined members, so a timeout of undefined means an
      // entry without one.
      async readText() {
        if (settings instanceof Error) throw settings;
        return typeof settings === "string" ? settings : JSON.stringify(settings);
      },
      // The roots C:\ and D:\ answer false, as existing folders do, while other unlisted paths
      // fail with ENOENT. A file that is gone from D: can therefore be told from one on E:, whose
      // root fails too.
      async isFile(path) {
        if (files.includes(path)) return true;
        if (/^[CD]:\\$/.test(path)) return false;
        throw Object.assign(new Error("not there"), { code: "ENOENT" });
      },
      async realpath(path) {
        return path.replace("D:\\link", "D:\\board");
      },
    },
  };
  const probe = { isFile: () => hookParts, isDirectory: () => true, list: () => ["python312.dll"] };
  return readGuardSetup({
    settingsPath: world.settingsPath ?? SETTINGS,
    board,
    programs: guardProgramPolicy(
      { isPackaged: packaged, resourcesPath: RESOURCES },
      probe,
      machine,
    ),
    machine,
  });
}

/**
 * Compared with toEqual, this also demands that viaHelper is absent, since only undefined members
 * are ignored.
 */
const configured = { state: "configured", program: HOOK, multiplexed: false, board: BOARD };
const missingFile = Object.assign(new Error("gone"), { code: "ENOENT" });
const locked = Object.assign(new Error("locked"), { code: "EBUSY" });

describe("before an entry is looked at", () => {
  // The unusable board comes with a missing settings file, so that row also proves that the board
  // is checked first: otherwise the state would be not-installed. The text "true" doesn't switch
  // the hooks off, and the command object whose toString is a number would throw if it were
  // converted to text.
  it.each<[string, unknown, World, object]>([
    ["no board", {}, { board: null }, { state: "no-record" }],
    [
      "a board that no hook can name",
      missingFile,
      { board: "D:\\a!" },
      { state: "record-path-unusable", problem: "it contains !" },
    ],
    [
      "other settings in each project",
      {},
      { settingsPath: "cfg\\settings.json" },
      { state: "other-config", configDir: "cfg" },
    ],
    ["no settings file", missingFile, {}, { state: "not-installed" }],
    ["a locked file", locked, {}, { state: "unreadable", detail: "EBUSY" }],
    [
      "a byte-order mark",
      "\ufeff{}",
      {},
      { state: "unreadable", detail: `${SETTINGS}: not valid JSON in line 1` },
    ],
    [
      "a comment",
      '{\n  "model": "opus" // Mine\n}',
      {},
      { state: "unreadable", detail: `${SETTINGS}: not valid JSON in line 2`, ignored: true },
    ],
    ["a list", [], {}, { state: "unreadable", detail: "the settings file is not a JSON object" }],
    [
      "hooks switched off",
      { disableAllHooks: true },
      {},
      { state: "hooks-off", settingsPath: SETTINGS },
    ],
    [
      "a text for the switch",
      { disableAllHooks: "true", hooks: [] },
      {},
      { state: "not-installed" },
    ],
    [
      "somebody else's hook",
      settingsWith({ command: "corvane-hook other" }),
      {},
      { state: "not-installed" },
    ],
    [
      "a command that is no text",
      settingsWith({ command: "", more: { command: { toString: 1 } } }),
      {},
      { state: "not-installed" },
    ],
  ])("with %s", async (_, settings, world, expected) => {
    expect(await readOnWindows(settings, world)).toMatchObject(expected);
  });
});

describe("one guard entry", () => {
  const read = (group: Partial<Group>, world?: World) =>
    readOnWindows(settingsWith({ command: guardLine(HOOK), ...group }), world);

  it("is configured as Connect writes it", async () => {
    expect(await read({})).toEqual(configured);
    // An empty matcher also covers the shell tools, and the board matches in another case. The
    // result keeps the spelling from the command.
    expect(await read({ matcher: "" }, { board: "D:\\BOARD" })).toEqual(configured);
    // 20.0 is the same number as 20, and D:\link resolves to the board folder.
    expect(await read({ more: { timeout: 20.0 } }, { board: "D:\\link" })).toEqual(configured);
  });

  // Each row spoils an otherwise valid entry. Details are compared as substrings, because some end
  // with the text of the command.
  it.each<[Partial<Group>, string]>([
    [{ matcher: "Bash" }, 'the guard is not set to see every shell command (matcher "Bash")'],
    [{ more: { type: "http" } }, 'the guard entry is not a command hook (type "http")'],
    [
      { more: { timeout: undefined } },
      "the guard has no time limit of its own; Ostrand sets 20 seconds",
    ],
    [{ more: { timeout: "20" } }, 'the guard’s time limit is "20"; Ostrand sets 20'],
    [{ more: { timeout: 1 } }, "the guard’s time limit is 1 second; Ostrand sets 20"],
    [
      { more: { async: true, if: "x" } },
      "the guard entry has settings Ostrand does not write: async, if",
    ],
    [
      { command: `${guardLine(HOOK)} --check` },
      "the guard runs a command Ostrand does not write: ",
    ],
    [
      { command: `"${HOOK}" pretooluse` },
      "the guard’s command starts with a quote, so PowerShell would never start it: ",
    ],
    [{ command: guardLine(HOOK, "board") }, "the guard’s record folder is not a full path: board"],
    [
      { command: "/x/corvane-hook.exe pretooluse" },
      "the guard’s program is not a full path: /x/corvane-hook.exe",
    ],
  ])("is not recognised with %j", async (group, detail) => {
    const setup = await read(group);
    expect(setup).toMatchObject({ state: "unrecognised", detail: expect.stringContaining(detail) });
  });

  it("depends on the owner of its program", async () => {
    expect(await read({}, { files: [] })).toEqual({ state: "program-missing", program: HOOK });
    // The hook program's own file still exists here, but missing parts are reported before it is
    // looked at.
    expect(await read({}, { hookParts: false })).toMatchObject({
      state: "program-missing",
      missing: expect.arrayContaining(["corvane-hook\\corvane-hook.exe"]),
    });
    const helper = { command: guardLine(HELPER) };
    expect(await read(helper)).toMatchObject({
      state: "older-form",
      program: HELPER,
      cause: "connect-program",
    });
    // Without a complete hook program, the helper is the accepted way to start the guard, so the
    // same command counts as configured.
    expect(await read(helper, { hookParts: false })).toMatchObject({
      state: "configured",
      multiplexed: true,
      viaHelper: expect.arrayContaining(["corvane-hook\\corvane-hook.exe"]),
    });
    // Two things are outdated here, the leading quote and the helper; the shell cause wins.
    expect(await read({ command: `"${HELPER}" hook pretooluse --board "${BOARD}"` })).toMatchObject(
      {
        state: "older-form",
        cause: "shell",
      },
    );
    expect(await read({ command: guardLine(OLD) })).toEqual({
      state: "foreign-program",
      program: OLD,
    });
    // Drive D: is there, so the file counts as gone rather than unreachable.
    const gone = "D:\\Copy\\corvane-hook.exe";
    expect(await read({ command: guardLine(gone) })).toEqual({
      state: "program-missing",
      program: gone,
      elsewhere: true,
    });
    const copy = {
      state: "other-copy",
      program: OTHER,
      helper: HELPER,
      board: BOARD,
      unreachable: true,
    };
    expect(await read({ command: guardLine(OTHER) })).toEqual(copy);
    expect(await read({ command: guardLine(HOOK, "D:\\b2") })).toEqual({
      state: "other-record",
      hookBoard: "D:\\b2",
    });
    // A command without --board names no record folder, which is reported as null.
    const bare = `${guardLine(HOOK).split(" --board")[0]}`;
    expect(await read({ command: bare })).toEqual({ state: "other-record", hookBoard: null });
  });
});

describe("several guard entries", () => {
  const both = (first: unknown, second: unknown) =>
    readOnWindows(
      settingsWith(
        { command: guardLine(HOOK), matcher: first },
        { command: guardLine(OLD), matcher: second },
      ),
    );

  it("are distinguished by the tools they watch", async () => {
    const programs = [HOOK, OLD];
    expect(await both("Bash|PowerShell", "Bash")).toEqual({ state: "two-guards", programs });
    expect(await both("Bash", undefined)).toMatchObject({ state: "two-guards" });
    expect(await both("Bash", "Edit")).toEqual({
      state: "split-guards",
      guards: [
        { program: HOOK, matchers: ["Bash"] },
        { program: OLD, matchers: ["Edit"] },
      ],
    });
    // For the pattern Ed.* it stays undecided whether it meets Bash.
    expect(await both("Bash", "Ed.*")).toMatchObject({ state: "overlap-unknown" });
  });

  it("count once for one command, and not at all when their copy is gone", async () => {
    const own = { command: guardLine(HOOK) };
    expect(await readOnWindows(settingsWith(own, own))).toEqual(configured);
    const gone = { command: guardLine("D:\\gone\\corvane-hook.exe") };
    expect(await readOnWindows(settingsWith(gone, own))).toEqual({
      state: "stale-entry",
      program: HOOK,
      board: BOARD,
      dead: ["D:\\gone\\corvane-hook.exe"],
    });
    // A disconnected drive may come back.
    const away = { command: guardLine(OTHER) };
    expect(await readOnWindows(settingsWith(own, away))).toMatchObject({ state: "two-guards" });
  });
});

it("looks for a development build's guard on the search path", async () => {
  const command = `corvane-hook pretooluse --board "${BOARD}"`;
  const world = { packaged: false, env: { Path: "tools;D:\\tools" } };
  // Both files exist and the relative folder comes first in Path, yet the program in the fully
  // qualified folder is expected.
  const found = ["D:\\tools\\corvane-hook.exe", "tools\\corvane-hook.exe"];
  expect(await readOnWindows(settingsWith({ command }), { ...world, files: found })).toMatchObject({
    state: "configured",
    program: found[0],
  });
  // A .cmd file isn't accepted as the program, and the name is reported as the command wrote it.
  expect(
    await readOnWindows(settingsWith({ command }), {
      ...world,
      files: ["D:\\tools\\corvane-hook.cmd"],
    }),
  ).toEqual({
    state: "program-missing",
    program: "corvane-hook",
  });
});
