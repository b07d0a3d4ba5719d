import { readFileSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { membersOf, parseJson } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import type { StartBrake } from "../../common/runs/startBrake.js";
import { isMissing } from "../platform/heldFiles.js";
import { writeFileAtomic } from "../platform/wholeFiles.js";

/** Every check reads this variable afresh, so a new ceiling holds from the next start on. */
const CEILING_VARIABLE = "CORVANE_BUDGET_CEILING";

/** The tokens at which a board takes no new run; 0 for no brake. */
export function budgetCeilingFromEnv(env: NodeJS.ProcessEnv = process.env): number {
  return normalizeCeiling(env[CEILING_VARIABLE]);
}

/** A whole number of tokens; anything that is no positive number means no brake. */
export function normalizeCeiling(value: unknown): number {
  const number =
    typeof value === "number" ? value : Number.parseInt(String(value ?? "").trim(), 10);
  if (!Number.isFinite(number) || number <= 0) return 0;
  // Beyond this a number would be written as a power of ten, and read back as 1.
  return Math.min(Math.floor(number), Number.MAX_SAFE_INTEGER);
}

/** What is wrong with the file, for as long as it matters. */
let fileProblem: Omit<StartBrake, "ceiling"> = {};

export function currentStartBrake(env = process.env): StartBrake {
  return { ceiling: budgetCeilingFromEnv(env), ...fileProblem };
}

/** At start-up, before anything can spawn. A ceiling that the launch brought along stays. */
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

/** No file: no brake. A file that says something else than a ceiling may well have held one. */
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

/** The last value given must be the last one stored. */
const writes = createKeyedQueue();

/** The new ceiling is in force even when it can't be stored: then until the application ends. */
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
