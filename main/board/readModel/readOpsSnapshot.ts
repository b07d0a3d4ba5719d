/*
 * Puts together the one object from which the page draws a board. The path is checked first, then
 * a started board gets its folders and its new returns are recorded, and only then is the record
 * projected. Nearly everything is derived from the chained records, which are used only if the
 * whole chain is verified. Where the agent list, the access list or another folder's record can't
 * be read, an empty result takes its place, so that the rest can still be shown.
 */
import path from "node:path";
import type { AgentEntry } from "../../../common/agents/agents.js";
import type { EventChainStatus, OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { EMPTY_SIGNAL_INGEST_REPORT } from "../../../common/board/packet/returns.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import {
  defaultAccessRegistry,
  enrichAccessProfiles,
  readAccessRegistryFile,
} from "../../agents/accessRegistry.js";
import {
  agentRegistryPathOf,
  defaultAgentRegistry,
  enrichAgentProfiles,
  readAgentRegistryFile,
} from "../../agents/agentRegistry.js";
import { projectAcpActivity } from "../../guard/acpActivity.js";
import { projectGuardActivity, projectRunGuards } from "../../guard/guardActivity.js";
import {
  isStartedBoard,
  makeBoardFolder,
  requireBoardPath,
  requireBoardRoot,
} from "../../record/boardPathSafety.js";
import { walkEventChainText } from "../../record/eventChain.js";
import {
  eventChainCheckFromWalk,
  eventPathOf,
  walkAnchoredEventChain,
} from "../../record/headRecords.js";
import { unknownBoardOf } from "../../record/ownOrders.js";
import { unknownRepositoriesIn } from "../../repository/knownRepositories.js";
import { withBranches } from "../acceptance/acceptedBranches.js";
import { withNewCommits } from "../acceptance/commitsAfterChecks.js";
import { laneProjectionFromWalk } from "../lanes/laneProjection.js";
import { renamedPackets } from "../packets/packetPlace.js";
import { type IngestedBoard, readEventLinesWithIngestion } from "../returns/ingestion.js";
import { unfilledReturnsOf } from "../returns/unfilledReturns.js";
import { takeOverEarlierBoard } from "../whoseBoard.js";
import { allTimeFactsOf, assignmentFactsOf, reviewFactsOf } from "./chainFacts.js";
import { withChecksNow } from "./checksInCopies.js";
import { laneReturnsOf } from "./laneReturns.js";
import { openLanesOf } from "./openLanes.js";
import { othersOrdersOf, placesOfOthers, withOthersMarked } from "./othersOrders.js";
import { recentFeedsOf } from "./recentFeeds.js";
import { owingLanesOf } from "./recordedStanding.js";
import { lacksStartedTasks } from "./replacedRecord.js";

/**
 * Reads everything that the page shows of a board. If the board has been started, new returns are
 * put on its record first. Any other folder is read as an empty board and isn't changed.
 */
export async function readOpsSnapshot(boardFolderPath: unknown): Promise<OpsSnapshot> {
  // The path and the folder are checked before anything is created, so a wrong path fails without
  // leaving traces.
  const board = requireBoardPath(boardFolderPath, "readOpsSnapshot");
  await requireBoardRoot(board);
  // Decides whether this call may write. It also decides whether the agent and access lists are
  // read from the board or taken from the defaults.
  const started = await isStartedBoard(board);
  const below = (...names: string[]) => path.join(board, ...names);
  const paths = {
    inboxRoot: below("inbox"),
    eventPath: eventPathOf(board),
    agentRegistryPath: agentRegistryPathOf(board),
    accessRegistryPath: below(".tavrin", "access.json"),
    artifactsRoot: below("artifacts"),
    screenshotsPath: below("artifacts", "screenshots"),
  };
  if (started) {
    const folders = [paths.inboxRoot, below("handoffs"), below(".tavrin"), paths.screenshotsPath];
    // The board is shown even if a folder can't be created, for example because the disk is full.
    await Promise.allSettled(folders.map((folder) => makeBoardFolder(board, folder)));
    // Has to be finished before the record is read below, so that the read finds the board as this
    // step leaves it.
    await takeOverEarlierBoard(board);
  }

  // Both ways give the same shape, so nothing below has to ask how the record was obtained. Only
  // the first one ingests returns and may therefore add to the record.
  const { status, walk, recentLines, report, states, tried } = started
    ? recordOf(await readEventLinesWithIngestion(board, paths.eventPath))
    : await recordOfOtherFolder(paths.eventPath);
  const verified = status.status === "verified";
  const isForeign = started && (await lacksStartedTasks(board, walk));
  // It's all or nothing: if record 90 of 100 is damaged, the 89 before it aren't used either. An
  // empty list here can thus mean a new board or a broken chain, and only the status tells which.
  const trusted = verified ? walk.chained : [];
  // These places count from 1, like chainPosition, so they can be compared with the positions of
  // the entries below.
  const others = placesOfOthers(board, trusted);
  const othersOrders = othersOrdersOf(trusted, others);
  const feeds = recentFeedsOf(recentLines, trusted);
  // The lane ids are taken out because the rest is spread into the snapshot. They serve only to
  // tell laneReturnsOf which lanes to cover.
  const { laneIds, ...openLanes } = openLanesOf(trusted);
  const { latestLaneReturns, runs } = laneReturnsOf(trusted, feeds.recentDispatches, laneIds);
  const allTime = allTimeFactsOf(trusted);
  const { assignments, heldLanes } = laneProjectionFromWalk(walk);
  // Needed before the lane facts here and the review facts below, so that both work with the same
  // packet places.
  const renamed = await renamedPackets(board, [...assignments, ...heldLanes]);
  const lanes = assignmentFactsOf(walk, renamed);
  // None of these needs another's result, so they run side by side. If one rejects, the whole
  // snapshot fails, which is why reading the two lists handles its own errors.
  const [accepts, openLaneVerifies, openLaneDispatches, agentList, access] = await Promise.all([
    withBranches(allTime, openLanes, { boardFolderPath: board, records: trusted }),
    withNewCommits(openLanes, allTime.acceptedTasks),
    withChecksNow(board, openLanes.openLaneDispatches),
    started
      ? readAgentList(paths.agentRegistryPath, board)
      : { agents: defaultAgentRegistry(board).agents },
    started
      ? // Nothing that the page shows depends on it.
        readAccessRegistryFile(paths.accessRegistryPath, board).catch(() => [])
      : defaultAccessRegistry(board).entries,
  ]);
  const unknownRepositories = await unknownRepositoriesIn(trusted);
  // Asked only of a verified record. For a broken one the trusted list is empty and would give no
  // basis for an answer.
  const unknownBoard = verified ? unknownBoardOf(board, trusted) : undefined;
  // Undefined on an empty or broken chain. The two head fields are then left out of the snapshot.
  const head = trusted.at(-1);
  // The order of the fields matters, as a later one replaces an earlier one of the same name. The
  // marked lists must therefore follow the spreads that bring in the unmarked ones:
  // recentDispatches after feeds, changeRequests after allTime, openLaneDispatches after
  // openLanes. Steers that others recorded are taken out of pendingSteering instead of being
  // marked, since othersOrders is where they are listed.
  return {
    ...paths,
    eventChain: isForeign ? { status: "verified", lacksStartedTasks: true } : status,
    ...(head && { chainHeadPosition: trusted.length, chainHeadHash: head.chainHash }),
    ...(unknownBoard && { unknownBoard }),
    ...(unknownRepositories.length > 0 && { unknownRepositories }),
    ...(othersOrders.length > 0 && { othersOrders }),
    ...feeds,
    recentDispatches: withOthersMarked(feeds.recentDispatches, others),
    recentGuards: projectGuardActivity(trusted, verified),
    runGuards: projectRunGuards(trusted, verified, runs, process.platform),
    recentAcp: projectAcpActivity(trusted, verified),
    ...lanes,
    laneAssignments: withOthersMarked(lanes.laneAssignments, others),
    formerAssignees: withOthersMarked(lanes.formerAssignees, others),
    pendingSteering: lanes.pendingSteering.filter((steer) => !others.has(steer.chainPosition)),
    ...reviewFactsOf(walk, renamed),
    ...allTime,
    changeRequests: withOthersMarked(allTime.changeRequests, others),
    ...accepts,
    ...openLanes,
    openLaneDispatches: withOthersMarked(openLaneDispatches, others),
    openLaneVerifies,
    latestLaneReturns,
    unfilledReturns: unfilledReturnsOf(tried, { ...lanes, latestLaneReturns }),
    ...agentList,
    agents: enrichAgentProfiles(
      board,
      agentList.agents,
      feeds.recentDispatches,
      owingLanesOf(trusted, states),
    ),
    access: enrichAccessProfiles(access),
    signalIngest: report,
  };
}

/** A damaged agent list doesn't affect the record and the tasks, so they are still shown. */
async function readAgentList(
  registryPath: string,
  board: string,
): Promise<{ agents: AgentEntry[]; agentListProblem?: string }> {
  try {
    return { agents: await readAgentRegistryFile(registryPath, board) };
  } catch (error) {
    // The message goes along with the empty list, so that a damaged list can be told from one
    // without agents.
    return { agents: [], agentListProblem: errorMessageOf(error) };
  }
}

/**
 * What both ways of reading hand over: the walk with what was found beside it, and the verdict on
 * the chain.
 */
interface BoardRecord extends IngestedBoard {
  status: EventChainStatus;
}

function recordOf(ingested: IngestedBoard): BoardRecord {
  const { walk } = ingested;
  // Only a broken chain carries the details of the check. An unfinished last write is passed on
  // with them, because it can explain a break at the end.
  const status: EventChainStatus = walk.anchorValid
    ? { status: "verified" }
    : {
        status: "broken",
        check: eventChainCheckFromWalk(walk),
        lastWriteUnfinished: walk.lastWriteUnfinished,
      };
  return { ...ingested, status };
}

/** Such a folder usually has no record, and an empty record is valid. */
async function recordOfOtherFolder(eventPath: string): Promise<BoardRecord> {
  // Copied so that nobody who changes the report of one snapshot changes the shared constant.
  const report = structuredClone(EMPTY_SIGNAL_INGEST_REPORT);
  // Nothing is ingested from such a folder, so there are no recent lines, no attempted returns and
  // no states, even if the folder does hold a record.
  const found = { recentLines: [], report, tried: [], states: new Map() };
  try {
    return recordOf({ walk: await walkAnchoredEventChain(eventPath), ...found });
  } catch (error) {
    // The walk of an empty text would count as valid. Both flags are turned off, so that the
    // projections that judge the walk themselves don't take an unread record for a verified empty
    // one.
    const nothing = { ...walkEventChainText(""), valid: false, anchorValid: false };
    const status = { status: "unreadable", reason: errorMessageOf(error) } as const;
    return { status, walk: nothing, ...found };
  }
}
