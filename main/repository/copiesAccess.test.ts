/*
 * Checks on real folders which rights and owners assertCopyIsClosed accepts for a copy of a
 * repository. Each test gets a fresh repository, but only the paths of the folder of copies and of
 * one copy, which it creates itself. One test compares modes; the other changes owners and
 * therefore needs root.
 */
import { chmodSync, lchownSync, mkdirSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { assertCopyIsClosed } from "./copiesAccess.js";
import { makeTestFolder, makeTestRepository, type TestFolder } from "./testing/testRepository.js";

let folder: TestFolder;
let shop: string;
let copies: string;
let copy: string;
beforeEach(() => {
  folder = makeTestFolder();
  shop = makeTestRepository(path.join(folder.path, "shop")).top;
  copies = `${shop}-worktrees`;
  copy = path.join(copies, "codex-TASK-0007");
});
afterEach(() => {
  vi.unstubAllEnvs();
  folder.remove();
});

const modeOf = (place: string) => statSync(place).mode & 0o777;

// Only rights to write are compared. With the repository at 755, a folder at 775 loses the group's
// write bit and ends at 755, while 755 beside a repository at 700 stays as it is.
test.each([
  // The usual rights of new folders on many systems, of drives without rights, and of others.
  { repository: 0o775, found: 0o775, left: 0o775 },
  { repository: 0o777, found: 0o777, left: 0o777 },
  { repository: 0o755, found: 0o775, left: 0o755 },
  { repository: 0o775, found: 0o777, left: 0o775 },
  { repository: 0o700, found: 0o755, left: 0o755 },
])("an own folder of copies keeps no more rights to write than the repository: %j", async (row) => {
  mkdirSync(copy, { recursive: true });
  // Set explicitly, because the umask limits the mode that mkdir gives.
  chmodSync(shop, row.repository);
  for (const place of [copies, copy]) chmodSync(place, row.found);
  await assertCopyIsClosed(copy);
  expect([copies, copy].map(modeOf)).toEqual([row.left, row.left]);
});

const OTHER_ACCOUNT = 12_345;

/** Only root can give files to another account. */
test.runIf(process.getuid?.() === 0)(
  "what another account made is refused by name, unless the repository is that account's too",
  async () => {
    const elsewhere = path.join(folder.path, "elsewhere");
    mkdirSync(path.join(elsewhere, path.basename(copy)), { recursive: true });
    // As a link, the folder of copies has an owner apart from its target's. A foreign target is
    // still reported by the link's path.
    symlinkSync(elsewhere, copies);
    await assertCopyIsClosed(copy);
    for (const [foreign, named] of [
      [copies, copies],
      [elsewhere, copies],
      [copy, copy],
    ] as const) {
      // Changes the link itself, where chown would follow it to the target.
      lchownSync(foreign, OTHER_ACCOUNT, OTHER_ACCOUNT);
      await expect(assertCopyIsClosed(copy)).rejects.toThrow(
        `another account can write to ${named}, so`,
      );
      lchownSync(foreign, 0, 0);
    }

    for (const place of [shop, path.join(shop, ".git"), elsewhere, copy]) {
      lchownSync(place, OTHER_ACCOUNT, OTHER_ACCOUNT);
    }
    // A shared owner isn't enough: Git must also accept the repository, here through
    // safe.directory in the global settings.
    await expect(assertCopyIsClosed(copy)).rejects.toThrow("another account can write");
    const settings = path.join(folder.path, "settings");
    writeFileSync(settings, `[safe]\ndirectory = ${shop}\n`);
    vi.stubEnv("GIT_CONFIG_GLOBAL", settings);
    await assertCopyIsClosed(copy);
  },
);
