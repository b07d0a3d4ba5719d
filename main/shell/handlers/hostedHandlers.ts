/*
 * Connects the page's channels for hosted work, such as fleet calls, evidence, teams and usage
 * events, to the functions that carry them out. The shared dependencies, the analytics transport
 * and the reconcile lookups are put together once, when the handlers are built, and each request
 * then uses them. Calls that need the renewal are handed to `withAuthRefreshRetry` as a function,
 * since a promise already started couldn't be run a second time. The other handlers pass on
 * `account` or the dependencies directly.
 */
import { handleEvidenceRequest } from "../../../common/hosted/evidence.js";
import { handleFleetCredits } from "../../../common/hosted/fleetCredits.js";
import {
  handleFleetGenerate,
  handleFleetGenerateApproval,
} from "../../../common/hosted/fleetGenerate.js";
import { handleFleetReview } from "../../../common/hosted/fleetReview.js";
import { handleFleetSynthesize } from "../../../common/hosted/fleetSynth.js";
import type { AnalyticsSendAnswer } from "../../../common/hosted/usageEvents.js";
import { handleVerifyContextProof } from "../../../common/hosted/verifyContextProof.js";
import { EVIDENCE_SERVICE_ADDRESS } from "../../../common/product.js";
import { getProviderKeys } from "../../account/operatorProviderKeys.js";
import { withAuthRefreshRetry } from "../../account/tokenRefresh.js";
import { nominateAcceptedTask } from "../../authority/arbitratorFlow.js";
import { diffReturnedCopy } from "../../board/acceptance/returnedChanges.js";
import { analyticsTransport, sendAnalytics } from "../../hosted/analyticsSend.js";
import { runCorvaneDriftCompare } from "../../hosted/corvaneDrift.js";
import { handleFleetCompare } from "../../hosted/fleetCompare.js";
import { hostedDependencies } from "../../hosted/hostedDependencies.js";
import { handleReconcile } from "../../hosted/reconcile.js";
import { generateDependencies } from "../../hosted/roadmap/generateDependencies.js";
import { requestArbitrator } from "../../hosted/workspaces/arbitratorClient.js";
import { requestTeam } from "../../hosted/workspaces/teamClient.js";
import type { Shell } from "../shell.js";
import { readLaneNarrative, readNewestVerify } from "./reconcileLookups.js";
import type { RequestHandlers } from "./requestHandlers.js";

/**
 * Narrowed to the parts used here, so a caller can supply these without building a whole shell.
 */
interface HostedShell extends Pick<Shell, "account" | "dataFolder"> {
  desktop: Pick<Shell["desktop"], "secrets">;
  launch: Pick<Shell["launch"], "outsideBase">;
}

/**
 * Requests to outside services. If the sign-in has expired, it is renewed and the call repeated
 * once.
 */
export function hostedHandlers({
  account,
  dataFolder,
  desktop,
  launch: { outsideBase },
}: HostedShell) {
  const dependencies = hostedDependencies(account);
  // Decided once for the life of these handlers. It can be null, and `analytics:ready` then
  // answers false.
  const analytics = analyticsTransport(outsideBase);
  const { secrets } = desktop;
  const planning = {
    outsideBase,
    // A function, so the keys aren't read when the handlers are built but when the planning code
    // asks for them.
    getProviderKeys: () => getProviderKeys({ dataFolder, secrets }),
  };
  // Adds the local side of the comparison to the hosted dependencies: the agent's account, the
  // changes in its copy and the newest verification. The narrative lookup throws if a named report
  // can't be read.
  const reconcile = {
    ...dependencies,
    readNarrative: readLaneNarrative,
    computeLaneDiff: diffReturnedCopy,
    readVerifyRecord: readNewestVerify,
  };
  return {
    "fleet:credits": () => withAuthRefreshRetry(account, () => handleFleetCredits(dependencies)),
    "fleet:synthesize": (_request, input) =>
      withAuthRefreshRetry(account, () => handleFleetSynthesize(input, dependencies)),
    "fleet:generate"(_request, input) {
      // Made for each request but outside the repeated function, so both attempts of one request
      // work with the same dependencies.
      const own = generateDependencies(account, planning);
      return withAuthRefreshRetry(account, () => handleFleetGenerate(input, own));
    },
    "fleet:approveGenerate"(_request, input) {
      // Approval also builds its own dependencies and doesn't take over the object made for
      // `fleet:generate`.
      const own = generateDependencies(account, planning);
      return withAuthRefreshRetry(account, () => handleFleetGenerateApproval(input, own));
    },
    "fleet:review": (_request, input) =>
      withAuthRefreshRetry(account, () => handleFleetReview(input, dependencies)),
    "fleet:compare": (_request, input) =>
      withAuthRefreshRetry(account, () => handleFleetCompare(input, dependencies)),
    "fleet:verifyContextProof": (_request, verifyUrl) =>
      handleVerifyContextProof(verifyUrl, dependencies),
    "evidence:ask": (_request, request) =>
      handleEvidenceRequest(request, { ...dependencies, address: EVIDENCE_SERVICE_ADDRESS }),
    "corvane:driftCompare": (_request, request) => runCorvaneDriftCompare(account, request),
    "board:reconcileLane": (_request, input) =>
      withAuthRefreshRetry(account, () => handleReconcile(input, reconcile)),
    "team:request": (_request, request) => requestTeam(account, request),
    "arbitrator:request": (_request, request) => requestArbitrator(account, request),
    "arbitrator:nominateAcceptedTask": (_request, input) => nominateAcceptedTask(account, input),

    "analytics:ready": () => analytics !== null,
    async "analytics:send"(_request, batch): Promise<AnalyticsSendAnswer> {
      // `detail` is held back from the page, and the remaining fields are the answer. The
      // transport may be null here, because nothing stops a page from sending without asking
      // `analytics:ready` first.
      const { detail, ...answer } = await sendAnalytics(batch, analytics);
      return answer;
    },
  } satisfies RequestHandlers;
}
