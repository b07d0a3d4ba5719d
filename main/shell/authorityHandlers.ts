/*
 * Connects request names to the functions that read and write disputes, missions and evidence. The
 * handlers keep no state and ignore the request object; apart from the mission id, each passes its
 * one argument on and returns the function's result.
 */
import { readAuthoritySnapshot } from "../authority/authoritySources.js";
import { fileDispute, fileOperatorOverride, resolveDisputeOnDisk } from "../authority/disputes.js";
import { exportEvidence } from "../authority/evidenceExport.js";
import {
  appendMissionEvent,
  generateMissionId,
  listMissions,
  loadMission,
  loadMostRecentMission,
} from "../authority/missionStore.js";
import type { RequestHandlers } from "./requestHandlers.js";
import type { Shell } from "./shell.js";

/**
 * Only the facts of the desktop are required, so a caller needs no complete shell. They are used
 * for the evidence export.
 */
interface AuthorityShell {
  desktop: Pick<Shell["desktop"], "facts">;
}

/** Disputes and rulings, the logs of the operator's projects, and what others can check of them. */
export function authorityHandlers({ desktop }: AuthorityShell): RequestHandlers {
  // Where a mission request names a board, null or undefined becomes an empty string and other
  // values are turned into text.
  return {
    "authority:readSnapshot": (_request, board) => readAuthoritySnapshot(board),
    "authority:fileDispute": (_request, input) => fileDispute(input),
    "authority:resolveDispute": (_request, input) => resolveDisputeOnDisk(input),
    "authority:fileOperatorOverride": (_request, input) => fileOperatorOverride(input),

    "mission:appendEvent": (_request, input) => appendMissionEvent(input),
    "mission:loadMostRecent": (_request, board) => loadMostRecentMission(String(board ?? "")),
    "mission:list": (_request, board) => listMissions(String(board ?? "")),
    "mission:load": (_request, input) => loadMission(input),
    "mission:generateId": () => generateMissionId(),

    "evidence:export": (_request, input) => exportEvidence(input, desktop),
  };
}
