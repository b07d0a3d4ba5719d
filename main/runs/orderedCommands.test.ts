/*
 * Checks which verification commands are allowed for an agent's working copy when its settings
 * file may have changed since its hash was pinned. Each row writes one text into the copy and one
 * into the operator's folder, then asks three times with different pins: a plain one, one that
 * names a merge, and one that pins no file.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { sha256 } from "../platform/sha256.js";
import { makeFolder } from "../platform/testing/folders.js";
import { orderedCommands } from "./orderedCommands.js";

const verifyFile = (...command: string[]) =>
  JSON.stringify({ checks: [{ name: "unit", command }] });
/**
 * The hash is taken with the line end `\r\n`. The third row drops the `\r`, so the operator's file
 * no longer matches byte for byte, yet its command is still expected.
 */
const PINNED = `${verifyFile("npm", "test")}\r\n`;
const CHANGED = verifyFile("sh", "evil.sh");

test.each([
  ["as it was pinned", PINNED, CHANGED, [["npm", "test"]]],
  ["changed by the agent, but not in the operator's folder", CHANGED, PINNED, [["npm", "test"]]],
  [
    "changed by the agent, while the operator's folder has other line ends",
    CHANGED,
    PINNED.replace("\r", ""),
    [["npm", "test"]],
  ],
  ["changed in both", CHANGED, CHANGED, []],
  ["missing", null, null, []],
])("the checks of a copy whose file is %s", async (_, inCopy, inRepository, checks) => {
  const root = await makeFolder();
  const copy = path.join(root, "shop-worktrees", "claude-TASK-0001");
  const places = [
    [copy, inCopy],
    [path.join(root, "shop"), inRepository],
  ] as const;
  for (const [folder, text] of places) {
    await mkdir(path.join(folder, ".corvane"), { recursive: true });
    await mkdir(path.join(folder, ".git"), { recursive: true });
    // With null both folders still exist, but neither holds the file.
    if (text) await writeFile(path.join(folder, ".corvane", "verify.json"), text);
  }
  const none = { present: false, sha256: null };
  const verifyConfig = { present: true, sha256: sha256(PINNED) };
  const pin = { verifyConfig, policyConfig: none };
  expect(await orderedCommands({ pin }, copy)).toEqual({ checks, merge: false });
  const conflict = { pin: { ...pin, merges: "main" } };
  expect(await orderedCommands(conflict, copy)).toEqual({ checks, merge: true });
  // Without a pinned file no command is expected, even in rows where both folders hold one.
  const unpinned = { pin: { verifyConfig: none, policyConfig: none } };
  expect(await orderedCommands(unpinned, copy)).toEqual({ checks: [], merge: false });
});
