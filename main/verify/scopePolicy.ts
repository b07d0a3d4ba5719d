import { existsSync } from "node:fs";
import { errorMessageOf } from "../../common/errorMessage.js";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  parseJsonOrThrow,
} from "../../common/json.js";
import type { PolicyOutcome, PolicyViolation } from "../../common/scopePolicy.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { requireWorkspace } from "./agentBridge.js";
import { AgentBridgeError } from "./bridgeGit.js";
import { examFilePath, readExamFile } from "./examFiles.js";
import { branchGlob, type Matcher, pathGlob } from "./globMatch.js";
import { changedCopy, type LaneOrigin, normalizeName, observeChanges } from "./worktreeChanges.js";

/** The operator's rules for what an agent may change, from `.corvane/policy.json`. */
export interface ScopePolicy {
  /** When there are any, every changed name must match one. */
  allowedPaths: string[];
  /** Wins over `allowedPaths`. */
  deniedPaths: string[];
  allowedBranches: string[];
  maxChangedFiles: number | null;
}

const POLICY_SCHEMA_VERSION = "corvane-policy.v1";

/** Judges everything that changed in an isolated copy against the copy's own policy file. */
export async function enforceWorkspacePolicy(
  workspace: string,
  origin: LaneOrigin | null = null,
): Promise<PolicyOutcome> {
  await requireWorkspace(workspace);
  const copy = await changedCopy(workspace, origin);
  const { branch } = copy;
  const policy = await loadPolicy(workspace);
  const { files, count } = policy ? await observeChanges(copy) : { files: [], count: 0 };
  const violations = policy ? violationsOf(policy, branch, files, count) : [];
  return {
    schemaVersion: POLICY_SCHEMA_VERSION,
    workspace,
    allowed: violations.length === 0,
    violations,
    changedFileCount: count,
    branch,
    policyPresent: policy !== null,
  };
}

/** The outcome of a policy that couldn't be checked: neither a pass nor a violation. */
export function policyNotChecked(workspace: string, reason: string): PolicyOutcome {
  return {
    schemaVersion: POLICY_SCHEMA_VERSION,
    workspace,
    allowed: false,
    violations: [],
    changedFileCount: 0,
    branch: "",
    policyPresent: existsSync(examFilePath(workspace, "policy.json")),
    error: reason,
  };
}

export function violationsOf(
  policy: ScopePolicy,
  branch: string,
  files: readonly string[],
  count: number,
): PolicyViolation[] {
  const violations: PolicyViolation[] = [];
  const { allowedBranches, allowedPaths, deniedPaths, maxChangedFiles } = policy;
  if (allowedBranches.length > 0 && !matchesBranch(branch, allowedBranches)) {
    const patterns = allowedBranches.join(", ");
    violations.push({
      kind: "branch",
      detail: `branch '${branch}' is not in allowedBranches (${patterns})`,
    });
  }
  const isDenied = pathMatcher(deniedPaths);
  const isAllowed = allowedPaths.length === 0 ? () => true : pathMatcher(allowedPaths);
  for (const name of files) {
    if (isDenied(name)) {
      const detail = `'${name}' matches a deniedPaths pattern`;
      violations.push({ kind: "denied_path", detail, path: name });
    } else if (!isAllowed(name)) {
      const detail = `'${name}' is outside allowedPaths`;
      violations.push({ kind: "outside_allowed", detail, path: name });
    }
  }
  if (maxChangedFiles !== null && count > maxChangedFiles) {
    violations.push({
      kind: "too_many_files",
      detail: `changed ${count} files, exceeds maxChangedFiles (${maxChangedFiles})`,
    });
  }
  return violations;
}

/** Whether a name matches one of the patterns, as one function for any number of names. */
export function pathMatcher(patterns: readonly string[]): Matcher {
  const matchers = patterns.map((written) => {
    const pattern = normalizeName(written.trim());
    const matches = pathGlob(pattern);
    // Like a rule of an ignore file: `*.pem` holds at any depth.
    if (pattern.includes("/") || pattern.includes("**")) return matches;
    return (name: string) => matches(name.slice(name.lastIndexOf("/") + 1));
  });
  return (name) => matchers.some((matches) => matches(name));
}

function matchesBranch(branch: string, patterns: readonly string[]): boolean {
  return patterns.some((pattern) => branchGlob(pattern.trim())(branch.trim()));
}

// The policy file

/** The copy's policy; null when it has none. */
async function loadPolicy(workspace: string): Promise<ScopePolicy | null> {
  const file = examFilePath(workspace, "policy.json");
  let value: JsonValue;
  try {
    value = parseJsonOrThrow((await readExamFile(workspace, "policy.json")).toString());
  } catch (error) {
    if (errorCodeOf(error) === "ENOENT") return null;
    const reason = errorMessageOf(error);
    throw new AgentBridgeError(`unreadable policy config ${file}: ${reason}`);
  }
  if (!isJsonObject(value)) throw new AgentBridgeError(`${file} must contain a JSON object`);
  const maxChangedFiles = value.maxChangedFiles ?? null;
  if (maxChangedFiles !== null && !isCount(maxChangedFiles)) {
    throw new AgentBridgeError("policy.maxChangedFiles must be a non-negative integer");
  }
  return {
    allowedPaths: stringList(value, "allowedPaths"),
    deniedPaths: stringList(value, "deniedPaths"),
    allowedBranches: stringList(value, "allowedBranches"),
    maxChangedFiles,
  };
}

function isCount(value: JsonValue): value is number {
  return Number.isInteger(value) && Number(value) >= 0;
}

function stringList(
  value: JsonObject,
  key: "allowedPaths" | "deniedPaths" | "allowedBranches",
): string[] {
  const list = value[key] ?? [];
  const refusal = `policy.${key} must be an array of non-empty strings`;
  if (!Array.isArray(list)) throw new AgentBridgeError(refusal);
  return list.map((element) => {
    if (typeof element !== "string" || element.trim() === "") throw new AgentBridgeError(refusal);
    return element.trim();
  });
}
