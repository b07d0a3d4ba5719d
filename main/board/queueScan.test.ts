/*
 * Scans real queue folders and checks what is returned, in which order, and what is reported as
 * left out. Further tests cover a queue that is missing or disappears during the scan, and the
 * rule that a packet's text is omitted only while the caller's hash still fits.
 */
import { mkdir, readdir, rename, stat, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { TASK_FILE_RE } from "../../common/board/packet/packet.js";
import { makeFolder } from "../platform/testing/folders.js";
import { makeBoard } from "../record/testing/boards.js";
import { scanQueueFolder } from "./queueScan.js";

it("reads packets by name, and says what it left out and why", async () => {
  const board = await makeBoard();
  const queue = path.join(board, "queue");
  for (const name of ["TASK-0003-c.md", "task-0001-a.md", "TASK-0002-b.md", "notes.md"]) {
    // The byte order mark takes 3 bytes in UTF-8, so the 16 characters of "# task-0001-a.md" make
    // the size of 19 expected below.
    await writeFile(path.join(queue, name), `\ufeff# ${name}`);
  }
  // One byte over the cap that is passed below.
  await writeFile(path.join(queue, "TASK-0000-large.md"), "x".repeat(101));
  await writeFile(path.join(queue, "TASK-0005-two\nlines.md"), "# TASK-0005 - Two lines");
  // Has the name of a packet but isn't a file, so it appears neither among the packets nor among
  // the errors.
  await mkdir(path.join(queue, "TASK-0004-folder.md"));
  const all = await scanQueueFolder(board, { taskFileRe: TASK_FILE_RE, maxFileBytes: 100 });
  expect(all.packets.map(({ filename }) => filename)).toEqual([
    "task-0001-a.md",
    "TASK-0002-b.md",
    "TASK-0003-c.md",
  ]);
  expect(all.packets[0]).toMatchObject({ content: "\ufeff# task-0001-a.md", size: 19 });
  // The name with a line break comes first, because it is found in the listing, before any file is
  // looked at.
  expect(all.errors).toEqual([
    {
      filename: "TASK-0005-two\nlines.md",
      message: "the file's name has a line break. Rename the file to see its task",
    },
    { filename: "TASK-0000-large.md", message: "file exceeds 100 byte cap (101 bytes)" },
  ]);

  // Makes this the oldest packet, so the limit of two drops it although its name sorts between the
  // others.
  await utimes(path.join(queue, "TASK-0002-b.md"), 1, 1);
  const two = await scanQueueFolder(board, {
    taskFileRe: TASK_FILE_RE,
    maxFileBytes: 100,
    maxPackets: 2,
  });
  expect(two.packets.map(({ filename }) => filename)).toEqual(["task-0001-a.md", "TASK-0003-c.md"]);
  expect(two.errors.at(-1)).toEqual({
    filename: "(queue truncated)",
    message:
      "queue holds more than 2 packets — 1 older packet file(s) were not read. Archive completed packets out of queue/ to see them.",
  });
});

it("fails only without a queue, also if it's moved away while it is read", async () => {
  const without = "scanFolder: cannot read queue directory: ENOENT";
  const options = { taskFileRe: TASK_FILE_RE };
  await expect(scanQueueFolder(await makeFolder(), options)).rejects.toThrow(without);

  const board = await makeBoard();
  await writeFile(path.join(board, "queue", "TASK-0001-a.md"), "# TASK-0001 - Sort");
  // The names are returned, but every file is gone by the time it is looked at. The scan must then
  // fail as a whole instead of reporting an empty queue with errors.
  const listEntries = async (queue: string) => {
    const names = await readdir(queue);
    await rename(queue, `${queue} aside`);
    return names;
  };
  await expect(scanQueueFolder(board, { ...options, listEntries })).rejects.toThrow(without);
});

it("leaves out texts that the caller already has, and notices every change", async () => {
  const board = await makeBoard();
  const file = path.join(board, "queue", "TASK-0001-a.md");
  const scan = async (known?: string) => {
    // Without an argument the name is known but has no hash, so the text must be returned.
    const options = { taskFileRe: TASK_FILE_RE, known: new Map([["TASK-0001-a.md", known]]) };
    return (await scanQueueFolder(board, options)).packets[0];
  };
  await writeFile(file, "old");
  const hash = (await scan())?.sha256;
  expect(await scan(hash)).toMatchObject({ sha256: hash, size: 3 });
  expect(await scan(hash)).not.toHaveProperty("content");
  // The same size and time, so that the change doesn't show in the file's status.
  const { atime, mtime } = await stat(file);
  // Also three bytes long, like "old".
  await writeFile(file, "new");
  await utimes(file, atime, mtime);
  expect(await scan(hash)).toMatchObject({ content: "new" });
  // The file hasn't changed since the last scan, but a caller without a hash still needs its text.
  expect(await scan()).toMatchObject({ content: "new" });
});
