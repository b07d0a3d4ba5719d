/*
 * Connects the page's board requests to the modules that read, change, check and repair a board.
 * Most entries pass the input on and leave its checks to the module called. The others add
 * something here: a boundary check before a dispatch, the queue of running merges around a
 * promotion, or a check of the folder before the record is read. Scanning and identities also
 * depend on the requesting window, because boards are known per window. The functions for choosing
 * and scanning a board receive the shell itself and share its state with the folder watch.
 */
import path from "node:path";
import { membersOf, textOrEmpty } from "../../../common/lib/json.js";
import { requireString } from "../../../common/lib/signalText.js";
import { noteToldMerge } from "../../board/acceptance/handMerge.js";
import { promoteLaneBranch } from "../../board/acceptance/mergeLane.js";
import {
  diffReturnedCopy,
  enforceReturnedPacketPolicy,
} from "../../board/acceptance/returnedChanges.js";
import { verifyReturnedPacket } from "../../board/acceptance/verifyReturned.js";
import { appendEvidenceRef } from "../../board/acts/evidenceRefs.js";
import { appendPacketEvent } from "../../board/acts/packetEvents.js";
import { loadContinuityCanon, saveContinuityCanon } from "../../board/continuityCanon.js";
import { dispatchPacketToAgent } from "../../board/dispatch/dispatch.js";
import { walkWithSecondLook } from "../../board/lanes/secondLook.js";
import { createTaskPacket } from "../../board/packets/createTask.js";
import { readProjectTruth } from "../../board/projectTruth.js";
import { readOpsSnapshot } from "../../board/readModel/readOpsSnapshot.js";
import { checkOfBoard } from "../../board/readModel/replacedRecord.js";
import { readTaskSteps } from "../../board/readModel/taskSteps.js";
import { ingestManualAgentReturn } from "../../board/returns/manualReturn.js";
import { readReturnReportBody } from "../../board/returns/returnReport.js";
import { loadWendrelLinks, saveWendrelLinks } from "../../board/wendrelLinks.js";
import { takeAsOwn } from "../../board/whoseBoard.js";
import { lookAtGitFolder } from "../../copies/gitFolderLook.js";
import { assertBoardPathSafe, requireStartedBoard } from "../../record/boardPathSafety.js";
import { diagnoseEventLock } from "../../record/clearLock.js";
import { diagnoseCrashLeftovers } from "../../record/crashDiagnosis.js";
import { repairCrashLeftovers } from "../../record/crashRepair.js";
import { eventPathOf } from "../../record/headRecords.js";
import { resolveRepoIdentities } from "../../repository/repoIdentity.js";
import { enforceDispatchBoundary, syncBoundaryRulesToStore } from "../../runs/autonomyEnforce.js";
import { tidyAfterMerge } from "../../runs/gitTidyAfterMerge.js";
import { runningCheckIn } from "../../verify/verifyWorkspace.js";
import { connectDefaultBoard, pickBoardFolder, scanBoard } from "../boardFolder.js";
import { openReference } from "../openReference.js";
import type { Shell } from "../shell.js";
import type { RequestHandlers } from "./requestHandlers.js";

/** Requests about the board: its folder, its tasks, actions on them, and its record. */
export function boardHandlers(
  shell: Pick<
    Shell,
    "desktop" | "dataFolder" | "knownBoards" | "lastConnectedBoardFolder" | "merges"
  >,
) {
  // These two are taken out once, but lastConnectedBoardFolder must not be: it changes while the
  // handlers live, and a copy would keep the value from the start. That is why the shell object is
  // passed on whole.
  const { dialogs, system } = shell.desktop;
  return {
    "board:pickFolder": () => pickBoardFolder(shell),
    "board:connectDefaultBoard": () => connectDefaultBoard(shell),
    "board:scanFolder": ({ window }, folder, options) => scanBoard(shell, window, folder, options),
    "board:readOpsSnapshot": (_request, board) => readOpsSnapshot(board),
    "board:readTaskSteps": (_request, input) => readTaskSteps(input),
    "board:repoIdentities": ({ window }, input) =>
      resolveRepoIdentities(input, { knownBoards: shell.knownBoards.boardsOf(window) }),

    "board:createTask": (_request, input) => createTaskPacket(input),
    "board:appendPacketEvent": (_request, input) => appendPacketEvent(input),
    "board:appendEvidenceRef": (_request, input) => appendEvidenceRef(input),
    "board:ingestManualAgentReturn": (_request, input) => ingestManualAgentReturn(input),
    "board:readReturnReport": (_request, input) => readReturnReportBody(input),

    async "board:dispatchPacket"(_request, payload) {
      // Has to finish before the dispatch starts. A rule that forbids the handoff makes it throw,
      // and the agent is then not started; without the await, the dispatch would run ahead of the
      // answer.
      await enforceDispatchBoundary(payload, shell.dataFolder);
      return await dispatchPacketToAgent(payload);
    },
    "boundary:sync": (_request, rules) => syncBoundaryRulesToStore(rules, shell.dataFolder),
    "board:verifyWorkspace": (_request, input) => verifyReturnedPacket(input),
    "board:runningCheck": (_request, copy) => runningCheckIn(String(copy ?? "")),
    "board:enforcePolicy": (_request, input) => enforceReturnedPacketPolicy(input),
    "board:lookAtGitFolder": (_request, input) => lookAtGitFolder(input),
    "board:laneDiff": (_request, input) => diffReturnedCopy(input),
    async "board:promoteLane"(_request, input) {
      const { dataFolder } = shell;
      // The promotion runs inside the shell's merges, which hand it the left value, so the
      // application can know of a merge that is under way. Calling promoteLaneBranch directly
      // would bypass that.
      const result = await shell.merges.run((left) =>
        promoteLaneBranch(input, { left, dataFolder }),
      );
      // Tidying follows a completed merge and isn't awaited, so the page gets the result at once.
      // Its failure is dropped on purpose: the merge has already happened, and leftovers don't
      // change its result. An input without a repoPath gives an empty text here and not an
      // exception.
      if (result.merged)
        void tidyAfterMerge(textOrEmpty(membersOf(input).repoPath)).catch(() => {});
      return result;
    },
    "board:takeAsOwn": (_request, parts) => takeAsOwn(parts),
    "board:noteHandMerge": (_request, input) => noteToldMerge(input),

    /** The operator asked for this check, so every record is checked again. */
    async "board:verifyEventChain"(_request, board) {
      // A relative path would be resolved against the working directory of the process, and the
      // check could then report on a different folder from the one the operator meant.
      if (typeof board !== "string" || !path.isAbsolute(board)) {
        throw new Error("verifyEventChain: boardFolderPath must be an absolute path");
      }
      // If the disk was disconnected, a board must not look like a new one.
      await requireStartedBoard(board);
      // With fresh, results of earlier walks aren't relied on. The walk is then handed to
      // checkOfBoard, so the record is judged from this one reading and not from a second one that
      // might differ.
      const walk = await walkWithSecondLook(eventPathOf(board), { fresh: true });
      const { lastWriteUnfinished } = walk;
      // Placed after the spread, so the value from the walk wins if the check has a member of the
      // same name.
      return { ...(await checkOfBoard(board, walk)), lastWriteUnfinished };
    },
    "board:readProjectTruth": (_request, board) => readProjectTruth(String(board ?? "")),
    "board:lockDiagnosis": (_request, board) => diagnoseEventLock(safeBoard(board)),
    "board:crashDiagnosis": (_request, board) => diagnoseCrashLeftovers(safeBoard(board)),
    "board:repairCrashLeftovers": (_request, board) => repairCrashLeftovers(safeBoard(board)),

    "canon:load": (_request, board) => loadContinuityCanon(String(board ?? "")),
    "canon:save": (_request, board, document) => saveContinuityCanon(board, document),
    "wendrel:links:load": (_request, board) => loadWendrelLinks(String(board ?? "")),
    "wendrel:links:save": (_request, board, document) => saveWendrelLinks(board, document),

    "board:openReference": (_request, reference) => openReference(system, reference),
    "board:showItemInFolder"(_request, target) {
      // Anything but text is refused with an error that names the argument. Resolving gives the
      // file manager an absolute path without "..", so "/b/queue/../docs" becomes "/b/docs".
      system.showInFolder(path.resolve(requireString(target, "showItemInFolder: targetPath")));
      return true;
    },
    "board:pickEvidenceFile": () =>
      dialogs.pickPath({ title: "Attach evidence file", button: "Attach", allow: "files" }),
  } satisfies RequestHandlers;
}

/**
 * Used by the diagnosis and repair requests, so that the path is checked before any of them looks
 * at the disk or changes something there.
 */
function safeBoard(board: unknown): string {
  // Null and undefined become an empty text and not the words "null" or "undefined", which could
  // pass for folder names.
  const boardFolderPath = String(board ?? "");
  // Throws if the path isn't acceptable, so the caller's function isn't reached. The text that was
  // checked is also the one returned, with no second conversion in between.
  assertBoardPathSafe(boardFolderPath);
  return boardFolderPath;
}
