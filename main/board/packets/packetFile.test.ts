/*
 * Runs `changePacketFile` and its neighbours against real files while others interfere: callbacks
 * that append, a shell loop, timers, a patched `renameSync` and a process that is killed. Before
 * each test a temporary board is made with one packet in its queue, and afterwards the board is
 * removed. Several tests compare the whole file with the expected text, so that both lost and
 * doubled text would show. They use `sh`, symbolic links and file modes, and so expect a Unix-like
 * system.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import fs, {
  appendFileSync,
  chmodSync,
  closeSync,
  openSync,
  readFileSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { mkdir, mkdtemp, readdir, readlink, rm } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, it, onTestFinished } from "vitest";
import { pause } from "../../platform/heldFiles.js";
import { advancePacketStateForArrival } from "./arrivalState.js";
import {
  appendToPacket,
  assertQueueChild,
  changePacketFile,
  isQueueChildPath,
  PACKET_CHANGED,
} from "./packetFile.js";

/**
 * The heading names the same task as the file, TASK-0042-mend.md. Patterns below rely on `Text`
 * being the last line, so that whatever follows it was added by a test.
 */
const text = "# TASK-0042 - Mend the map\nState: IN_PROGRESS\n\nText\n";

let board: string;
let folder: string;
let packet: string;

beforeEach(async () => {
  board = await mkdtemp(path.join(tmpdir(), "packet-"));
  folder = path.join(board, "queue");
  await mkdir(folder);
  packet = path.join(folder, "TASK-0042-mend.md");
  writeFileSync(packet, text);
});

afterEach(() => rm(board, { recursive: true }));

it("keeps what another program saves while a change is being written", async () => {
  let saved = false;
  const { written } = await changePacketFile(board, packet, (current) => {
    // This falls between reading and replacing, so the first attempt is refused and the callback
    // runs again with the note in `current`. Without `saved`, each run would append again and no
    // attempt could succeed.
    if (!saved) appendFileSync(packet, "A note.\n");
    saved = true;
    return appendToPacket(current, "The change.");
  });
  expect(written).toBe(true);
  expect(readFileSync(packet, "utf8")).toBe(`${text}A note.\n\nThe change.\n`);
});

it("keeps what another program appends to the very file that is being replaced", async () => {
  // Each `>>` opens the file anew, so a note can land in a file that is replaced between the
  // opening and the writing.
  const append = `for n in $(seq 300); do echo "note $n." >> "${packet}"; sleep 0.002; done`;
  const other = spawn("sh", ["-c", append], { stdio: "ignore" });
  let running = true;
  const ended = once(other, "close").then(() => {
    running = false;
  });
  while (running) {
    const change = changePacketFile(board, packet, (current) => appendToPacket(current, "Mine."));
    // With so many writes a change may run out of patience. That refusal is acceptable here, but
    // any other error fails the test.
    await change.catch((error: Error) => expect(error.message).toBe(PACKET_CHANGED));
  }
  await ended;
  const kept = readFileSync(packet, "utf8").match(/^note \d+\.$/gm) ?? [];
  // If a writer pauses for long between opening the file and writing, its text may be lost.
  expect(kept.length).toBeGreaterThan(295);
});

// The second column is what the editor saves, the third what must remain. The first save begins
// with the old text, so only its rest, `Saved.`, is added. The second differs from the start, so
// the change is applied to it afresh. The third stays empty and is ignored.
it.each([
  ["what it adds", `${text}Saved.\n`, `${text}\nMine.\nSaved.\n`],
  ["what it changes", "# TASK-0042 - Maps\n", "# TASK-0042 - Maps\n\nMine.\n"],
  ["the packet, if it saves nothing", "", `${text}\nMine.\n`],
])(
  "waits for an editor that has emptied the replaced file, and keeps %s",
  async (_, saved, kept) => {
    const { renameSync } = fs;
    const restore = () => {
      fs.renameSync = renameSync;
      syncBuiltinESMExports();
    };
    onTestFinished(restore);
    const file = openSync(packet, "r+");
    // Restores the real function first, so that it interferes only once. `file` still refers to
    // the replaced file, which is emptied and then written 60 ms later, well within the 500 ms of
    // `SAVING_MS`.
    fs.renameSync = (from, to) => {
      renameSync(from, to);
      restore();
      fs.ftruncateSync(file, 0);
      setTimeout(() => writeSync(file, saved, 0), 60);
    };
    // Modules that import `renameSync` by name from `node:fs` see the patched function only after
    // this call. `restore` needs it for the same reason.
    syncBuiltinESMExports();
    await changePacketFile(board, packet, (current) => appendToPacket(current, "Mine."));
    expect(readFileSync(packet, "utf8")).toBe(kept);
    closeSync(file);
  },
);

it("gives up on a packet that others keep changing, and doesn't change it", async () => {
  const change = changePacketFile(board, packet, (current) => {
    // Every attempt finds the packet changed, so the test lasts for the whole `PATIENCE_MS`, about
    // three seconds.
    appendFileSync(packet, "theirs\n");
    return `${current}mine\n`;
  });
  await expect(change).rejects.toThrow(PACKET_CHANGED);
  expect(readFileSync(packet, "utf8")).toMatch(/^# TASK.*\nText\n(theirs\n)+$/s);
  // No temporary file may be left behind either.
  expect(await readdir(folder)).toEqual(["TASK-0042-mend.md"]);
});

it("waits for a packet that others keep saving, and for one that is empty at the moment", async () => {
  let saves = 0;
  const saving = setInterval(() => {
    // Odd saves empty the packet and even ones fill it. The 100th is even, so the packet ends with
    // text and a change can land at the latest then.
    writeFileSync(packet, ++saves % 2 ? "" : `${text}Saved ${saves} times.\n`);
    if (saves === 100) clearInterval(saving);
  }, 5);
  // Checks the returned text and not the file, which the timer may overwrite before it is stopped.
  const { text: changed } = await changePacketFile(board, packet, (current) => `${current}mine\n`);
  clearInterval(saving);
  expect(changed).toMatch(/^# TASK.*\nText\n(Saved \d+ times\.\n)?mine\n$/s);
});

it("keeps the letters of a packet in Windows-1252, and of what was added to it in UTF-8", async () => {
  // `latin1` writes each character as the byte of its code, so \x93, \x94 and \x80 become the
  // Windows-1252 quotes and euro sign. The letters ü and ß have the same bytes in both encodings.
  const old = Buffer.from(
    "\n“Grüße”: 5 €\n".replace("“", "\x93").replace("”", "\x94").replace("€", "\x80"),
    "latin1",
  );
  writeFileSync(packet, Buffer.concat([Buffer.from(text), old, Buffer.from("– Zoë\n")]));
  await changePacketFile(board, packet, (current) => `${current}mine\n`);
  expect(readFileSync(packet, "utf8")).toBe(`${text}\n“Grüße”: 5 €\n– Zoë\nmine\n`);
});

it("refuses a huge packet before it uses up all memory", async () => {
  // Extends the file to 8 GiB without writing that much data, where the file system supports
  // sparse files.
  truncateSync(packet, 2 ** 33);
  const change = changePacketFile(board, packet, (current) => `${current}mine\n`);
  await expect(change).rejects.toThrow("is larger than 16 MB");
});

it("makes changes of one packet one after another, through links too", async () => {
  chmodSync(packet, 0o640);
  const link = path.join(folder, "link.md");
  symlinkSync(packet, link);
  const words = Array.from({ length: 20 }, (_, index) => `${index}`);
  // Even indexes go through the link and odd ones through the real path. Both must wait in the
  // same queue, or one change would overwrite another.
  await Promise.all(
    words.map((word, index) =>
      changePacketFile(board, index % 2 ? packet : link, (current) => `${current}${word}\n`),
    ),
  );
  const lines = readFileSync(packet, "utf8").slice(text.length).trimEnd().split("\n");
  expect(lines.sort()).toEqual(words.sort());
  // A replaced packet is a new file, so its mode has to be carried over, and the link must still
  // be a link.
  expect(statSync(packet).mode & 0o777).toBe(0o640);
  expect(await readlink(link)).toBe(packet);
});

it("moves a packet's State for a return of its own task only", async () => {
  const arrive = (taskId: string, state: string, packetPath = packet) =>
    advancePacketStateForArrival(board, { taskId, packetPath }, state);
  // The calls share one packet, so their order counts: the first two must leave it alone for the
  // third to find IN_PROGRESS.
  expect(await arrive("TASK-0007", "AUDITED")).toBeUndefined();
  expect(await arrive("TASK-0042", "AUDITED", path.join(board, "TASK-0042-a.md"))).toBeUndefined();
  expect(await arrive("TASK-0042", "AUDITED")).toBe("RETURNED_UNREVIEWED");
  expect(readFileSync(packet, "utf8")).toBe(text.replace("IN_PROGRESS", "RETURNED_UNREVIEWED"));
  expect(await arrive("TASK-0042", "IN_PROGRESS")).toBeUndefined();
});

it("knows what lies in a board's queue", () => {
  // The empty name gives the queue folder itself, which counts as inside. `..a.md` would lie in
  // the queue but is refused for its leading dots, and `../a.md` leaves the queue.
  const inside = (name: string) => isQueueChildPath("/b", path.join("/b/queue", name));
  expect(["a.md", "done/a.md", "", "..a.md", "../a.md"].map(inside)).toEqual([
    true,
    true,
    true,
    false,
    false,
  ]);
  expect(() => assertQueueChild("/b", "/b/inbox/a.md")).toThrow(
    "Packet file must be inside the connected board queue",
  );
});

it("leaves the old or the new text, whole, when its process is killed", async () => {
  const module = new URL("packetFile.ts", import.meta.url);
  const script = `
    import { changePacketFile } from ${JSON.stringify(module)};
    process.stdout.write("started");
    for (let letter = "a"; ; letter = letter === "a" ? "b" : "a") {
      await changePacketFile(${JSON.stringify(board)}, ${JSON.stringify(packet)}, () => letter.repeat(500_000));
    }`;
  const writer = spawn(process.execPath, ["--import", "tsx", "--input-type=module", "-e", script]);
  await once(writer.stdout, "data");
  // The random delay lets the kill hit a different point in each run, and the long texts make it
  // likelier to fall within a write.
  await pause(100 + Math.random() * 50);
  writer.kill("SIGKILL");
  await once(writer, "close");
  // The original text is allowed too, because the process may die before its first change lands.
  const whole = [text, "a".repeat(500_000), "b".repeat(500_000)];
  expect(whole).toContain(readFileSync(packet, "utf8"));
});
