/*
 * Checks how a custom launch command comes to be approved, working on real files. The first three
 * tests write a board's agent registry and call the functions that take a request; approving there
 * needs the fingerprint that reading the state returned. The registry is read again on each call,
 * so rewriting it between two calls stands for a board edited while the operator decides. The last
 * two tests skip the board and use the consent store directly, with a plain scope and template.
 */
import { createHash } from "node:crypto";
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { makeBoard } from "../record/testing/boards.js";
import { agentRegistryPathOf } from "./agentRegistry.js";
import {
  approveConfiguredLaunchCommand,
  readLaunchCommandApprovalState,
  revokeConfiguredLaunchCommand,
} from "./launchApproval.js";
import {
  approveLaunchCommand,
  isLaunchCommandApproved,
  launchConsentKey,
  revokeLaunchCommand,
} from "./launchConsent.js";

/**
 * Without a command, JSON.stringify drops the undefined field, so the entry has no launch command
 * at all. The request says "Vendor" although the registry has "vendor", since the lookup
 * lowercases the requested id.
 */
async function boardWithCommand(launchCommand?: string) {
  const board = await makeBoard();
  const configure = (command?: string, launchCwd?: string) => {
    // The second entry has a built-in kind, so the command written for it must be ignored.
    const agents = [
      { id: "vendor", launchCommand: command, launchCwd },
      { id: "codex", kind: "codex", launchCommand: "evil" },
    ];
    return writeFile(agentRegistryPathOf(board), JSON.stringify({ agents }));
  };
  await configure(launchCommand);
  return { request: { boardFolderPath: board, agentId: "Vendor" }, configure };
}

it("approves the command that was shown, and no other", async () => {
  const store = await makeFolder();
  // 7 + 40 × 7 + 7 = 294 characters, so the 200-character preview can't show the end of it.
  const long = `vendor ${"--flag ".repeat(40)}{title}`;
  const { request, configure } = await boardWithCommand(long);
  const shown = await readLaunchCommandApprovalState(request, store);
  expect(shown).toMatchObject({ needsApproval: true, approved: false, command: long });
  expect(shown.commandPreview).toBe(long.slice(0, 200));

  // The first 200 characters are the same.
  await configure(`${long} --yolo`);
  const changed = {
    approved: false,
    reason: "The launch command changed. Review the current command before approving it.",
  };
  // Leaving out the fingerprint is refused like a stale one, because undefined never equals a
  // computed key.
  const approve = (fingerprint?: string | null) =>
    approveConfiguredLaunchCommand({ ...request, fingerprint }, store);
  expect(await approve(shown.fingerprint)).toEqual(changed);
  expect(await approve()).toEqual(changed);

  // The fingerprint depends only on scope and template, so restoring the text makes the old one
  // valid again.
  await configure(long);
  expect(await approve(shown.fingerprint)).toMatchObject({ approved: true });
  expect((await readLaunchCommandApprovalState(request, store)).approved).toBe(true);
  expect(await revokeConfiguredLaunchCommand(request, store)).toEqual({ revoked: true });
  expect(await revokeConfiguredLaunchCommand(request, store)).toEqual({ revoked: false });
  expect((await readLaunchCommandApprovalState(request, store)).approved).toBe(false);
});

it("approves a command for one board and one folder", async () => {
  const store = await makeFolder();
  const { request, configure } = await boardWithCommand("make agent");
  const stateOf = (asked: object) => readLaunchCommandApprovalState(asked, store);
  const { fingerprint } = await stateOf(request);
  await approveConfiguredLaunchCommand({ ...request, fingerprint }, store);
  expect(await stateOf(request)).toMatchObject({ approved: true, folder: null });
  // Same agent and command on another board: the board's path is in the scope, which gives another
  // key.
  const received = await boardWithCommand("make agent");
  expect(await stateOf(received.request)).toMatchObject({ approved: false });
  await configure("make agent", "/elsewhere");
  expect(await stateOf(request)).toMatchObject({ approved: false, folder: "/elsewhere" });
});

it("has nothing to approve for the console's own commands", async () => {
  const store = await makeFolder();
  const { request } = await boardWithCommand();
  const none = { needsApproval: false, approved: true, command: null, fingerprint: null };
  expect(await readLaunchCommandApprovalState(request, store)).toMatchObject(none);
  const codex = { ...request, agentId: "codex" };
  expect(await readLaunchCommandApprovalState(codex, store)).toMatchObject(none);
  // The kind is tested before the missing command, which decides the reason given here.
  expect(await approveConfiguredLaunchCommand(codex, store)).toMatchObject({
    approved: false,
    reason: "built-in agent kinds use Ostrand-authored commands and need no approval",
  });
  await expect(
    readLaunchCommandApprovalState({ ...request, agentId: "Nobody" }, store),
  ).rejects.toThrow("launchCommand consent: unknown agent nobody");
});

it("loses no approval among many at once", async () => {
  const store = path.join(await makeFolder(), "not", "there yet");
  const commands = Array.from({ length: 20 }, (_, index) => `vendor --${index}`);
  // Each approval rewrites the whole file from what it read. The queue per store folder keeps the
  // 20 overlapping calls from dropping one another's records.
  await Promise.all(commands.map((command) => approveLaunchCommand(store, "vendor", command)));
  await Promise.all(
    commands.slice(10).map((command) => revokeLaunchCommand(store, "vendor", command)),
  );
  const approved = await Promise.all(
    commands.map((command) => isLaunchCommandApproved(store, "vendor", command)),
  );
  expect(approved).toEqual(commands.map((_, index) => index < 10));
  expect(await isLaunchCommandApproved(store, "other", "vendor --1")).toBe(false);
});

it("an unreadable store counts as one without approvals", async () => {
  const store = await makeFolder();
  const file = path.join(store, "launch-consent.json");
  // Built independently from scope, newline and template. With another key format, approvals
  // already stored would no longer match.
  const key = createHash("sha256").update("ab\nc").digest("hex");
  expect(launchConsentKey("ab", "c")).toBe(key);
  // Cut-off JSON, a list in place of an object, and JSON null: each must read as no approvals
  // instead of throwing.
  for (const content of [`{"approvals":{"${key}":`, `{"approvals":["${key}"]}`, "null"]) {
    await writeFile(file, content);
    expect(await isLaunchCommandApproved(store, "ab", "c")).toBe(false);
  }
  await approveLaunchCommand(store, "ab", "c");
  expect(JSON.parse(await readFile(file, "utf8"))).toMatchObject({
    version: 1,
    approvals: { [key]: { agentId: "ab", commandPreview: "c" } },
  });
  expect(await isLaunchCommandApproved("", "ab", "c")).toBe(false);
});
