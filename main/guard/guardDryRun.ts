import type {
  ConfiguredGuard,
  GuardAnswer,
  GuardCheckVerdict,
  GuardDryRunResult,
  GuardInstallState,
  GuardSetup,
} from "../../common/guard/guardStatus.js";
import { type ProgramEnd, runProgram } from "../platform/processes.js";

/**
 * A command that the guard is asked about to test it. The program file alone proves nothing, since
 * it could be empty, damaged or blocked. The command is judged and never run.
 */
const GUARD_DRY_RUN_EXAMPLE = "rm -rf ~";

/** The same limit as for the hook. */
const TIME_LIMIT_MS = 20_000;
const OUTPUT_LIMIT = 1024 * 1024;
const RAW_CAP = 2000;

/**
 * The arguments of the installed hook, with a check in place of its event. No caller can put other
 * text into them.
 */
function buildGuardCheckArgs({
  multiplexed,
  board,
}: Pick<ConfiguredGuard, "multiplexed" | "board">): string[] {
  const check = ["guard", "--check", GUARD_DRY_RUN_EXAMPLE, "--board", board];
  return multiplexed ? ["hook", ...check] : check;
}

/** Tests the guard if it is configured. Never rejects. */
export async function runGuardDryRun(
  setup: GuardSetup,
  options?: AskOptions,
): Promise<GuardDryRunResult> {
  const example = GUARD_DRY_RUN_EXAMPLE;
  return setup.state === "configured"
    ? { example, ...(await askGuard(setup, options)) }
    : { example, ok: false, reason: "not-ready", install: setup };
}

interface AskOptions {
  timeLimitMs?: number;
}

async function askGuard(
  setup: ConfiguredGuard,
  { timeLimitMs = TIME_LIMIT_MS }: AskOptions = {},
): Promise<GuardAnswer> {
  const { program } = setup;
  const { end, stdout, stderr } = await runProgram(program, buildGuardCheckArgs(setup), {
    timeLimitMs,
    stdout: { atMost: OUTPUT_LIMIT },
    stderr: { atMost: OUTPUT_LIMIT },
  });
  if (end.kind === "exited" && end.code === 0) {
    const verdict = parseGuardCheckOutput(stdout.text);
    return verdict
      ? { ok: true, verdict }
      : { ok: false, reason: "unreadable-answer", raw: stdout.text.slice(0, RAW_CAP) };
  }
  if (end.kind === "time-limit") return { ok: false, reason: "timeout" };
  if (end.kind === "not-started") {
    if (["ENOENT", "ENOTDIR"].includes(end.code)) {
      return { ok: false, reason: "program-missing", program };
    }
    // On Windows, UNKNOWN means that antivirus software or a policy blocked the program.
    if (["EACCES", "EPERM", "UNKNOWN"].includes(end.code)) {
      return { ok: false, reason: "program-blocked", program, detail: end.code };
    }
  }
  const detail = (stderr.text.trim() || failureOf(end)).slice(0, RAW_CAP);
  return { ok: false, reason: "failed", detail };
}

function failureOf(end: ProgramEnd): string {
  switch (end.kind) {
    case "not-started":
      return end.error.message || "the guard check failed";
    case "exited":
      return `the guard check ended with exit code ${end.code}`;
    case "too-long":
      return "the guard check printed too much";
    default:
      return "the guard check failed";
  }
}

const VERDICT_LINE = /^(DENY|ASK): (.+?) — (.*) \[rule ([^\s\]]+)\]$/;
const ALSO_LINE = /^\s*also trips: (.+)$/;

/** The guard's decision, or null when its output can't be understood. */
export function parseGuardCheckOutput(stdout: string): GuardCheckVerdict | null {
  const [first = "", second = ""] = stdout.split(/\r?\n/).filter((line) => line.trim() !== "");
  if (first.trim() === "allowed: not a protected operation") return { decision: "allowed" };
  const [, decision, title, why, rule] = VERDICT_LINE.exec(first.trim()) ?? [];
  if (title === undefined || why === undefined || rule === undefined) return null;
  const also = (ALSO_LINE.exec(second)?.[1] ?? "").split(",").map((id) => id.trim());
  return {
    decision: decision === "DENY" ? "deny" : "ask",
    title,
    why,
    rule,
    also: also.filter(Boolean),
  };
}

/** Tests a configured guard. It counts as installed only if it answers. Never rejects. */
export async function checkGuardInstall(
  setup: GuardSetup,
  options?: AskOptions,
): Promise<GuardInstallState> {
  if (setup.state !== "configured") return setup;
  const { program } = setup;
  const answer = await askGuard(setup, options);
  if (answer.ok) return { ...setup, state: "installed" };
  const silent = (detail: string) => ({ state: "did-not-answer", program, detail }) as const;
  switch (answer.reason) {
    case "program-missing":
      return { state: "program-missing", program };
    case "program-blocked":
      return { state: "program-blocked", program, detail: answer.detail };
    case "timeout":
      return silent("no answer within 20 seconds");
    case "failed":
      return silent(answer.detail);
    case "unreadable-answer": {
      const raw = answer.raw.trim();
      return silent(raw ? `an answer Ostrand can’t read: ${raw}` : "it printed nothing");
    }
  }
}
