/*
 * Builds the bridge through which the page reaches the hosted service from a browser. Credits,
 * synthesis, review and generation go through `signed`, which fixes the token for one call, gives
 * the shared handler its dependencies and afterwards reports an expired session. Context proofs
 * and evidence requests get dependencies of their own. A proxy around the table of operations
 * answers for the names that the table lacks.
 */
import type { HostedDependencies, SignInWords } from "../../../common/hosted/callHosted.js";
import { handleEvidenceRequest } from "../../../common/hosted/evidence.js";
import { handleFleetCredits } from "../../../common/hosted/fleetCredits.js";
import type { PlanningWords } from "../../../common/hosted/fleetGenerate.js";
import {
  handleFleetGenerate,
  handleFleetGenerateApproval,
} from "../../../common/hosted/fleetGenerate.js";
import { handleFleetReview } from "../../../common/hosted/fleetReview.js";
import { handleFleetSynthesize } from "../../../common/hosted/fleetSynth.js";
import { handleVerifyContextProof } from "../../../common/hosted/verifyContextProof.js";
import { isNonBlankText, textsIn } from "../../../common/lib/json.js";
import { EVIDENCE_SERVICE_ADDRESS } from "../../../common/product.js";
import {
  hasWebSession,
  readWebJwt,
  signalWebAuthExpired,
  workGeneration,
} from "../../account/webSession.js";
import type { HostedBridge } from "../../lib/bridge.js";
import { webApiBase } from "../webBuild.js";

/** Replaces the desktop's bridge in a browser: the page calls the hosted service itself. */
export function createWebClient(fetch = globalThis.fetch): HostedBridge {
  const operations: HostedBridge = {
    fleetCredits: () =>
      signed((dependencies) =>
        handleFleetCredits(dependencies, words("Sign in to see the credit meter.")),
      ),
    async fleetSynthesize(input) {
      const answer = await signed((dependencies) =>
        handleFleetSynthesize(input, dependencies, words("Sign in to synthesize.")),
      );
      // Only the text of a validation failure is replaced. Its other members, and all other
      // answers, pass through unchanged.
      const isMalformed = !answer.ok && answer.error === "validation";
      return isMalformed ? { ...answer, message: "synth payload is malformed" } : answer;
    },
    // Blank names are dropped before the handler sees the list: of " ", " OpenAI " and "", only
    // the second is left.
    fleetReview: (input) =>
      signed((dependencies) =>
        handleFleetReview(
          { ...input, providers: textsIn(input.providers).filter(isNonBlankText) },
          dependencies,
          words("Sign in to run hosted reviews without local agent accounts."),
        ),
      ),
    fleetGenerate: (input) =>
      signed((dependencies) => handleFleetGenerate(input, planning(dependencies), GENERATE_WORDS)),
    fleetApproveGenerate: (input) =>
      signed((dependencies) =>
        handleFleetGenerateApproval(input, planning(dependencies), APPROVE_WORDS),
      ),
    verifyContextProof: (path) =>
      handleVerifyContextProof(path, { apiBase: webApiBase, fetch: ownFetch }),
    askEvidenceService: (request) =>
      handleEvidenceRequest(request, {
        address: EVIDENCE_SERVICE_ADDRESS,
        fetch: ownFetch,
        // Read when the handler asks for it, whereas `signed` keeps the token from the start of
        // its call.
        getToken: async () => readWebJwt(),
      }),
    fleetIsAuthConfigured: async () => hasWebSession(),
  };
  // Calls `fetch` as a plain function. The browser's own one throws if it is called as a method of
  // another object, such as the dependencies.
  const ownFetch: typeof globalThis.fetch = (...request) => fetch(...request);

  /** Makes a call with the session token that is stored when it begins. */
  async function signed<Answer extends { ok: boolean; error?: string }>(
    call: (dependencies: HostedDependencies) => Promise<Answer>,
  ): Promise<Answer> {
    const token = readWebJwt();
    // Read right after the token, with no await between them, so both describe the same moment.
    const generation = workGeneration();
    const answer = await call({
      apiBase: webApiBase,
      fetch: ownFetch,
      // Stays the same for the whole call, even if another session is stored while it runs.
      getToken: async () => token,
      // Nobody but the owner of the work may get this answer. He may have signed in again since.
      getSessionGeneration: () => (workGeneration() === generation ? 0 : 1),
      mayRepeat: true,
    });
    // Passes on the token that was rejected, because the stored one may be different by now.
    // Without a token, there was no session to expire.
    if (token && answer.error === "auth_expired") signalWebAuthExpired(token);
    return answer;
  }

  return new Proxy(operations, {
    get(_target, name) {
      // Awaiting an object looks up its `then`. If this returned a function, the bridge would be
      // taken for a promise and the await would fail.
      if (typeof name !== "string" || name === "then") return undefined;
      // Own names only. An inherited one, such as "toString", would otherwise pass for an
      // operation.
      if (Object.hasOwn(operations, name)) return operations[name as keyof HostedBridge];
      // Reading an unsupported name throws nothing. Calling it throws at once, instead of
      // returning a rejected promise.
      return () => {
        throw new WebShellUnsupportedError(name);
      };
    },
  });
}

/** Thrown by every operation that exists only on the desktop. */
class WebShellUnsupportedError extends Error {
  /**
   * The class isn't exported, so code elsewhere can recognise the error by this name.
   */
  override name = "WebShellUnsupportedError";

  constructor(operation: string) {
    super(
      `"${operation}" is not available in the Ostrand web shell (desktop-only, or its cloud equivalent is not wired yet).`,
    );
  }
}

function words(why: string): SignInWords {
  return {
    signedOut: `Ostrand web is not signed in. ${why}`,
    expired: "Ostrand web sign-in was rejected by the backend. Sign in again.",
  };
}

const EXPIRED = "Corvane web sign-in was rejected by the backend. Sign in again.";

const GENERATE_WORDS: PlanningWords = {
  signedOut: "Ostrand web is not signed in. Sign in to run idea-to-build generation.",
  expired: EXPIRED,
  noOwnKey:
    "Browser BYO mode is unavailable. Switch Work mode to Metered, or open the installed app to use an encrypted provider key. Corvane will not silently spend platform credits.",
};

const APPROVE_WORDS: PlanningWords = {
  signedOut: "Corvane web is not signed in.",
  expired: EXPIRED,
  noOwnKey: "Browser BYO mode is unavailable. Nothing was executed.",
  invalidApproval: "Approval requires the pending request and a reason of at least 8 characters.",
};

function planning(dependencies: HostedDependencies) {
  // Turns the number from `signed` into a yes or no: 0 means that the work generation hasn't
  // changed since the call began.
  const isSessionCurrent = () => dependencies.getSessionGeneration() === 0;
  return { ...dependencies, isSessionCurrent, ownKeys: null };
}
