/*
 * Sorts the linked worktrees of a repository into those that may be removed and those that must
 * stay, then has git remove the former. For the plan, each registration is checked for place,
 * ownership marker, uncommitted work, recent activity and present use, in that order, and the
 * first objection becomes its summary. Removal works from such a plan, which may be old by then,
 * so it repeats the checks whose answers can change before it calls git. A status or folder scan
 * that fails counts as a reason to keep the copy.
 */
import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import type {
  WorktreeReclaimEntry,
  WorktreeReclaimPlan,
  WorktreeReclaimResult,
  WorktreeRemoval,
} from "../../common/verify/worktreeReclaim.js";
import { normalizedPath, samePath } from "../platform/paths.js";
import { isProcessAlive, ownBootedAtMs, sameBootInstant } from "../platform/processFacts.js";
import { isWorkedIn } from "../platform/processFolders.js";
import { assertCopyIsClosed } from "../repository/copiesAccess.js";
import { worktreesRoot } from "../repository/copyPlaces.js";
import { orNull, required } from "../repository/git/answers.js";
import { linkedWorktrees } from "../repository/git/folders.js";
import { headCommit } from "../repository/git/headCommit.js";
import { mergeBase } from "../repository/git/mergeBase.js";
import { askGit, tryGit } from "../repository/git/runner.js";
import { topFolder } from "../repository/git/topFolder.js";
import { readWorktrees, type WorktreeRegistration } from "../repository/git/worktrees.js";
import { compareWithHead, repositoryInside } from "./copyContent.js";
import { withCopyView } from "./copyView.js";
import { newlyIgnored } from "./ignoreLists.js";
import { onlyHere } from "./onlyHere.js";
import {
  isInsideDir,
  markerOf,
  readOwnershipMarker,
  type WorktreeOwnershipMarker,
} from "./worktreeLifecycle.js";

/**
 * Decides which isolated copies may be removed, and removes them. A copy is kept unless Ostrand
 * certainly made it and no work in it could be lost.
 */

const HOUR_MS = 3_600_000;
/**
 * Only the default: a caller's `graceMs` replaces it in the plan and again in the check just
 * before removal.
 */
const WORKTREE_IDLE_GRACE_MS = 24 * HOUR_MS;
/**
 * Allows for the time that git needs to create a large copy, since the marker is written
 * afterwards.
 */
const OWNERSHIP_LOOKBEHIND_MS = 15 * 60_000;
/**
 * With a marker created at 12:00, git's record may be dated from 11:45 to 12:05, both ends
 * included.
 */
const OWNERSHIP_LOOKAHEAD_MS = 5 * 60_000;

/**
 * When several rules fit a copy, only the first in the order of `judge` is reported. A locked
 * worktree outside the root is therefore "outside-corvane-root", not "locked".
 */
type SparingRule =
  | "main-worktree"
  | "outside-corvane-root"
  | "locked"
  | "not-corvane-owned"
  | "marker-mismatch"
  | "ownership-window"
  | "state-unreadable"
  | "uncommitted-work"
  | "detached-head"
  | "in-use"
  | "holds-repository"
  | "owned-by-live-instance"
  | "within-grace";

interface ReclaimOptions {
  /**
   * Without a value, the clock is read when the plan is made and again for each removal. A fixed
   * value serves both, and a task started after it gives a negative age, which still counts as
   * within the grace.
   */
  now?: number;
  graceMs?: number;
  /** The folders of active runs, for systems that can't tell in which folder a process works. */
  liveWorkspaces?: readonly string[];
}

/** Judges every worktree of a repository. Changes nothing and never rejects. */
export async function planWorktreeReclaim(
  repositoryPath: string,
  { now = Date.now(), graceMs = WORKTREE_IDLE_GRACE_MS, liveWorkspaces = [] }: ReclaimOptions = {},
): Promise<WorktreeReclaimPlan> {
  // A folder that git can't answer for gives a plan with `ok: false` instead of a rejection, and
  // `reclaimWorktrees` then removes nothing.
  const top = orNull(await topFolder(repositoryPath));
  if (!top) {
    const error = `not a readable git repository: ${repositoryPath}`;
    return { repo: path.resolve(repositoryPath), root: "", ok: false, error, entries: [] };
  }
  const repo = path.resolve(top);
  const root = worktreesRoot(repo);
  // If this fails, no admin folder is known, so no marker can be read and `judge` spares every
  // copy as not owned.
  const linked = await linkedWorktrees(repo).catch(() => []);
  // Both the keys here and the lookup below go through `normalizedPath`, so the two lists needn't
  // spell a path identically.
  const adminFolders = new Map(linked.map(({ path: tree, own }) => [normalizedPath(tree), own]));
  const entries: WorktreeReclaimEntry[] = [];
  // A list that can't be read gives a plan without entries, so there is nothing to remove.
  for (const registration of await readWorktrees(repo).catch(() => [])) {
    const adminFolder = adminFolders.get(normalizedPath(registration.path));
    entries.push(
      await judge(registration, { repo, root, adminFolder, now, graceMs, liveWorkspaces }),
    );
  }
  return { repo, root, ok: true, entries };
}

/** Removes the copies that the plan allows. Git's `--force` is never used. */
export async function reclaimWorktrees(
  repositoryPath: string,
  options: ReclaimOptions & { plan?: WorktreeReclaimPlan } = {},
): Promise<WorktreeReclaimResult> {
  // A plan that is passed in is used as it stands, including its `repo`; `repositoryPath` matters
  // only when a new plan has to be made.
  const plan = options.plan ?? (await planWorktreeReclaim(repositoryPath, options));
  const { repo, root, ok, error, entries } = plan;
  if (!ok) return { repo, root, ok, error, removed: [], spared: [] };
  const removed: WorktreeRemoval[] = [];
  // Copies are removed one after another, and a refusal is recorded without stopping the rest.
  for (const entry of entries.filter((each) => each.class === "reclaimable")) {
    const refusedReason = await removeWorktree(repo, entry, options);
    removed.push({
      path: entry.path,
      branch: entry.branch,
      head: entry.head,
      removed: refusedReason === null,
      ...(refusedReason !== null && { refusedReason }),
    });
  }
  // A copy that was refused only now is listed in `removed` with `removed: false`; `spared` holds
  // just what the plan had spared.
  return { repo, root, ok, removed, spared: entries.filter((each) => each.class === "spared") };
}

/** Null when the copy was removed, otherwise the reason why not. */
async function removeWorktree(
  repo: string,
  entry: WorktreeReclaimEntry,
  { now = Date.now(), graceMs = WORKTREE_IDLE_GRACE_MS, liveWorkspaces = [] }: ReclaimOptions,
): Promise<string | null> {
  // A stale registration has no directory left, so there is no work, start or process to look for.
  if (!entry.staleRegistration) {
    // An agent may have begun to write since the plan was made.
    const dirty = await dirtyEntries(entry.path, repo);
    if (dirty === null) {
      return "git status became unreadable between the plan and the act — refusing";
    }
    if (dirty.length > 0) {
      return `${dirty.length} uncommitted file(s) appeared between the plan and the act — refusing`;
    }
    const marker = await markerOf(entry.path);
    // Only a new start matters here, since the plan has already weighed creation and commit times.
    // With the default grace, a start two hours ago gives 7,200,000 < 86,400,000 and refuses. A
    // marker without a start counts as 0, which lies far outside the grace.
    if (now - (marker?.startedAtMs ?? 0) < graceMs) {
      return "its task was started again between the plan and the act — refusing";
    }
    // The result is a pair of rule and summary; only the summary is needed as the reason.
    const occupied = await occupation(entry.path, liveWorkspaces);
    if (occupied) return occupied[1];
  }
  // Another account could put a link there while git deletes.
  const open = await assertCopyIsClosed(entry.path).then(() => null, errorMessageOf);
  if (open !== null) return open;
  // Without force, git itself refuses a worktree that is locked or has modified or untracked
  // files, which covers changes made since the checks above. The branch and its commits stay in
  // the repository.
  const answer = await askGit(repo, ["worktree", "remove", entry.path]);
  return answer.ok
    ? null
    : `git worktree remove refused: ${(answer.said || answer.detail).slice(0, 300)}`;
}

// Judging

interface JudgingContext {
  repo: string;
  root: string;
  /** Git's own folder for the worktree. */
  adminFolder: string | undefined;
  now: number;
  graceMs: number;
  liveWorkspaces: readonly string[];
}

/**
 * The first rule that applies decides. Rules that protect a copy come before those that release it.
 */
async function judge(
  registration: WorktreeRegistration,
  context: JudgingContext,
): Promise<WorktreeReclaimEntry> {
  const { path: folder, branch, head, prunable } = registration;
  // This draft is filled in as the checks proceed, and `spare` and `reclaim` copy it when called.
  // A null `dirtyFileCount` or `idleHours` therefore means that judging ended before that value
  // was known, which differs from 0.
  const entry: Omit<WorktreeReclaimEntry, "class" | "summary"> = {
    path: folder,
    branch,
    head,
    dirtyFileCount: null,
    dirtySample: [],
    idleHours: null,
    staleRegistration: prunable,
  };
  const spare = (sparedBy: SparingRule, summary: string): WorktreeReclaimEntry => ({
    ...entry,
    class: "spared",
    sparedBy,
    summary,
  });
  const reclaim = (summary: string): WorktreeReclaimEntry => ({
    ...entry,
    class: "reclaimable",
    summary,
  });

  // Needs only the registration and the context, so it comes before anything is read from the
  // disk.
  const foreign = strangerByPlace(registration, context);
  if (foreign) return spare(...foreign);
  const { adminFolder } = context;
  // The marker lies in git's own folder for the worktree, so it can be read even when the copy's
  // directory is gone.
  const marker = adminFolder === undefined ? null : await readOwnershipMarker(adminFolder);
  if (adminFolder === undefined || marker === null) {
    return spare(
      "not-corvane-owned",
      `${folder} carries no Ostrand ownership marker — it was created by hand or by another tool`,
    );
  }
  const mismatch = await strangerByMarker(registration, marker, adminFolder);
  if (mismatch) return spare(...mismatch);

  // Must come after the ownership checks, so that dangling entries of others stay, and before the
  // status check, which would fail without a directory and spare the entry as unreadable.
  if (prunable) {
    const reason = registration.prunableReason || "prunable";
    return reclaim(
      `${folder} is registered but its directory is gone (${reason}) — clearing the dangling admin entry removes no files`,
    );
  }
  const dirty = await dirtyEntries(folder, context.repo);
  if (dirty === null) {
    return spare(
      "state-unreadable",
      `${folder}: git status could not be read, so whether it holds uncommitted work is unknown — refusing`,
    );
  }
  // Set before the verdict so that later results carry it too. The entry keeps up to ten names,
  // the summary quotes up to five.
  entry.dirtyFileCount = dirty.length;
  entry.dirtySample = dirty.slice(0, 10);
  if (dirty.length > 0) {
    return spare(
      "uncommitted-work",
      `${folder} holds ${dirty.length} uncommitted file(s) — the only copy of that work. Not removed. First: ${dirty.slice(0, 5).join(", ")}`,
    );
  }
  // A clean status doesn't help here, because commits made on a detached HEAD may belong to no
  // branch.
  if (registration.detached || branch === null) {
    return spare(
      "detached-head",
      `${folder} is on a detached HEAD at ${head ?? "an unknown commit"} — removal would leave any commit made here reachable from no branch, and git would not warn. Give it a branch first`,
    );
  }

  const { createdAtMs, startedAtMs = 0 } = marker;
  // The newest of the three times counts. A missing start or an unreadable commit time is 0 and so
  // never wins over the creation time.
  const lastActivity = Math.max(createdAtMs, startedAtMs, await committedAt(folder));
  // Negative when a commit is dated in the future, which keeps the copy within the grace.
  const idleMs = context.now - lastActivity;
  // Rounded to tenths for display: 5,000,000 ms are 1.388 hours and become 1.4. The grace is
  // compared with the exact `idleMs`, so a copy idle for 23.97 hours is shown as 24 but still
  // spared.
  const idleHours = Math.round((idleMs / HOUR_MS) * 10) / 10;
  entry.idleHours = idleHours;
  if (idleMs < context.graceMs) {
    const grace = `last saw activity ${idleHours}h ago (grace ${Math.round(context.graceMs / HOUR_MS)}h) — a lane may still be in flight`;
    // A living owner changes only which rule is reported. Once the grace is over, it no longer
    // protects the copy by itself.
    return ownerMayLive(marker)
      ? spare(
          "owned-by-live-instance",
          `${folder} belongs to Ostrand instance ${marker.ownerPid}, which is still running, and ${grace}`,
        )
      : spare("within-grace", `${folder} ${grace}`);
  }
  // Comes last, so that the search through processes and folders runs only for copies that would
  // otherwise be released.
  const occupied = await occupation(folder, context.liveWorkspaces);
  if (occupied) return spare(...occupied);
  return reclaim(
    `${folder} is clean on branch ${branch} at ${head?.slice(0, 12) ?? "?"}, idle ${idleHours}h. Everything committed stays on ${branch}; re-create with: git worktree add "${folder}" ${branch}`,
  );
}

type Sparing = [rule: SparingRule, summary: string];

function strangerByPlace(
  { path: folder, bare, locked, lockedReason }: WorktreeRegistration,
  { repo, root }: JudgingContext,
): Sparing | null {
  // Git lists the main worktree along with the linked ones, and for a bare repository that entry
  // has no working tree.
  if (bare || samePath(folder, repo)) {
    return ["main-worktree", `${folder} is the repository's own working tree`];
  }
  if (!isInsideDir(folder, root)) {
    return [
      "outside-corvane-root",
      `${folder} is not under the Ostrand sandbox root ${root} — Ostrand did not place it there`,
    ];
  }
  if (locked) {
    const reason = lockedReason === "" ? "" : ` (${lockedReason})`;
    return ["locked", `${folder} is locked${reason} — git worktree lock means do not touch`];
  }
  return null;
}

async function strangerByMarker(
  { path: folder, branch, prunable }: WorktreeRegistration,
  marker: WorktreeOwnershipMarker,
  adminFolder: string,
): Promise<Sparing | null> {
  // A detached worktree has no branch to compare, so it passes here if its path fits and is caught
  // later by the rule for a detached HEAD.
  const moved = !samePath(marker.workspace, folder);
  if (moved || (branch !== null && branch !== marker.branch)) {
    return [
      "marker-mismatch",
      `${folder} carries a marker for ${marker.workspace} on ${marker.branch} — it has been moved or re-pointed since Ostrand created it`,
    ];
  }
  // For a dangling entry, the path and branch in the marker are enough; the date of git's record
  // isn't compared.
  if (prunable) return null;
  // Git writes this file once, when it creates the worktree.
  const added = await stat(path.join(adminFolder, "gitdir")).then(
    ({ mtimeMs }) => mtimeMs,
    () => Number.NaN,
  );
  // An unreadable file gives NaN, for which both comparisons are false, so it falls outside the
  // window.
  const inWindow =
    added >= marker.createdAtMs - OWNERSHIP_LOOKBEHIND_MS &&
    added <= marker.createdAtMs + OWNERSHIP_LOOKAHEAD_MS;
  if (inWindow) return null;
  // `toISOString` throws a RangeError for an invalid date, so NaN needs its own word.
  const dated = Number.isNaN(added) ? "unreadable" : new Date(added).toISOString();
  return [
    "ownership-window",
    `${folder}: Ostrand recorded creating it at ${marker.createdAt} but git's own admin record is dated ${dated} — outside the ownership window, so it is treated as a stranger`,
  ];
}

/** Why even an old copy without changes must stay, or null. */
async function occupation(
  folder: string,
  liveWorkspaces: readonly string[],
): Promise<Sparing | null> {
  try {
    // Asks whether a run's folder lies inside the copy, not the reverse. A hit makes the search
    // through processes unnecessary.
    const hasRun = liveWorkspaces.some((other) => isInsideDir(other, folder));
    if (hasRun || (await isWorkedIn(await realpath(folder)))) {
      return ["in-use", `${folder} is the work folder of a running process — refusing`];
    }
    const inner = await repositoryInside(folder);
    if (inner === null) return null;
    return [
      "holds-repository",
      `${folder} holds another repository (${inner}) — its work may exist nowhere else, and git removes no copy with a submodule in it`,
    ];
  } catch {
    return ["state-unreadable", `${folder}: a part of it could not be read — refusing`];
  }
}

function ownerMayLive({ ownerPid, ownerBootedAtMs }: WorktreeOwnershipMarker): boolean {
  const isThisProcess =
    ownerPid === process.pid && sameBootInstant(ownerBootedAtMs, ownBootedAtMs());
  return isThisProcess || isProcessAlive(ownerPid);
}

/**
 * Names of work that no commit contains, or null when git can't tell. Files that are ignored only
 * since the lane began count too, unless the operator's own folder has the same ones.
 */
async function dirtyEntries(folder: string, repo: string): Promise<string[] | null> {
  // Whatever fails in here, from a missing HEAD to an unreadable folder, becomes null, and both
  // callers then keep the copy.
  try {
    const commit = required(await headCommit(folder));
    const noted = (await markerOf(folder))?.startCommit;
    // Without a recorded start, the point where the copy's commit and the repository's HEAD
    // diverged serves instead. It can be null too.
    const start = noted ?? orNull(await mergeBase(repo, commit, "HEAD"));
    const origin = { commit: start, checkout: null };
    // The `await` is needed: without it, a rejection would bypass this `catch` and reach the
    // caller.
    return await withCopyView({ folder, commit, origin }, async (view) => {
      const { beyond, ignored, secrets } = await compareWithHead(view);
      // Secrets skip the test for being newly ignored but still go through `onlyHere`. The names
      // in `beyond` skip both and always count.
      const leftOut = [...(await newlyIgnored(view, ignored)), ...secrets];
      const own = await onlyHere(view.top, await realpath(repo), leftOut);
      return [...beyond.map(({ name }) => name), ...own];
    });
  } catch {
    return null;
  }
}

/**
 * Uses the committer's date, which also moves when a commit is amended or rebased. On failure it
 * returns 0, so that the marker's times decide.
 */
async function committedAt(worktree: string): Promise<number> {
  // A setting could make git print the commit's signature before the time.
  const question = ["log", "-1", "--no-show-signature", "--format=%cI", "HEAD"];
  const answer = await tryGit(worktree, question);
  const time = Date.parse(answer?.trim() ?? "");
  return Number.isNaN(time) ? 0 : time;
}
