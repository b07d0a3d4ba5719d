/*
 * Answers requests about disputes, missions, signed acceptances, orchestration plans, evidence
 * packs and the write-through of decisions. Requests that work on the board's files go directly to
 * the authority modules with the page's input. Those that need the account have their dependencies
 * put together here, per request. This keeps the authority modules free of the shell: they receive
 * a fetch, an API base or a folder, and not the whole application.
 */
import { accountRefreshDependencies, withAuthRefreshRetry } from "../../account/tokenRefresh.js";
import {
  readDependencyReleaseForIpc,
  signOperatorAcceptance,
} from "../../authority/acceptanceSigning.js";
import { readAuthoritySnapshot } from "../../authority/authoritySources.js";
import {
  fileDispute,
  fileOperatorOverride,
  resolveDisputeOnDisk,
} from "../../authority/disputes.js";
import { exportEvidence } from "../../authority/evidenceExport.js";
import {
  appendMissionEvent,
  generateMissionId,
  listMissions,
  loadMission,
  loadMostRecentMission,
} from "../../authority/missionStore.js";
import {
  createOrchestrationPlanForIpc,
  readOrchestrationStatusForIpc,
  recordOrchestrationAttemptForIpc,
} from "../../authority/orchestrationFlow.js";
import { recordDecisionWriteThrough } from "../../authority/tavrinWriteThrough.js";
import { hostedDependencies } from "../../hosted/hostedDependencies.js";
import type { Shell } from "../shell.js";
import type { RequestHandlers } from "./requestHandlers.js";

/**
 * Narrower than the shell, so a caller such as a test can provide an account, a folder and the
 * desktop's facts without windows or dialogs.
 */
interface AuthorityShell extends Pick<Shell, "account" | "dataFolder"> {
  desktop: Pick<Shell["desktop"], "facts">;
}

/** Requests about disputes and rulings, project logs, and packs that others can check. */
export function authorityHandlers({ account, dataFolder, desktop }: AuthorityShell) {
  // The mission requests that take a bare board turn it into text first. Null and undefined become
  // an empty string, because String(null) alone would give the word "null" and be taken for a
  // folder name.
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

    "board:signAcceptance"(_request, input) {
      // Read when the request comes, so the signing uses the values that the account has at that
      // moment.
      const { apiBase, fetch } = account;
      // The order matters: apiBase and fetch follow the spread, so the account's own values win
      // over members of the same name among the refresh dependencies.
      const dependencies = { ...accountRefreshDependencies(account), apiBase, fetch };
      return signOperatorAcceptance(input, dependencies);
    },
    "board:readDependencyRelease": (_request, input) => readDependencyReleaseForIpc(input),

    "orchestration:createPlan": (_request, input) => createOrchestrationPlanForIpc(input),
    "orchestration:recordAttempt": (_request, input) => recordOrchestrationAttemptForIpc(input),
    "orchestration:status": (_request, input) => readOrchestrationStatusForIpc(input),

    "evidence:export": (_request, input) =>
      exportEvidence(input, { account, dataFolder, facts: desktop.facts }),
    "tavrin:decision-write-through"(_request, input) {
      // Made outside the callback below, so if the callback is run again after a token refresh, it
      // gets the same retryScratch object and can see what the first run left there. It starts
      // empty with each request, so nothing carries over to the next decision.
      const dependencies = { ...hostedDependencies(account), dataFolder, retryScratch: {} };
      return withAuthRefreshRetry(account, () => recordDecisionWriteThrough(input, dependencies));
    },
  } satisfies RequestHandlers;
}
