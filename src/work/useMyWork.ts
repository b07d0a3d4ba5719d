/*
 * Combines the open board's ledger, projects and runs into the cards, groups, fleet summary and
 * copies of one view. The ledger's groups are first flattened into rows, and the cards, the fleet
 * and the copies all build on these. Each value is memoized on its own inputs, so a change in the
 * runs alone recomputes only the copies.
 */
import { useMemo } from "react";
import { byNewestRun, type RunRecord } from "../../common/runs/runs.js";
import { dashSlug } from "../agents/assignee.js";
import { useBoard } from "../board/useBoard.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { useLedger } from "../lanes/ledger/useLedger.js";
import { useProjects } from "../project/projectsStore.js";
import { isOfBoard } from "../project/tasksOfProject.js";
import { useRuns } from "../runs/useRuns.js";
import { type FleetSummary, fleetRows, fleetSummary } from "./fleet.js";
import { buildJobCards, groupJobCards, type JobCard, type JobCardGroup } from "./jobCards.js";

interface MyWork {
  rows: ReadonlyMap<string, LedgerRow>;
  cards: readonly JobCard[];
  groups: readonly JobCardGroup[];
  fleet: FleetSummary;
  /** The isolated copy that the latest run of each task's agent used. */
  copies: ReadonlyMap<string, string>;
}

/** All tasks and projects of the open board, as cards. */
export function useMyWork(): MyWork {
  const folderPath = useBoard((board) => board.folderPath);
  const ops = useBoard((board) => board.opsSnapshot);
  const projects = useProjects(({ byId }) => byId);
  const runs = useRuns(({ boardRuns }) => boardRuns);
  const ledger = useLedger();

  const rows = useMemo(() => ledger.groups.flatMap((group) => group.cards), [ledger]);
  const cards = useMemo(
    () =>
      buildJobCards(
        Object.values(projects).filter(
          (project) => !project.isDogfood && isOfBoard(project, folderPath),
        ),
        rows,
      ),
    [projects, rows, folderPath],
  );
  const fleet = useMemo(() => {
    // Without a snapshot both lists are empty, and the fleet is built from the rows alone.
    const { autoRegrounds = [], autoReferees = [] } = ops ?? {};
    return fleetSummary(
      fleetRows({ lanes: rows, autoRegrounds, autoReferees, normalizeAgent: dashSlug }),
    );
  }, [rows, ops]);
  // Some of these values call hooks, so no early return may come before this object.
  return {
    rows: useMemo(() => new Map(rows.map((row) => [row.taskId, row])), [rows]),
    cards,
    groups: useMemo(() => groupJobCards(cards), [cards]),
    fleet,
    copies: useMemo(() => latestCopies(rows, runs), [rows, runs]),
  };
}

function latestCopies(
  rows: readonly LedgerRow[],
  runs: readonly RunRecord[],
): ReadonlyMap<string, string> {
  // Owner and agent are compared only after `dashSlug` on both sides. Leaving it out on one side
  // could break the match.
  const owners = new Map(rows.map(({ taskId, owner }) => [taskId, dashSlug(owner)]));
  const latest = new Map<string, RunRecord>();
  for (const run of runs) {
    // Only runs of the task's present owner count, so a task that changed hands doesn't show the
    // former agent's copy. Runs of tasks without a row drop out too, as their owner is undefined.
    if (!run.workspace || dashSlug(run.agent) !== owners.get(run.taskId)) continue;
    const known = latest.get(run.taskId);
    // A negative result means that `run` sorts before `known`, so it is newer. On a tie the one
    // found first stays.
    if (!known || byNewestRun(run, known) < 0) latest.set(run.taskId, run);
  }
  // Runs without a workspace were skipped above, so the fallback only satisfies the type.
  return new Map([...latest].map(([taskId, { workspace }]) => [taskId, workspace ?? ""]));
}
