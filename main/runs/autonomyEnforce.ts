import { mkdir, rm } from "node:fs/promises";
import path from "node:path";
import {
  ACTION_LABELS,
  agentIdFromLabel,
  type BoundaryInput,
  type BoundaryRule,
  type BoundaryStoreState,
  type BoundarySyncResult,
  describeRuleScope,
  evaluateBoundary,
  hasBoundaryRuleShape,
  parseBoundaryRules,
} from "../../common/guard/boundaryRules.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { prettyJson } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { isMissing } from "../platform/heldFiles.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { writeFileAtomic } from "../platform/wholeFiles.js";

/** A `never` rule forbids this action. */
class BoundaryDeniedError extends Error {
  override readonly name = "BoundaryDeniedError";

  constructor(
    message: string,
    readonly rule: BoundaryRule,
  ) {
    super(message);
  }
}

/**
 * A second check after the page's own. It refuses what a `never` rule forbids and allows everything
 * else. Runs before anything is written or started. If the rules can't be read, the action is
 * allowed, because the page has already asked the operator.
 */
export async function enforceNeverOrThrow(
  input: BoundaryInput,
  userDataDir: string,
): Promise<void> {
  // Waits for all changes that the page has sent, so that they apply immediately.
  const store = await syncs.run("sync", () => loadBoundaryStore(userDataDir));
  if (store.state === "absent") return;
  if (store.state === "unreadable") {
    console.warn(
      `[autonomy-enforce] boundary store unreadable (${store.error}) — passing ${input.kind} through; renderer guard remains the fail-closed gate`,
    );
    return;
  }
  const agent = normalizeAgent(input.agent);
  const { verb, matchedRule } = evaluateBoundary(store.rules, { ...input, agent });
  if (verb !== "never" || !matchedRule) return;
  const target = input.agent ? ` to ${input.agent}` : "";
  throw new BoundaryDeniedError(
    `Held by your boundary (main process): Ostrand refused ${ACTION_LABELS[input.kind]}${target}. Rule: never — ${describeRuleScope(matchedRule)}.`,
    matchedRule,
  );
}

/**
 * The same for dispatching a task. Rules name agents by id while a dispatch may use a display name,
 * so both are checked.
 */
export async function enforceDispatchBoundary(
  { agent, agentId }: { agent: string; agentId?: unknown },
  userDataDir: string,
): Promise<void> {
  const names = typeof agentId === "string" ? [agent, agentId] : [agent];
  for (const name of names) {
    await enforceNeverOrThrow(
      { kind: "local-dispatch", agent: name, projectId: null },
      userDataDir,
    );
  }
}

/** The agent id with which a caller's text is compared. */
function normalizeAgent(agent: string | null): string | null {
  if (agent === null) return null;
  return agentIdFromLabel(agent) ?? (agent.trim().toLowerCase() || null);
}

export function boundaryStorePath(userDataDir: string): string {
  return path.join(userDataDir, "autonomy-boundaries.v1.json");
}

async function loadBoundaryStore(userDataDir: string): Promise<BoundaryStoreState> {
  try {
    return parseBoundaryRules(
      await readRegularFile(boundaryStorePath(userDataDir), "utf8"),
      hasBoundaryRuleShape,
    );
  } catch (error) {
    if (isMissing(error)) return { state: "absent" };
    return { state: "unreadable", error: `store read failed: ${errorMessageOf(error)}` };
  }
}

const syncs = createKeyedQueue();

/** Replaces all rules with those of the page, after any earlier update. Never rejects. */
export function syncBoundaryRulesToStore(
  rules: unknown,
  userDataDir: string,
): Promise<BoundarySyncResult> {
  return syncs.run("sync", async () => {
    if (!Array.isArray(rules)) return { ok: false, error: "rules payload must be an array" };
    if (!rules.every(hasBoundaryRuleShape))
      return { ok: false, error: "a rule failed shape validation" };
    try {
      await storeRules(rules, boundaryStorePath(userDataDir));
      return { ok: true, count: rules.length };
    } catch (error) {
      return { ok: false, error: `store write failed: ${errorMessageOf(error)}` };
    }
  });
}

async function storeRules(rules: BoundaryRule[], storePath: string): Promise<void> {
  if (rules.length === 0) {
    await rm(storePath, { force: true });
    return;
  }
  await mkdir(path.dirname(storePath), { recursive: true });
  await writeFileAtomic(storePath, prettyJson({ version: 1, rules }));
}
