/*
 * Exercises the checks that stand between a path and a board: whether a sync client replicates it,
 * whether the folder is a board or may become one, and whether a file's real place lies on it.
 * Sync detection runs on made-up paths for three systems, while the other tests use real folders
 * and links. Where a refusal is expected, several tests also list the folder afterwards, because a
 * refused path must be left as it was.
 */
import { mkdir, readdir, rm, symlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { describe, expect, it } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { appendBoardEventLine } from "./appendEvent.js";
import {
  assertBoardPathSafe,
  detectSyncRootedBoard,
  isStartedBoard,
  openBoardFolder,
  placeOnBoard,
} from "./boardPathSafety.js";
import { realEffects } from "./effects.js";
import { BoardFolderMissingError, SyncRootedBoardError } from "./errors.js";
import { makeBoard } from "./testing/boards.js";

describe("a board in a synced folder", () => {
  // Each row gives the platform, the board, the expected root and, if needed, the environment. A
  // root found through a variable keeps the variable's spelling, so `D:\Sync\b` yields `d:\sync`.
  // In the row with three variables none counts: `/home/a/sync` differs in letter case, which
  // matters on Linux, `Sync` is relative and the last is blank.
  it.each<[NodeJS.Platform, string, string | null, NodeJS.ProcessEnv?]>([
    ["win32", "C:\\Users\\a\\OneDrive - Example\\work\\b", "C:\\Users\\a\\OneDrive - Example"],
    ["win32", "C:/Users/a/onedrive/b", "C:\\Users\\a\\onedrive"],
    ["win32", "C:\\data\\OneDriveBackup\\b", null],
    ["win32", "G:\\My Drive\\b", "G:\\My Drive"],
    ["win32", "D:\\projects\\My Drive\\b", null],
    ["win32", "C:\\Users\\a\\Box\\b", "C:\\Users\\a\\Box"],
    ["win32", "C:\\work\\Box\\b", null],
    ["win32", "D:\\Sync\\b", "d:\\sync", { OneDrive: "d:\\sync" }],
    ["darwin", "/Users/a/Library/CloudStorage/Box-Box/b", "/Users/a/Library/CloudStorage/Box-Box"],
    [
      "darwin",
      "/Users/a/Library/CloudStorage/GoogleDrive-a/b",
      "/Users/a/Library/CloudStorage/GoogleDrive-a",
    ],
    ["darwin", "/Users/a/x/com~apple~CloudDocs/b", "/Users/a/x/com~apple~CloudDocs"],
    ["linux", "/home/a/Dropbox (Team)/b", "/home/a/Dropbox (Team)"],
    ["linux", "/home/a/Box/b", null],
    ["linux", "/home/a/Box/b", "/home/a/Box", { box_home: " /home/a/Box " }],
    ["linux", "/home/a/Sync/b", null, { DROPBOX: "/home/a/sync", BOX_HOME: "Sync", BOX_PATH: " " }],
    ["linux", "Dropbox/b", null],
  ])("%s: %s", (platform, board, rootPath, env = {}) => {
    const homeDir = { win32: "C:\\Users\\a", darwin: "/Users/a" }[platform as string] ?? "/home/a";
    const match = detectSyncRootedBoard(board, {
      platform,
      env,
      homeDir,
      // With links left unresolved, rows for another system never touch this one's disk, and the
      // result depends only on names, variables and the home folder.
      realpath: (path) => path,
    });
    expect(match?.rootPath ?? null).toBe(rootPath);
  });

  it("is refused through a link, and before it exists", async () => {
    const folder = await makeFolder();
    await mkdir(join(folder, "Dropbox"));
    await symlink(join(folder, "Dropbox"), join(folder, "link"));
    // The second path doesn't exist yet. Its existing part, `link`, is resolved first, and the
    // sync check comes before the check that the folder exists, so the error is the same for both.
    for (const board of ["link", "link/new/board"]) {
      const open = openBoardFolder(join(folder, board), { connect: true });
      await expect(open).rejects.toThrow(SyncRootedBoardError);
    }
    // The message names the folder behind the link, not the path that was passed.
    expect(() => assertBoardPathSafe(join(folder, "link"))).toThrow(
      /^Ostrand refuses sync-rooted board path ".*\/Dropbox" inside the Dropbox root ".*\/Dropbox"\. /,
    );
    expect(await readdir(join(folder, "Dropbox"))).toEqual([]);
  });
});

describe("opening a board", () => {
  it("starts one only when the operator chose the folder", async () => {
    const folder = await makeFolder();
    await expect(openBoardFolder(folder)).rejects.toThrow("isn't a board any more");
    expect(await readdir(folder)).toEqual([]);
    await openBoardFolder(folder, { connect: true });
    const started = [".tavrin", "docs", "handoffs", "inbox", "queue"];
    expect(await readdir(folder)).toEqual(started);
    // `.tavrin` still marks the folder as a board, so opening it without `connect` is allowed and
    // puts `docs` back.
    await rm(join(folder, "docs"), { recursive: true });
    await openBoardFolder(folder);
    expect(await readdir(folder)).toEqual(started);
  });

  it("creates nothing for a path that isn't a folder", async () => {
    const folder = await makeFolder();
    await writeFile(join(folder, "file"), "");
    // The middle path runs through a file, and counts as missing just like a path with nothing
    // there. Only the last one exists and gets the other reason.
    for (const [name, reason] of [
      ["gone", "doesn't exist; nothing was created"],
      ["file/board", "doesn't exist; nothing was created"],
      ["file", "isn't a folder; nothing was created"],
    ] as const) {
      // Turns the rejection into a value, so that its class and message can both be checked. If
      // opening succeeded, the value would be undefined and the next line would fail.
      const failure = await openBoardFolder(join(folder, name), { connect: true }).catch((e) => e);
      expect(failure).toBeInstanceOf(BoardFolderMissingError);
      expect(failure.message).toContain(reason);
    }
    expect(await readdir(folder)).toEqual(["file"]);
  });

  it("starts none in a folder whose name ends with a space, which requests wouldn't find", async () => {
    const folder = join(await makeFolder(), "board ");
    // The folder has to exist under this exact name, because a missing one is refused earlier with
    // a different error.
    await mkdir(folder);
    await expect(openBoardFolder(folder, { connect: true })).rejects.toThrow("ends with a space");
    expect(await readdir(folder)).toEqual([]);
  });

  it("starts none where a file stands in a folder's place, and opens one all the same", async () => {
    const folder = await makeFolder();
    await writeFile(join(folder, "docs"), "");
    await expect(openBoardFolder(folder, { connect: true })).rejects.toThrow("EEXIST");
    const board = await makeBoard();
    await rm(join(board, "docs"), { recursive: true });
    await writeFile(join(board, "docs"), "");
    // The test passes if this doesn't reject. On a started board a failure to create folders is
    // swallowed, whereas the new folder above reports it.
    await openBoardFolder(board);
  });

  // Entries ending in a slash become folders, the others empty files. A queue counts through a
  // task file in it, through `handoffs` beside it, or when it is empty and alone. So
  // `queue/worker.ts` beside `docs/` fails all three, and `package.json` spoils the case of the
  // empty queue.
  it.each([
    ["a new one", [".tavrin/"], true],
    ["the rules of the companion program", ["canon/OPERATOR-RULES.md"], true],
    ["tasks without a record", ["README.md", "queue/TASK-0001-mend.md", "queue/notes.md"], true],
    ["no tasks and no record", ["artifacts/", "handoffs/", "queue/notes.md"], true],
    ["nothing but an empty queue", ["queue/"], true],
    ["a file in the queue's place", ["queue"], false],
    ["code with a queue", ["queue/worker.ts", "docs/"], false],
    ["code with an empty queue", ["queue/", "package.json"], false],
  ])("knows a board by its markers: %s", async (_, entries, isBoard) => {
    const folder = await makeFolder();
    for (const entry of entries) {
      const place = join(folder, entry);
      await mkdir(entry.endsWith("/") ? place : dirname(place), { recursive: true });
      if (!entry.endsWith("/")) await writeFile(place, "");
    }
    expect(await isStartedBoard(folder)).toBe(isBoard);
  });
});

// The path is trimmed before it is checked, so two spaces count as empty and never reach the check
// for an absolute path.
it.each([
  ["  ", "boardFolderPath must be a non-empty string"],
  ["board", "appendBoardEventLine: boardFolderPath must be absolute"],
])("refuses %j as a board", async (board, reason) => {
  const append = appendBoardEventLine(board, { id: "e", type: "verify", at: "2026-03-02" });
  await expect(append).rejects.toThrow(reason);
});

it("a folder with only a queue stays a board while another reader begins its record", async () => {
  const board = await makeFolder("queue-only-");
  await mkdir(join(board, "queue"));
  // Looks first and creates `.tavrin` afterwards, then hands on the outdated answer. The check is
  // thus told that `.tavrin` is missing, yet finds it beside the empty queue when it lists the
  // board. If the queue had to be entirely alone, the board would be taken for an ordinary folder.
  const stat: typeof realEffects.files.stat = async (...place) => {
    const entry = await realEffects.files.stat(...place).catch((error) => error);
    await mkdir(join(board, ".tavrin"), { recursive: true });
    // The failed lookup was held as a value so that the folder could be made in between. It must
    // still be thrown, as callers expect from `stat`.
    if (entry instanceof Error) throw entry;
    return entry;
  };
  const effects = { ...realEffects, files: { ...realEffects.files, stat } };
  expect(await isStartedBoard(board, effects)).toBe(true);
});

it("finds the place of a file on its board, and refuses links that lead out", async () => {
  const board = await makeBoard();
  const outside = await makeFolder();
  await writeFile(join(outside, "notes"), "");
  const at = (...names: string[]) => join(board, ...names);
  // The links cover a file outside, a target that doesn't exist, a folder within the board, a
  // folder outside, and a way into the board from elsewhere.
  await symlink(join(outside, "notes"), at("queue/TASK-0001-a.md"));
  await symlink(join(outside, "gone"), at("queue/TASK-0002-b.md"));
  await symlink(at("queue"), at("tasks"));
  await symlink(outside, at("missions"));
  await symlink(board, join(outside, "linked"));

  // Nothing exists below `tasks` under that name, so the nearest existing folder is resolved to
  // `queue` and the remaining names are added to it.
  expect(placeOnBoard(board, at("tasks/new/file"))).toBe(at("queue/new/file"));
  expect(placeOnBoard(join(outside, "linked"), at("docs"))).toBe(at("docs"));
  expect(placeOnBoard(board, join(outside, "linked/docs/a"))).toBe(at("docs/a"));
  // The link reported is the first step that leaves the board, spelled as the caller wrote it. For
  // `missions/m/2.jsonl` the search climbs past `m` to `missions`, whose parent is the board
  // itself. The comma after the last target makes sure that the message gives where the link
  // leads, without the names below it.
  for (const [file, link, target] of [
    ["queue/TASK-0001-a.md", "queue/TASK-0001-a.md", `out of the board, to ${outside}/notes`],
    ["tasks/TASK-0002-b.md", "tasks/TASK-0002-b.md", "to nothing"],
    ["missions/m/2.jsonl", "missions", `out of the board, to ${outside},`],
  ] as const) {
    expect(() => placeOnBoard(board, at(file))).toThrow(
      `${at(link)} is a link that leads ${target}`,
    );
  }
  // No link is involved here. The path itself lies beside the board, so the climb to the root
  // finds nothing to blame and the general error is thrown.
  expect(() => placeOnBoard(board, at("../b"))).toThrow("isn't on the board");
});
