import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useSyncExternalStore,
} from "react";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { textOrEmpty } from "../../common/lib/json.js";
import { repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import { useBoard } from "../board/useBoard.js";
import { useNow } from "../lib/useNow.js";
import { readDefaultRepoPath } from "../lib/workSettings.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { useProjects } from "../project/projectsStore.js";
import { runAutomaticChecks, type WatchState, watchEventStep } from "./conflictWatch.js";
import {
  detectFileConflicts,
  type FileConflict,
  recentConflicts,
  withoutSuccessors,
  withoutUnchosen,
} from "./fileConflicts.js";
import { useAutoRefereeConsent } from "./referee/autoRefereeConsent.js";
import { useRefereeClosed } from "./referee/refereeAccess.js";
import { createRepoIdentityCache, type RepoIdentityLookup } from "./repoIdentityCache.js";

interface FileConflicts {
  /** All conflicts of the board, in the order of its tasks. Empty until `ready`. */
  conflicts: readonly FileConflict[];
  /** The repository of each return is known, or the search for it has been given up. */
  ready: boolean;
}

const Found = createContext<FileConflicts>({ conflicts: [], ready: false });

/** Tasks of the open board whose returns changed the same files. */
export function useFileConflicts(): FileConflicts {
  return useContext(Found);
}

/**
 * Finds the conflicts once for all components, and watches for new ones while the window is open.
 */
export function FileConflictsProvider({
  bridge,
  children,
}: {
  bridge: TavrinBridge;
  children: ReactNode;
}) {
  const packets = useBoard((board) => board.packets);
  const packetsById = useBoard((board) => board.packetsById);
  const promotions = useBoard((board) => board.opsSnapshot?.promotions);
  const acceptedTasks = useBoard((board) => board.opsSnapshot?.acceptedTasks);
  const taskTimes = useBoard((board) => board.opsSnapshot?.taskTimes);
  const formerAssignees = useBoard((board) => board.opsSnapshot?.formerAssignees);
  const agents = useBoard((board) => board.opsSnapshot?.agents);
  const { ids, ready } = useRepoIdentities(bridge);
  const found = useMemo(() => {
    const all = ready ? detectFileConflicts(packets, ids) : [];
    if (!promotions || !acceptedTasks || !taskTimes || !formerAssignees || !agents) {
      return { conflicts: all, ready };
    }
    const open = withoutSuccessors(all, packetsById, { promotions, acceptedTasks, taskTimes });
    const conflicts = withoutUnchosen(open, { acceptedTasks, formerAssignees, agents });
    return { conflicts, ready };
  }, [
    packets,
    packetsById,
    ids,
    ready,
    promotions,
    acceptedTasks,
    taskTimes,
    formerAssignees,
    agents,
  ]);
  useConflictWatch(bridge, found);
  return <Found value={found}>{children}</Found>;
}

const repoIdentityCache = createRepoIdentityCache();

function useRepoIdentities(bridge: TavrinBridge): RepoIdentityLookup {
  const board = useBoard(({ folderPath, isLoading }) => (isLoading ? null : folderPath));
  const packets = useBoard((state) => state.packets);
  const projects = useProjects(({ byId }) => byId);
  const ops = useBoard(({ opsSnapshot }) => opsSnapshot);
  const isOpsRead = useBoard(({ opsSnapshot, opsError }) => (opsSnapshot ?? opsError) !== null);
  const version = useSyncExternalStore(repoIdentityCache.subscribe, repoIdentityCache.version);
  // A busy computer may have given no answer in time, and the board needn't change afterwards.
  const now = useNow();
  // biome-ignore lint/correctness/useExhaustiveDependencies: looks again as time goes by
  useEffect(() => {
    // Folders that don't belong to a known repository are requested again only after a while.
    if (board === null || !isOpsRead) return;
    const roots = knownRepositories(Object.values(projects), ops);
    repoIdentityCache.ensure(board, packets, bridge.repoIdentities, roots);
  }, [board, packets, projects, ops, isOpsRead, bridge, now]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the cache's content changes with its version
  return useMemo(
    () =>
      board === null ? { ids: new Map(), ready: false } : repoIdentityCache.lookup(board, packets),
    [board, packets, version],
  );
}

/**
 * The repositories where the operator's agents work. The list uses only the operator's own data, so
 * an agent's return can't add to it.
 */
function knownRepositories(projects: readonly ProjectRecord[], ops: OpsSnapshot | null): string[] {
  const dispatches = ops ? [...ops.recentDispatches, ...ops.openLaneDispatches] : [];
  const paths = [
    readDefaultRepoPath(),
    ...projects.map(({ source }) => source?.target),
    ...dispatches.map(({ pin }) => repositoryBesideCopy(textOrEmpty(pin?.sandboxWorkspace))),
  ];
  return [...new Set(paths.flatMap((path) => path?.trim() || []))];
}

function useConflictWatch(bridge: TavrinBridge, { conflicts, ready }: FileConflicts): void {
  const board = useBoard(({ folderPath, isLoading }) => (isLoading ? null : folderPath));
  const packets = useBoard((state) => state.packets);
  const profiles = useBoard(({ opsSnapshot }) => opsSnapshot?.agents);
  const { permission } = useAutoRefereeConsent();
  const closed = useRefereeClosed();
  // Only a few checks start in each pass, so the clock triggers further ones.
  const now = useNow();
  const seen = useRef(new Map<string, WatchState>());
  const isChecking = useRef(false);

  useEffect(() => {
    if (board === null) return;
    const before = seen.current.get(board) ?? {};
    const step = watchEventStep(before, packets, ready ? conflicts : null, Date.now());
    seen.current.set(board, step.state);
    for (const notice of step.news) void bridge.notifyDrift(notice).catch(() => {});
  }, [board, packets, conflicts, ready, bridge]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: checks again when the operator changes his permission
  useEffect(() => {
    if (board === null || !ready || !profiles || isChecking.current) return;
    isChecking.current = true;
    const recent = recentConflicts(conflicts, now);
    void runAutomaticChecks({ conflicts: recent, closed, bridge, profiles }).finally(() => {
      isChecking.current = false;
    });
  }, [board, conflicts, ready, profiles, closed, permission, bridge, now]);
}
