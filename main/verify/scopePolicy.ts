/*
 * Decides whether the changes in an isolated copy keep to the policy in that copy.
 * enforceWorkspacePolicy loads the policy and hands it to judgeCopy, which observes the changes
 * and has violationsOf match the branch, the names and the count. Violations are returned as a
 * result, while a policy that can't be read or a judgement that can't be made is thrown as an
 * AgentBridgeError. policyNotChecked gives such a failure the shape of an outcome. Patterns are
 * turned into matchers once per call of violationsOf, and matching is cut into slices so that it
 * neither blocks other work nor runs without end.
 */
import { existsSync } from "node:fs";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  parseJsonOrThrow,
} from "../../common/lib/json.js";
import { movedBranchText } from "../../common/verify/laneDiff.js";
import { namesInWords } from "../../common/verify/namesInWords.js";
import type { PolicyOutcome, PolicyViolation } from "../../common/verify/scopePolicy.js";
import { requireWorkspace } from "../copies/agentBridge.js";
import type { CopyAtCommit, LaneOrigin } from "../copies/copyView.js";
import { type Exam, examFilePath, examOf } from "../copies/examFiles.js";
import { normalizeName, observeChanges } from "../merging/copyChanges.js";
import { foreignTextWithoutMark } from "../platform/foreignText.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { cutIntoSlices, type Slices } from "../platform/slices.js";
import { AgentBridgeError } from "../repository/agentBridgeError.js";
import { required } from "../repository/git/answers.js";
import { type CheckedOut, checkedOut, requiredCommit } from "../repository/git/checkedOut.js";
import { branchGlob, type Matcher, pathGlob } from "./globMatch.js";

/** The operator's rules for what an agent may change, from `.corvane/policy.json`. */
interface ScopePolicy {
  /** If there are any, every changed file must match one of them. */
  allowedPaths: string[];
  /** Takes precedence over `allowedPaths`. */
  deniedPaths: string[];
  /**
   * An empty list allows every branch.
   */
  allowedBranches: string[];
  /**
   * Null sets no limit, while 0 allows no change at all.
   */
  maxChangedFiles: number | null;
}

const POLICY_SCHEMA_VERSION = "corvane-policy.v1";

/**
 * Compares what an isolated copy would change in the operator's branch with the copy's own policy.
 */
export async function enforceWorkspacePolicy(
  workspace: string,
  origin: LaneOrigin | null = null,
  exam = examOf(workspace),
): Promise<PolicyOutcome> {
  await requireWorkspace(workspace);
  const head = required(await checkedOut(workspace));
  const policy = await loadPolicy(workspace, exam);
  // Only a missing policy gives null here, and then nothing is compared: the copy is allowed with
  // a count of 0.
  const { violations, count } = policy
    ? await judgeCopy(policy, head, { folder: workspace, origin })
    : { violations: [], count: 0 };
  return {
    schemaVersion: POLICY_SCHEMA_VERSION,
    workspace,
    allowed: violations.length === 0,
    violations,
    changedFileCount: count,
    branch: head.branch,
    policyPresent: policy !== null,
  };
}

/**
 * Judges all changes first. If that finds violations while some files differ between the
 * operator's branch and folder, it judges again without those files. What remains is proven and
 * gets returned; otherwise the doubt itself is thrown, so that an agent isn't blamed for a change
 * that may be the operator's.
 */
async function judgeCopy(
  policy: ScopePolicy,
  head: CheckedOut,
  { folder, origin }: Pick<CopyAtCommit, "folder" | "origin">,
): Promise<{ violations: PolicyViolation[]; count: number }> {
  const { branch } = head;
  const commit = requiredCommit(head, folder);
  const { files, count, merge } = await observeChanges({ folder, commit, origin });
  const { into, changes } = merge;
  // Names are normalized before they are compared, here and for `differing` below, since the same
  // file could otherwise be written in two ways.
  const merged = new Set(changes.flatMap(({ paths }) => paths.map(normalizeName)));
  const subjectOf = (name: string) =>
    into && merged.has(name) ? `a merge into ${into} would change '${name}', which` : `'${name}'`;
  const violations = await violationsOf(policy, branch, files, count, { subjectOf });
  const differing = merge.differing.map(normalizeName);
  if (violations.length === 0 || differing.length === 0) return { violations, count };

  // It isn't certain who changed the other files.
  const certain = files.filter((name) => !differing.includes(name));
  // `count` can be lower than the number of names, because a move has two. With 3 names, a count
  // of 2 and one uncertain name, this gives 2 - (3 - 2) = 1.
  const certainCount = count - (files.length - certain.length);
  const proven = await violationsOf(policy, branch, certain, certainCount, { subjectOf });
  // Only the proven violations are listed, but the count is still that of all changes.
  if (proven.length > 0) return { violations: proven, count };
  if (into !== null && merge.movedFrom !== null) {
    throw new AgentBridgeError(movedBranchText(into, merge.movedFrom));
  }
  // A violation of the file limit has no path and drops out here. If it was the only one, the
  // message names all the differing files instead, since any of them may have raised the count.
  const judged = violations.flatMap(({ path }) => path ?? []);
  const names = judged.length > 0 ? judged : differing;
  const [verb, them] = names.length === 1 ? ["differs", "it"] : ["differ", "them"];
  throw new AgentBridgeError(
    `${namesInWords(names)} ${verb} between your branch and your folder: commit or restore ${them}, then check again`,
  );
}

/** The result when a policy couldn't be checked, which is neither a pass nor a violation. */
export function policyNotChecked(workspace: string, reason: string): PolicyOutcome {
  // An empty list of violations doesn't mean a pass here: `allowed` is false and `error` says why.
  // The count of 0 and the empty branch only fill the shape.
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

/** An agent can write these patterns so that matching thousands of names takes very long. */
const JUDGING_LIMIT_MS = 30_000;

interface JudgingOptions {
  /**
   * Covers one whole call of violationsOf, not each file.
   */
  limitMs?: number;
  /** Begins the sentence about a file. */
  subjectOf?: (name: string) => string;
}

/**
 * Reports in a fixed order: the branch, then the files in the order given, then the count. `count`
 * is passed separately because it needn't equal the number of names.
 */
export async function violationsOf(
  policy: ScopePolicy,
  branch: string,
  files: readonly string[],
  count: number,
  { limitMs = JUDGING_LIMIT_MS, subjectOf = (name) => `'${name}'` }: JudgingOptions = {},
): Promise<PolicyViolation[]> {
  const { allowedBranches, allowedPaths, deniedPaths, maxChangedFiles } = policy;
  const overdue = () =>
    new AgentBridgeError(
      `judging ${files.length} changed files by ${deniedPaths.length + allowedPaths.length} patterns took longer than ${limitMs / 1000} s`,
    );
  // Branch and path patterns share these slices, so their time adds up against one limit.
  const slices = cutIntoSlices({ ms: limitMs, overdue });
  const violations: PolicyViolation[] = [];
  const branches = allowedBranches.map(branchPattern);
  if (branches.length > 0 && !(await matchesAny(branch.trim(), branches, slices))) {
    const patterns = allowedBranches.join(", ");
    violations.push({
      kind: "branch",
      detail: `branch '${branch}' is not in allowedBranches (${patterns})`,
    });
  }
  const denied = deniedPaths.map(pathPattern);
  const allowed = allowedPaths.map(pathPattern);
  for (const name of files) {
    // Denied patterns are tried first, and a match skips the allowed ones. A file therefore brings
    // at most one violation, and no allowed pattern can lift a denial.
    if (await matchesAny(name, denied, slices)) {
      const detail = `${subjectOf(name)} matches a deniedPaths pattern`;
      violations.push({ kind: "denied_path", detail, path: name });
    } else if (allowed.length > 0 && !(await matchesAny(name, allowed, slices))) {
      const detail = `${subjectOf(name)} is outside allowedPaths`;
      violations.push({ kind: "outside_allowed", detail, path: name });
    }
  }
  // The limit itself is still allowed: with a maximum of 5, the sixth file is the first too many.
  if (maxChangedFiles !== null && count > maxChangedFiles) {
    violations.push({
      kind: "too_many_files",
      detail: `changed ${count} files, exceeds maxChangedFiles (${maxChangedFiles})`,
    });
  }
  return violations;
}

interface Pattern {
  /**
   * Characters in the pattern, from which matchesAny estimates the work.
   */
  length: number;
  matches: Matcher;
}

export function pathPattern(written: string): Pattern {
  const pattern = normalizeName(written.trim());
  const { length } = pattern;
  // As in an ignore list, `*.pem` matches at any depth, and a folder's name all that the folder holds.
  const place = pattern.replace(/\/+$/, "");
  const anywhere = /\/|\*\*/.test(place) ? place : `**/${place}`;
  // A slash at the end marks a folder. Without one, a wildcard in the last part means that the
  // pattern already says which files it wants, so nothing is added for a folder's content.
  const isFolder = place !== pattern || !/[*?][^/]*$/.test(place);
  // `/src` means only the folder at the top.
  const folder = /^\.?[\\/]/.test(written.trim()) ? place : anywhere;
  const globs = [anywhere, ...(isFolder ? [`${folder}/**`] : [])].map(pathGlob);
  return { length, matches: (name) => globs.some((matches) => matches(name)) };
}

function branchPattern(written: string): Pattern {
  return { length: written.length, matches: branchGlob(written.trim()) };
}

async function matchesAny(
  name: string,
  patterns: readonly Pattern[],
  slices: Slices,
): Promise<boolean> {
  for (const { length, matches } of patterns) {
    if (matches(name)) return true;
    // The work of a comparison is estimated as the product of both lengths: a pattern of 20
    // characters and a name of 50 count as 1000. A matching pattern returns before this, so only
    // failed comparisons are counted.
    if (slices.isDue(length * name.length)) await slices.rest();
  }
  return false;
}

// The policy file

/** The copy's policy, or null when it has none. */
export async function loadPolicy(workspace: string, exam: Exam): Promise<ScopePolicy | null> {
  const file = examFilePath(workspace, "policy.json");
  let value: JsonValue;
  try {
    value = parseJsonOrThrow(foreignTextWithoutMark(await exam("policy.json")));
  } catch (error) {
    // Only a missing file means that there is no policy. Any other failure must throw, because
    // null would allow everything.
    if (errorCodeOf(error) === "ENOENT") return null;
    const reason = errorMessageOf(error);
    throw new AgentBridgeError(`unreadable policy config ${file}: ${reason}`);
  }
  if (!isJsonObject(value)) throw new AgentBridgeError(`${file} must contain a JSON object`);
  // A null in the file means the same as a missing entry. Zero passes through `??` unchanged and
  // remains a limit.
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
  // Number.isInteger is false for anything but a number, so the text "5" is refused and not
  // converted.
  return Number.isInteger(value) && Number(value) >= 0;
}

/** The longest path that any system allows. */
const PATTERN_MAX_LENGTH = 4096;

function stringList(
  value: JsonObject,
  key: "allowedPaths" | "deniedPaths" | "allowedBranches",
): string[] {
  // A missing or null entry becomes an empty list, which sets no rule.
  const list = value[key] ?? [];
  const refusal = `policy.${key} must be an array of non-empty strings`;
  if (!Array.isArray(list)) throw new AgentBridgeError(refusal);
  return list.map((element) => {
    // One bad element refuses the whole policy. Leaving it out could drop a denial without a word.
    if (typeof element !== "string" || element.trim() === "") throw new AgentBridgeError(refusal);
    if (element.length > PATTERN_MAX_LENGTH) {
      throw new AgentBridgeError(
        `policy.${key} has a pattern of more than ${PATTERN_MAX_LENGTH} characters, which no name can need`,
      );
    }
    return element.trim();
  });
}
