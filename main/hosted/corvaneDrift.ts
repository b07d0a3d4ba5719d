/**
 * Asks a model of another company to compare an agent's return with the recorded decisions. Only a
 * valid answer of an independent referee counts; anything else means "could not check".
 */

import {
  type AccountFetchResponse,
  accountResponseMessage,
  fetchAccountJson,
  jsonPost,
} from "../../common/account/accountFetch.js";
import {
  modelVendorLabel,
  normalizeModelVendors,
  REFEREE_NOT_INDEPENDENT_MESSAGE,
  REFEREE_POOL,
} from "../../common/agents/agentVendors.js";
import { MAX_ANSWER_BYTES, MODEL_TIMEOUT_MS } from "../../common/hosted/callHosted.js";
import {
  isServiceFailure,
  wasPerhapsCharged,
  withChargeNote,
} from "../../common/hosted/charges.js";
import { NO_HOSTED_SERVICE_MESSAGE } from "../../common/hosted/hosted.js";
import { paymentRequired } from "../../common/hosted/prepaidBalanceCopy.js";
import {
  type Contradiction,
  type DriftCompareFailure,
  type DriftCompareResult,
  quoteFrom,
} from "../../common/hosted/referee.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  trimmedText,
} from "../../common/lib/json.js";
import { removedPassages, withoutSecrets } from "../../common/lib/redaction.js";
import { plainLine, serviceWords } from "../../common/lib/serviceWords.js";
import { isSet } from "../../common/product.js";
import { runWithAccountRefresh } from "../account/accountAuthRetry.js";
import type { Account } from "../account/accountState.js";
import { accountRefreshDependencies } from "../account/tokenRefresh.js";

const MAX_REFEREE_COMPANY_LENGTH = 64;
const MAX_REFEREE_MODEL_LENGTH = 512;
const MAX_CONTRADICTION_FIELD_LENGTH = 16_384;
/** The service's error text for a company whose agents its referee can't judge. */
const VENDOR_NOT_SUPPORTED = "primary_vendor is not supported";
const INVALID_REQUEST_MESSAGE = "Invalid drift-compare request.";

export async function runCorvaneDriftCompare(
  account: Account,
  request: unknown,
): Promise<DriftCompareResult> {
  if (!isJsonObject(request)) return failure("invalid_request", INVALID_REQUEST_MESSAGE);
  const { apiBase, fetch } = account;
  if (!isSet(apiBase)) return failure("could_not_check", NO_HOSTED_SERVICE_MESSAGE);
  const { primaryVendor, avoidVendors } = request;
  // The agent's own company is always excluded, whatever the list says.
  const avoided = normalizeModelVendors([
    primaryVendor,
    ...(Array.isArray(avoidVendors) ? avoidVendors : []),
  ]);
  const body = withoutSecrets(requestBody(request));
  let token = "";
  try {
    const outcome = await runWithAccountRefresh(
      accountRefreshDependencies(account),
      (accountToken) => {
        token = accountToken;
        return fetchAccountJson(
          `${apiBase}/v1/corvane/drift-compare`,
          jsonPost(body, { "X-JWT-Token": token }),
          { timeoutMs: MODEL_TIMEOUT_MS, maxBytes: MAX_ANSWER_BYTES, secrets: [token], fetch },
        );
      },
      ({ status }) => status === 401,
    );
    if (outcome.ok) {
      const asked = {
        primaryVendor: String(primaryVendor ?? ""),
        avoided,
        said: String(body.agent_return ?? ""),
        passagesRemoved: removedPassages(JSON.stringify([body.agent_return, body.decisions])),
      };
      return readAnswer(outcome.value, asked, token);
    }
    const refusal = NO_SESSION[outcome.error];
    // The account changed before the answer arrived.
    const isLost = outcome.error === "superseded" && token !== "";
    return isLost ? answerLost("expired", ACCOUNT_CHANGED) : refusal;
  } catch (error) {
    const message = `Could not reach drift compare: ${errorMessageOf(error)}`;
    return wasPerhapsCharged(error) ? answerLost("network", message) : failure("network", message);
  }
}

function requestBody(request: JsonObject): JsonObject {
  const { primaryVendor, avoidVendors, decisions, agentReturn, origin } = request;
  const avoid = normalizeModelVendors(avoidVendors);
  return {
    primary_vendor: primaryVendor,
    ...(avoid.length > 0 && { avoid_vendors: avoid }),
    decisions,
    agent_return: agentReturn,
    origin: origin === "auto" ? "auto" : "manual",
  };
}

const ACCOUNT_CHANGED = "The Ostrand account changed while drift compare was running.";
const NO_SESSION = {
  signed_out: failure("no_licence", "Sign in to Ostrand to run a check."),
  superseded: failure("expired", `${ACCOUNT_CHANGED} Try again.`),
  refresh_failed: failure("expired", "Your Ostrand session expired. Sign in again."),
};

interface Asked {
  primaryVendor: string;
  avoided: readonly string[];
  /** The agent's words, as they were sent. */
  said: string;
  /** From the decisions too, since an earlier return can stand in their place. */
  passagesRemoved: number;
}

function readAnswer(answer: AccountFetchResponse, asked: Asked, token: string): DriftCompareResult {
  const { status, data } = answer;
  const { primaryVendor } = asked;
  const messageOr = (fallback: string) => accountResponseMessage(answer, fallback, [token]);
  if (status === 200 && data?.checked === true) {
    const result = parseCheckedResult(data, asked);
    if (result === "not_independent") {
      return {
        ...failure("could_not_check", REFEREE_NOT_INDEPENDENT_MESSAGE),
        code: "referee_not_independent",
      };
    }
    if (result) return result;
  }
  if (status === 400) {
    const words = typeof data?.message === "string" ? data.message.toLowerCase() : "";
    if (!words.includes(VENDOR_NOT_SUPPORTED)) {
      return failure("invalid_request", messageOr(INVALID_REQUEST_MESSAGE));
    }
    const company = modelVendorLabel(primaryVendor.trim().toLowerCase());
    return {
      ...failure(
        "invalid_request",
        `The referee service can’t check an agent that runs on ${company} yet. Nothing was checked.`,
      ),
      code: "vendor_not_supported",
    };
  }
  if (status === 402) {
    return failure("could_not_check", serviceWords(paymentRequired(data?.detail).message, [token]));
  }
  const message = messageOr(`Drift compare could not run (HTTP ${status}).`);
  // Either the referee did its work but the answer can't be read, or something else answered.
  const isUnreadable = status === 200 && data?.checked !== false;
  return isUnreadable || isServiceFailure(status)
    ? answerLost("could_not_check", message)
    : failure("could_not_check", message);
}

/** Undefined when any part of the answer is invalid: partial results aren't used. */
function parseCheckedResult(
  answer: JsonObject,
  { primaryVendor, avoided, said, passagesRemoved }: Asked,
): DriftCompareResult | "not_independent" | undefined {
  if (!Array.isArray(answer.contradictions)) return undefined;
  const company = boundedText(answer.referee_vendor, MAX_REFEREE_COMPANY_LENGTH)?.toLowerCase();
  const refereeVendor = REFEREE_POOL.find((known) => known === company);
  if (!refereeVendor) return undefined;
  if (refereeVendor === primaryVendor.trim().toLowerCase() || avoided.includes(refereeVendor)) {
    return "not_independent";
  }
  const refereeModel = boundedText(answer.referee_model, MAX_REFEREE_MODEL_LENGTH);
  const contradictions = answer.contradictions.map((item) => contradictionOf(item, said));
  const read = contradictions.filter((contradiction) => contradiction !== undefined);
  if (!refereeModel || read.length < contradictions.length) return undefined;
  const { seals } = answer;
  return {
    ok: true,
    contradictions: read,
    refereeVendor,
    refereeModel,
    seals: typeof seals === "number" && seals >= 0 ? seals : null,
    passagesRemoved,
  };
}

function contradictionOf(item: JsonValue, said: string): Contradiction | undefined {
  if (!isJsonObject(item)) return undefined;
  const text = (value: unknown) => boundedText(value, MAX_CONTRADICTION_FIELD_LENGTH);
  const claim = text(item.claim);
  const agent = text(item.agent_side);
  const referee = text(item.referee_side);
  if (!claim || !agent || !referee) return undefined;
  const quote = quoteFrom(said, agent);
  return { claim, agent_side: agent, ...(quote && { quote }), referee_side: referee };
}

function boundedText(value: unknown, maxLength: number): string | undefined {
  const text = trimmedText(value);
  return text && text.length <= maxLength ? plainLine(text) : undefined;
}

function answerLost(error: DriftCompareFailure["error"], message: string): DriftCompareFailure {
  return { ...failure(error, withChargeNote(message)), code: "answer_lost" };
}

function failure(error: DriftCompareFailure["error"], message: string): DriftCompareFailure {
  return { ok: false, error, message };
}
