import { readFileSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { membersOf, parseJson } from "../../../common/lib/json.js";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import type { StartBrake } from "../../../common/runs/startBrake.js";
import { isMissing } from "../../platform/heldFiles.js";
import { writeFileAtomic } from "../../platform/wholeFiles.js";

/** Every check reads this variable again, so a new ceiling applies from the next start on. */
const CEILING_VARIABLE = "CORVANE_BUDGET_CEILING";

/** The number of tokens from which on a board accepts no new run, or 0 for no brake. */
export function budgetCeilingFromEnv(env: NodeJS.ProcessEnv = process.env): number {
  return normalizeCeiling(env[CEILING_VARIABLE]);
}

/** A whole number of tokens. Anything that isn't a positive number means no brake. */
export function normalizeCeiling(value: unknown): number {
  const number =
    typeof value === "number" ? value : Number.parseInt(String(value ?? "").trim(), 10);
  if (!Number.isFinite(number) || number <= 0) return 0;
  // A larger number would be written with an exponent, and read back as a single digit.
  return Math.min(Math.floor(number), Number.MAX_SAFE_INTEGER);
}

/** Any current problem with the file. */
let fileProblem: Omit<StartBrake, "ceiling"> = {};

export function currentStartBrake(env = process.env): StartBrake {
  return { ceiling: budgetCeilingFromEnv(env), ...fileProblem };
}

/**
 * Called at startup, before anything can be started. A ceiling from the environment takes
 * precedence.
 */
export function loadBudgetCeilingIntoEnv(filePath: string, env = process.env): StartBrake {
  fileProblem = {};
  if (budgetCeilingFromEnv(env) === 0) {
    try {
      putIntoEnv(readStoredCeiling(filePath), env);
    } catch (error) {
      fileProblem = { unreadable: errorMessageOf(error) };
    }
  }
  return currentStartBrake(env);
}

/**
 * A missing file means no brake. An invalid file is an error, because it may have contained one.
 */
function readStoredCeiling(filePath: string): number {
  let text: string;
  try {
    text = readFileSync(filePath, "utf8");
  } catch (error) {
    if (isMissing(error)) return 0;
    throw error;
  }
  const { ceiling } = membersOf(parseJson(text));
  const tokens = normalizeCeiling(ceiling);
  if (tokens === 0 && ceiling !== 0) throw new Error(`${filePath} doesn't hold a start brake.`);
  return tokens;
}

/** Ensures that the value set last is also the one stored last. */
const writes = createKeyedQueue();

/**
 * The new ceiling applies even if it can't be stored, but then only until the application quits.
 */
export async function setBudgetCeiling(
  filePath: string,
  value: unknown,
  env = process.env,
): Promise<StartBrake> {
  const ceiling = normalizeCeiling(value);
  putIntoEnv(ceiling, env);
  await writes.run(filePath, async () => {
    try {
      await mkdir(path.dirname(filePath), { recursive: true });
      await writeFileAtomic(filePath, `${JSON.stringify({ ceiling })}\n`);
      fileProblem = {};
    } catch (error) {
      console.warn("[budget] the start brake could not be stored:", error);
      fileProblem = { notStored: errorMessageOf(error) };
    }
  });
  return currentStartBrake(env);
}

function putIntoEnv(ceiling: number, env: NodeJS.ProcessEnv): void {
  if (ceiling > 0) env[CEILING_VARIABLE] = String(ceiling);
  else delete env[CEILING_VARIABLE];
}
