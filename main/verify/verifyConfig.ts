import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isJsonObject, type JsonValue, parseJsonOrThrow } from "../../common/lib/json.js";
import { examFilePath, examOf } from "../copies/examFiles.js";
import { foreignTextWithoutMark } from "../platform/foreignText.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { AgentBridgeError } from "../repository/agentBridgeError.js";
import { HOW_TO_WRITE_COMMANDS } from "./checkTexts.js";

/** One check from a repository's `.corvane/verify.json`. */
export interface VerifyCheck {
  name: string;
  /** The program and its arguments. It never runs through a shell. */
  command: [string, ...string[]];
  timeoutMs: number;
  env: Record<string, string> | null;
}

export const VERIFY_CONFIG_SCHEMA_VERSION = 1;
const DEFAULT_TIMEOUT_MS = 300_000;
export const MAX_TIMEOUT_MS = 600_000;
const MIN_TIMEOUT_MS = 1000;

/** Reads the checks from the folder's verify file. Every refusal is a sentence for the operator. */
export async function loadVerifyConfig(
  workspace: string,
  exam = examOf(workspace),
): Promise<VerifyCheck[]> {
  const file = examFilePath(workspace, "verify.json");
  const bytes = await exam("verify.json").catch((error) => {
    if (errorCodeOf(error) === "EFBIG") throw new AgentBridgeError(errorMessageOf(error));
    throw new AgentBridgeError(
      `no verification config at ${file}. The operator defines verification by committing .corvane/verify.json to the repo (checks as argv arrays).`,
    );
  });
  let value: JsonValue;
  try {
    value = parseJsonOrThrow(foreignTextWithoutMark(bytes));
  } catch (error) {
    const reason = errorMessageOf(error);
    throw new AgentBridgeError(`unreadable verify config ${file}: ${reason}`);
  }
  const checks = isJsonObject(value) ? value.checks : undefined;
  if (!Array.isArray(checks) || checks.length === 0) {
    throw new AgentBridgeError(`${file} must contain a non-empty 'checks' array.`);
  }
  return checks.map(readCheck);
}

function readCheck(value: JsonValue, index: number): VerifyCheck {
  if (typeof value !== "object" || value === null) {
    throw new AgentBridgeError(`checks[${index}] must be an object`);
  }
  const { name, command, timeout_s, env } = Array.isArray(value) ? {} : value;
  if (!isCommand(command)) {
    throw new AgentBridgeError(
      `checks[${index}].command must be a non-empty argv array of strings (no shell strings — this is the injection guard). ${HOW_TO_WRITE_COMMANDS}`,
    );
  }
  if (losesWords(command)) {
    throw new AgentBridgeError(
      `checks[${index}].command would run only in part. ${HOW_TO_WRITE_COMMANDS}`,
    );
  }
  const [unread] =
    Object.entries(value).find(
      ([key, said]) => MEANT_FOR_THE_COMMAND.test(key) && !changesNothing(key, said),
    ) ?? [];
  if (unread !== undefined) {
    throw new AgentBridgeError(
      `checks[${index}] has “${unread}”, which isn’t read. ${HOW_TO_WRITE_COMMANDS}`,
    );
  }
  if (env !== undefined && env !== null && !isStringMap(env)) {
    throw new AgentBridgeError(`checks[${index}].env must be a string->string map`);
  }
  return {
    name: typeof name === "string" && name !== "" ? name : `check-${index + 1}`,
    command,
    timeoutMs: timeLimitOf(timeout_s),
    env: env ?? null,
  };
}

/** Other tools read such keys. */
const MEANT_FOR_THE_COMMAND =
  /^(?:cd|path|root|options)$|(?:args?|argv|arguments|cwd|dir|directory|folder)$/i;

function changesNothing(key: string, said: unknown): boolean {
  // Checks run at the top anyway. As an argument, it can be what a program has to look at.
  if (said === ".") return /(?:cwd|dir|directory)$/i.test(key);
  return said === null || said === "" || (Array.isArray(said) && said.length === 0);
}

/** Whether a program would pass over words of its command, such as those that run the tests. */
function losesWords(command: VerifyCheck["command"]): boolean {
  const [program] = command;
  if (program === "cd") return true;
  if (TAKES_COMMANDS.test(program)) return false;
  // In this form, it is clear where each word ends.
  const words = JSON.stringify(command);
  const script = SCRIPT_AND_MORE.exec(words)?.[1];
  return NEXT_COMMAND.test(words) || (script !== undefined && !READS_MORE.test(script));
}

/** These understand such words, or hand them to a shell. */
const TAKES_COMMANDS = /^(?:.*[\\/])?(?:cmd|find|powershell|pwsh|sbt|ssh|su|wsl)(?:\.exe)?$/i;
const NEXT_COMMAND = /","\s*(?:&&|;)(?:\s|",")*[^"\s]/;
/** A shell runs the one word behind `-c`, as in `bash -eo pipefail -c "npm test"`. */
const SCRIPT_AND_MORE =
  /"(?:[^"]*[\\/])?(?:ba|da|k|z)?sh(?:\.exe)?",(?:"-\w*o","\w+",|"-[^"]*",){0,9}?"-\w*c\w*",("(?:[^"\\]|\\.)*"),/;
/** As in `sh -c 'exec "$@"' sh npm test`. */
const READS_MORE = /\$\{?[@*\d]/;

function timeLimitOf(seconds: JsonValue | undefined): number {
  if (typeof seconds !== "number" || !Number.isFinite(seconds)) return DEFAULT_TIMEOUT_MS;
  return Math.min(MAX_TIMEOUT_MS, Math.max(MIN_TIMEOUT_MS, seconds * 1000));
}

function isCommand(value: JsonValue | undefined): value is [string, ...string[]] {
  return (
    Array.isArray(value) &&
    value.length > 0 &&
    value.every((element) => typeof element === "string" && element.trim() !== "")
  );
}

function isStringMap(value: JsonValue): value is Record<string, string> {
  return isJsonObject(value) && Object.values(value).every((entry) => typeof entry === "string");
}
