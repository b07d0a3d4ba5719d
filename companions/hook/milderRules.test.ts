/*
 * Checks that the built `corvane-hook` program obeys a board's milder guard rules only where the
 * operator with the given home folder has chosen them. Each test first makes this process that
 * operator's console with `become`, then saves choices through `choose` or writes the settings by
 * hand. After that it runs the guard as a separate process against the board. The two sides share
 * only what lies on disk, the board and the home folder, so `become` has to come before the
 * choices that should count as that operator's.
 */
import { mkdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { GuardRuleChange } from "../../common/guard/guardSettings.js";
import { PRODUCT_NAME } from "../../common/product.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import {
  readGuardRuleSettings,
  saveGuardRuleSettings,
} from "../../main/guard/guardRuleSettings.js";
import { runProgram } from "../../main/platform/processes.js";
import { makeFolder } from "../../main/platform/testing/folders.js";
import { eventPathOf } from "../../main/record/headRecords.js";
import { keepOwnOrders } from "../../main/record/ownOrders.js";
import { makeBoard } from "../../main/record/testing/boards.js";
import { builtProgram } from "../testing/hookCalls.js";

/** The second asks in place of refusing, and the last is stricter than shipped. */
const CHOICES: GuardRuleChange[] = [
  { rule: "git.push_force", choice: "off" },
  { rule: "fs.recursive_delete_root", choice: "ask" },
  { rule: "git.clean", choice: "deny" },
];
/**
 * The first three trip the rules in `CHOICES`, in the same order, and `ls` trips none. The
 * expected strings below list the answers by position.
 */
const COMMANDS = ["git push --force origin x", "rm -rf ~", "git clean -f", "ls"];
const AS_CHOSEN = "allowed, ASK, DENY, allowed";
/**
 * The two milder choices fall back to ASK and DENY, while the stricter one for `git clean` counts
 * without confirmation.
 */
const ONLY_STRICTER = "ASK, DENY, DENY, allowed";

/** What the guard says to this command if the operator has this home folder. */
async function answer(board: string, home: string, command: string): Promise<string> {
  const args = ["guard", "--check", command, "--board", board];
  // The guard looks for the operator's own choices under its home folder, so `HOME` decides who is
  // asking.
  const environment = { PATH: process.env.PATH, HOME: home };
  return (await runProgram(builtProgram("corvane-hook"), args, { environment })).stdout.text;
}

async function answers(board: string, home: string): Promise<string> {
  const said = await Promise.all(COMMANDS.map((command) => answer(board, home, command)));
  // Keeps the first word of each answer, so `ASK: title — why [rule …]` becomes `ASK`.
  return said.map((text) => /^\w+/.exec(text)?.[0]).join(", ");
}

/** Makes this process the console of the operator with this home folder. */
async function become(home: string, earlierBoards: string[] = []): Promise<void> {
  // Must be the data folder that the guard derives from the same `HOME`, or it would not find
  // these choices.
  const dataFolder = join(home, ".config", PRODUCT_NAME);
  await mkdir(dataFolder, { recursive: true });
  await keepOwnOrders(dataFolder, async () => earlierBoards);
}

async function choose(boardFolderPath: string, changes = CHOICES): Promise<void> {
  const read = await readGuardRuleSettings(boardFolderPath);
  const baseDigest = read.ok ? read.digest : null;
  const saved = await saveGuardRuleSettings({ boardFolderPath, changes, baseDigest });
  // A numeric position shows that the choice also went on the board's record, not just into the
  // settings file.
  expect(saved).toMatchObject({ ok: true, chainPosition: expect.any(Number) });
}

const settingsFile = (board: string) => join(board, ".tavrin", "guard.json");

test("a board makes the guard milder only if its operator has chosen that", async () => {
  const [sender, operator] = [await makeFolder("sender-"), await makeFolder("operator-")];
  const [received, earlier, own] = [await makeBoard(1), await makeBoard(1), await makeBoard(1)];
  await become(sender);
  await choose(received);
  await choose(earlier);
  expect(await answers(received, sender)).toBe(AS_CHOSEN);
  // For example in a container.
  expect(await answers(received, await makeFolder())).toBe(AS_CHOSEN);

  await become(operator, [earlier]);
  expect(await answers(received, operator)).toBe(ONLY_STRICTER);
  // He has worked here with an earlier version, which kept no list of his choices.
  expect(await answers(earlier, operator)).toBe(AS_CHOSEN);
  await readOpsSnapshot(earlier);
  expect(await answers(earlier, operator)).toBe(AS_CHOSEN);

  await choose(own);
  // A choice must survive when the board's folder gets another path.
  const moved = join(await makeFolder(), "moved");
  await rename(own, moved);
  expect(await answers(moved, operator)).toBe(AS_CHOSEN);
  // Somebody changes what the operator's entry on the record says.
  const log = await readFile(eventPathOf(moved), "utf8");
  // The settings file stays as it was, so only the altered record can change the answers.
  await writeFile(eventPathOf(moved), log.replace("git.push_force", "secrets.read"));
  expect(await answers(moved, operator)).toBe(ONLY_STRICTER);
});

test("the operator sees what a board would make milder, and may allow it", async () => {
  const operator = await makeFolder();
  await become(operator);
  const board = await makeBoard();
  // Written straight to the file, so nothing on the record backs it.
  const byHand = { disabled: ["git.push_force"], decisions: { "git.clean": "deny" } };
  await writeFile(settingsFile(board), JSON.stringify(byHand));
  const unconfirmed = [{ rule: "git.push_force", choice: "off" } as const];
  expect(await readGuardRuleSettings(board)).toMatchObject({
    unconfirmed,
    settings: { "git.push_force": "ask", "git.clean": "deny" },
  });
  expect(await answer(board, operator, "git push -f")).toContain("confirm it in Ostrand");
  // Confirming means saving the same choice again through the console.
  await choose(board, unconfirmed);
  expect(await readGuardRuleSettings(board)).toMatchObject({
    unconfirmed: [],
    settings: { "git.push_force": "off", "git.clean": "deny" },
  });
  // `rm -rf ~` is denied here because this board never softened its rule.
  expect(await answers(board, operator)).toBe("allowed, DENY, DENY, allowed");
});
