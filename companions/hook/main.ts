import { homedir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { fixedAnswer, hookAnswer, withoutAsking } from "../../common/guard/guardAnswers.js";
import { GUARD_SETTINGS_FILE } from "../../common/guard/guardRuleControls.js";
import type { GuardCheckVerdict } from "../../common/guard/guardStatus.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import type { JsonObject } from "../../common/lib/json.js";
import { PRODUCT_NAME } from "../../common/product.js";
import { milderChoices, unconfirmedChoices } from "../../main/guard/milderRules.js";
import { userFolder } from "../../main/platform/userFolders.js";
import { readBytes } from "../../main/platform/wholeFiles.js";
import { followOwnOrders } from "../../main/record/ownOrders.js";
import { judge, type Operation } from "./judge.js";
import { operationOf, readHookInput } from "./toolCall.js";

/**
 * The command guard. Claude Code starts it before a tool call, and the console to test it. If the
 * guard crashed, Claude Code would allow the call, so every error here becomes a question to the
 * operator. If this program can't even start, its launcher asks (`tools/companions.ts`).
 */

const UNCONFIRMED =
  "; this board's guard.json is milder here, which counts only once you confirm it in Ostrand, under Approvals";

const [event = "", ...args] = process.argv.slice(2);
const answer = { pretooluse, guard: check, sessionstart }[event] ?? unknownEvent;
// If no answer ever comes, Node.js ends by itself. With this code, the launcher answers.
process.exitCode = 1;
answer()
  // Exits explicitly, because the caller may keep the standard input open.
  .then((printed) => process.stdout.write(printed, () => process.exit(0)))
  .catch((error: unknown) => {
    console.error(errorMessageOf(error));
    // Any other exit code would let Claude Code continue with the call.
    process.exit(event === "pretooluse" ? 2 : 1);
  });

async function pretooluse(): Promise<string> {
  let call: JsonObject = {};
  let board: string | undefined;
  let verdict: GuardCheckVerdict;
  try {
    board = optionsOf().board;
    call = await readHookInput();
    const operation = operationOf(call);
    if (!operation) return "";
    verdict = await verdictOn(operation, board);
  } catch (error) {
    verdict = fixedAnswer("guard.error", errorMessageOf(error));
  }
  if (verdict.decision === "allowed") return "";
  const { isSupervisedRun, recordDecision } = await import("./guardRecord.js");
  const stop = isSupervisedRun() ? withoutAsking(verdict) : verdict;
  return hookAnswer(stop, await recordDecision(board, stop, call));
}

/** Judges one command for the console, without recording anything. */
async function check(): Promise<string> {
  const { board, check: command = "" } = optionsOf();
  const place = { home: homedir(), folder: process.cwd() };
  const operation = { command, dialect: "sh", place } as const;
  const verdict = await verdictOn(operation, board);
  if (verdict.decision === "allowed") return "allowed: not a protected operation\n";
  const { decision, title, why, rule, also } = verdict;
  const line = `${decision.toUpperCase()}: ${oneLine(title)} — ${oneLine(why)} [rule ${word(rule)}]\n`;
  return also.length > 0 ? `${line}  also trips: ${also.map(word).join(", ")}\n` : line;
}

async function sessionstart(): Promise<string> {
  const { board } = optionsOf();
  const { cwd } = await readHookInput();
  const { greetingFor } = await import("./greeting.js");
  // It can lock the board to read its record.
  const { endAfterWriting } = await import("../endAfterWriting.js");
  endAfterWriting();
  return typeof cwd === "string" ? greetingFor(cwd, board) : "";
}

async function unknownEvent(): Promise<never> {
  throw new Error("Start this program as: corvane-hook pretooluse --board <folder>");
}

function optionsOf(): { board: string; check?: string } {
  const options = { board: { type: "string" }, check: { type: "string" } } as const;
  const { board, check } = parseArgs({ args, options }).values;
  if (!board) throw new Error("no board is named");
  return { board, check };
}

/** Looks for who chose the settings only if the answer depends on it, because that takes time. */
async function verdictOn(operation: Operation, board: string): Promise<GuardCheckVerdict> {
  const settings = await settingsOf(board);
  const milder = milderChoices(settings);
  const verdict = judge(operation, board, settings, milder);
  if (verdict.decision === "allowed") return verdict;
  const tripped = [verdict.rule, ...verdict.also];
  if (!milder.some(({ rule }) => tripped.includes(rule))) return verdict;
  await followOwnOrders(userFolder("data", PRODUCT_NAME));
  const unconfirmed = await unconfirmedChoices(board, settings);
  const decided = judge(operation, board, settings, unconfirmed);
  return decided.decision !== "allowed" && unconfirmed.some(({ rule }) => rule === decided.rule)
    ? { ...decided, why: decided.why + UNCONFIRMED }
    : decided;
}

/**
 * A file that can't be read gives empty content. Undefined would mean that there are no settings.
 */
async function settingsOf(board: string): Promise<Uint8Array | undefined> {
  return readBytes(join(board, ".tavrin", GUARD_SETTINGS_FILE)).catch(() => new Uint8Array());
}

/** The operator chooses the titles of the board's own rules freely. */
function oneLine(text: string): string {
  return text.replace(/\s+/g, " ").replaceAll(" — ", " - ");
}

function word(rule: string): string {
  return rule.replace(/[\s,\]]+/g, "-");
}
