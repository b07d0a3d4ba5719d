import { execFileSync } from "node:child_process";
import { closeSync, constants, openSync } from "node:fs";
import { mkdtemp, rm, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { appendToRegularFile, readRegularFile, readRegularTextSync } from "./regularFiles.js";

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
    await symlink("/dev/zero", device);

    for (const file of [pipe, device]) {
      const refusal = { code: "EFTYPE", message: `${file} is not a regular file` };
      await expect(readRegularFile(file)).rejects.toMatchObject(refusal);
      await expect(appendToRegularFile(file, "a")).rejects.toThrow();
      expect(() => readRegularTextSync(file)).toThrow(refusal.message);
    }
    await expect(readRegularFile(folder, "utf8")).rejects.toMatchObject({ code: "EISDIR" });
  },
);
