import { once } from "node:events";
import { appendBoardEventLine } from "../appendEvent.js";
import { withEventLogLock } from "../appendLock.js";
import { openBoardFolder } from "../boardPathSafety.js";
import { clearStaleEventLock, diagnoseEventLock } from "../clearLock.js";
import { diagnoseCrashLeftovers } from "../crashDiagnosis.js";
import { repairCrashLeftovers } from "../crashRepair.js";
import { eventPathOf, verifyEventChain } from "../headRecords.js";
import { hookedEffects } from "./fileHook.js";

/**
 * A second program that writes to a board, for tests that need a separate process. Its arguments
 * are the command, the board's folder and the options. It prints its answer as one line of JSON.
 */

export type WriterCommand = keyof typeof COMMANDS;

export interface WriterOptions {
  /** How many records to append. */
  count?: number;
  /** The prefix of their ids. */
  name?: string;
  /** How many characters of additional text each record has. */
  textLength?: number;
  /**
   * Kills this process immediately before the file operation with this number, counting only those
   * that change something.
   */
  dieAt?: number;
}

const CHANGES = /^(rename|link|unlink|mkdir|utimes|handle\.(write|truncate))$/;

let changes = 0;
const effects = hookedEffects(({ name, flags }) => {
  if (!CHANGES.test(name) && !(name === "open" && flags !== "r")) return;
  changes++;
  if (changes === options.dieAt) process.kill(process.pid, "SIGKILL");
});

const COMMANDS = {
  open: (board: string) => openBoardFolder(board, { connect: true, effects }),
  async append(board: string) {
    const { count = 1, name = "record", textLength = 0 } = options;
    const warnings: string[] = [];
    for (let index = 1; index <= count; index++) {
      const at = new Date().toISOString();
      const event = {
        id: `${name}-${index}`,
        type: "verify" as const,
        text: "x".repeat(textLength),
        at,
      };
      const { warning } = await appendBoardEventLine(board, event, effects);
      if (warning) warnings.push(warning);
    }
    return { warnings };
  },
  check: (board: string) => verifyEventChain(eventPathOf(board), { fresh: true, effects }),
  /** Prints "held" and keeps the lock until its input is closed. */
  hold: (board: string) =>
    withEventLogLock(eventPathOf(board), async () => {
      print("held");
      process.stdin.resume();
      await once(process.stdin, "end");
    }),
  diagnose: async (board: string) => ({
    lock: await diagnoseEventLock(board, effects),
    crash: await diagnoseCrashLeftovers(board, effects),
  }),
  clear: (board: string) => clearStaleEventLock(board, { effects }),
  repair: (board: string) => repairCrashLeftovers(board, effects),
};

function print(answer: unknown): void {
  process.stdout.write(`${JSON.stringify(answer ?? null)}\n`);
}

function isCommand(name: string): name is WriterCommand {
  return Object.hasOwn(COMMANDS, name);
}

const [command = "", boardFolder = "", optionsText = "{}"] = process.argv.slice(2);
const options: WriterOptions = JSON.parse(optionsText);
if (!isCommand(command)) throw new Error(`${command} is none of ${Object.keys(COMMANDS)}`);
COMMANDS[command](boardFolder).then(
  (answer) => print({ answer, changes }),
  (error: Error) => print({ error: error.message, changes }),
);
