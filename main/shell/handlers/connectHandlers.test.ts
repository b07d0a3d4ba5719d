/*
 * Sends connect, guard and agent requests through a page bridge wired to a fake desktop, so each
 * one passes the channel registration and payload checks that a page's request meets. Every test
 * gets a new home folder, board and `shell`. The handlers hold that same `shell` object, so a test
 * steers them by assigning its fields and reads back what they stored in it. The companion
 * programs are small scripts that a test writes into the home's `bin` folder.
 */
import { mkdir, readFile } from "node:fs/promises";
import path from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { TavrinBridge } from "../../../common/bridge.js";
import { expectMessages } from "../../../common/lib/testing/expectMessages.js";
import { makeProgram } from "../../agents/testing/standIn.js";
import { createFakeDesktop, openPlainWindow } from "../../platform/testing/fakeDesktop.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { makeBoard } from "../../record/testing/boards.js";
import { createPageBridge } from "../pageBridge.js";
import { agentHandlers } from "./agentHandlers.js";
import { connectHandlers } from "./connectHandlers.js";
import { registerRequestChannels } from "./requestHandlers.js";

let home: string;
let board: string;
let shell: Parameters<typeof connectHandlers>[0];
let bridge: TavrinBridge;

beforeEach(async () => {
  home = await makeFolder();
  board = await makeBoard();
  vi.stubEnv("HOME", home);
  // The home's `bin` comes first, so a script written by a test is found before a program of the
  // same name installed on the machine.
  vi.stubEnv("PATH", `${home}/bin:${process.env.PATH}`);
  vi.stubEnv("CLAUDE_CONFIG_DIR", "");
  const desktop = createFakeDesktop({ folders: { home } });
  await openPlainWindow(desktop);
  shell = {
    desktop,
    dataFolder: home,
    firstConnectAt: null,
    lastAttachedSourceTarget: null,
    lastConnectedBoardFolder: null,
    mainLaunchedAt: Date.now(),
    provisionNeedingReplace: new Set(),
  };
  // Both groups must get the same `shell` object, or a field set by a test would reach only one of
  // them.
  registerRequestChannels(desktop.channels, { ...agentHandlers(shell), ...connectHandlers(shell) });
  bridge = createPageBridge({
    request: (channel, ...payloads) => desktop.request(channel, payloads),
    send: () => {},
    on: () => () => {},
  });
});
afterEach(() => vi.unstubAllEnvs());

/**
 * The file holds one JSON object per line. The final newline is trimmed because the empty piece
 * after it wouldn't parse.
 */
const walkLog = async () =>
  (await readFile(path.join(home, "first-run-walk.jsonl"), "utf8"))
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line));

it("reports nothing as connected or guarded without the companion programs", async () => {
  expectMessages("guard dry run: did-not-run");
  expect(await bridge.provisionAgents()).toMatchObject({ ok: false, source: "no_board" });
  expect(await bridge.guardStatus()).toEqual({ state: "no-record" });
  // With a board set, the same request gets past `no_board` and fails on the absent program
  // instead.
  shell.lastConnectedBoardFolder = board;
  expect(await bridge.provisionAgents()).toMatchObject({
    ok: false,
    source: "unavailable",
    connectorProblem: { kind: "absent", files: ["corvane-connect"] },
  });
  expect(await bridge.guardStatus()).toEqual({ state: "not-installed" });
  expect(await bridge.guardDryRun()).toMatchObject({
    reason: "not-ready",
    install: { state: "not-installed" },
  });
  // The log line may land after the dry run has answered, so this polls. A file that doesn't exist
  // yet only causes another try.
  await vi.waitFor(async () => expect(await walkLog()).toMatchObject([{ outcome: "did-not-run" }]));
});

it("gives real answers once the programs are there", async () => {
  expectMessages("guard dry run: caught, ");
  shell.lastConnectedBoardFolder = board;
  // This folder doesn't exist, so provisioning must leave the source out. The script below exits
  // with 2 on any argument beyond the board and profile.
  shell.lastAttachedSourceTarget = path.join(home, "gone");
  // This look leaves a recent result of `not-installed`, without which the later check couldn't
  // show that provisioning discards it.
  expect((await bridge.guardStatusRecent()).install).toEqual({ state: "not-installed" });

  const hook = {
    type: "command",
    command: `corvane-hook pretooluse --board "${board}"`,
    timeout: 20,
  };
  const settings = JSON.stringify({ hooks: { PreToolUse: [{ hooks: [hook] }] } });
  // The script's redirection doesn't create folders, so this one must exist before it runs.
  await mkdir(path.join(home, ".claude"));
  await makeProgram(
    path.join(home, "bin", "corvane-connect"),
    `[ "$*" = "--board ${board} --profile agent" ] || exit 2
printf '%s' '${settings}' > '${home}/.claude/settings.json'
echo '{"results":{"claude":"connected","codex":"differs (use --force to replace)"}}'`,
  );
  await makeProgram(
    path.join(home, "bin", "corvane-hook"),
    "echo 'DENY: Deletes your home folder — all of it [rule fs.recursive_delete_root]'",
  );
  // Force is refused while `provisionNeedingReplace` is empty. Only the next run reports codex as
  // differing and puts it in the set.
  const early = await bridge.provisionAgents({ targets: ["codex"], force: true });
  expect(early).toMatchObject({ source: "refused" });
  expect(await bridge.provisionAgents()).toMatchObject({ ok: true, source: "dev" });
  expect(shell.provisionNeedingReplace).toEqual(new Set(["codex"]));

  // Connect has changed the hook, so the earlier result isn't reused.
  expect((await bridge.guardStatusRecent()).install).toMatchObject({ state: "installed", board });
  // `connectToCatchMs` can be a number here because the provisioning above set `firstConnectAt`.
  expect(await bridge.guardDryRun()).toMatchObject({ ok: true, verdict: { decision: "deny" } });
  await vi.waitFor(async () =>
    expect(await walkLog()).toMatchObject([
      { outcome: "caught", connectToCatchMs: expect.any(Number) },
    ]),
  );
});

it("changes a board's agents and guard rules from the page", async () => {
  const agent = { name: "Vendor", launchCommand: "vendor {title}" };
  await bridge.saveAgentProfile({ boardFolderPath: board, agent });
  const named = { boardFolderPath: board, agentId: "vendor" };
  const { fingerprint } = await bridge.launchCommandApprovalState(named);
  const approve = (shown: string) => bridge.approveLaunchCommand({ ...named, fingerprint: shown });
  expect(await approve("")).toMatchObject({ approved: false });
  // If no fingerprint came back, the empty text would be refused as above and this would fail.
  expect(await approve(fingerprint ?? "")).toMatchObject({ approved: true });

  const read = await bridge.readGuardRules(board);
  expect(read).toMatchObject({ state: "absent" });
  const changes = [{ rule: "git.clean", choice: "deny" as const }];
  const save = { boardFolderPath: board, changes, baseDigest: null };
  expect(await bridge.setGuardRules(save)).toMatchObject({ ok: true, chainPosition: 2 });
});
