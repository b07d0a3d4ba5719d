/*
 * Checks that the regular-file helpers refuse a named pipe or a device promptly instead of
 * hanging, and that one open handle can be read repeatedly from its start within a byte limit.
 */
import { execFileSync } from "node:child_process";
import { closeSync, constants, openSync } from "node:fs";
import { mkdtemp, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  appendToRegularFile,
  openRegularFile,
  readOpenFileUpTo,
  readRegularFile,
  readRegularTextSync,
} from "./regularFiles.js";
import { makeFolder } from "./testing/folders.js";

test.skipIf(process.platform === "win32")(
  "nothing waits for a pipe or a device in a file's place",
  async () => {
    const folder = await mkdtemp(join(tmpdir(), "regular-files-"));
    const pipe = join(folder, "agents.json");
    execFileSync("mkfifo", [pipe]);
    onTestFinished(async () => {
      // Releases any read that is still waiting, because this process couldn't end otherwise.
      closeSync(openSync(pipe, constants.O_RDWR | constants.O_NONBLOCK));
      await rm(folder, { recursive: true });
    });
    const device = join(folder, "guard.json");
    // Opening follows the link, so the check sees the device itself, whose zeros never end.
    await symlink("/dev/zero", device);

    for (const file of [pipe, device]) {
      const refusal = { code: "EFTYPE", message: `${file} is not a regular file` };
      await expect(readRegularFile(file)).rejects.toMatchObject(refusal);
      // No code is expected: a pipe without a reader already fails to open for writing, while the
      // device opens and is then refused.
      await expect(appendToRegularFile(file, "a")).rejects.toThrow();
      expect(() => readRegularTextSync(file)).toThrow(refusal.message);
    }
    await expect(readRegularFile(folder, "utf8")).rejects.toMatchObject({ code: "EISDIR" });
  },
);

test("an open file can be read again and again, each time from its beginning", async () => {
  const file = join(await makeFolder("regular-files-"), "packet.md");
  // More than one 64 KiB part: the reads return 65,536, then 34,464, then 0 bytes.
  const text = "a".repeat(100_000);
  await writeFile(file, text);
  const handle = await openRegularFile(file);
  onTestFinished(() => handle.close());
  const warn = vi.spyOn(process, "emitWarning");
  onTestFinished(() => warn.mockRestore());
  // Twelve rounds exceed Node's default of ten listeners per event, so one left behind each time
  // would cause a warning.
  for (let round = 0; round < 12; round += 1) {
    expect(String(await readOpenFileUpTo(handle, file, text.length))).toBe(text);
  }
  await expect(readOpenFileUpTo(handle, file, text.length - 1)).rejects.toThrow("is larger than");
  expect(warn).not.toHaveBeenCalled();
});
