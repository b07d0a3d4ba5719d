import { jsonPost } from "../../../common/account/accountFetch.js";
import { type HostedDependencies, MODEL_TIMEOUT_MS } from "../../../common/hosted/callHosted.js";
import { isServiceFailure, withChargeNote } from "../../../common/hosted/charges.js";
import { SYNTHESIZE_PATH } from "../../../common/hosted/fleetSynth.js";
import { NO_HOSTED_SERVICE_MESSAGE } from "../../../common/hosted/hosted.js";
import { paymentRequired } from "../../../common/hosted/prepaidBalanceCopy.js";
import { boundedFetch } from "../../../common/lib/boundedFetch.js";
import { isJsonObject, membersOf, parseJson } from "../../../common/lib/json.js";
import { withoutSecrets } from "../../../common/lib/redaction.js";
import { serviceWords } from "../../../common/lib/serviceWords.js";
import { isSet } from "../../../common/product.js";
import type { AuditProvider } from "./agentAudit.js";

const MAX_ANSWER_BYTES = 1024 * 1024;

/**
 * Reaches the auditing agent through the hosted service. An expired sign-in isn't renewed for this.
 */
export function buildDefaultAuditProvider({
  apiBase,
  fetch,
  getToken,
}: HostedDependencies): AuditProvider {
  return async (request, prompt) => {
    if (!isSet(apiBase)) return failure("not_configured", NO_HOSTED_SERVICE_MESSAGE);
    const token = await getToken();
    if (!token) {
      return failure(
        "auth_missing",
        "Ostrand cloud is not signed in. Local installed-agent bridges still work; open Settings only if you want hosted synthesis.",
      );
    }
    const { missionId, transmissionId, projectId, targetAgent, sourceResponseId } = request;
    const body = {
      missionId,
      transmissionId: `audit-${transmissionId}`,
      tenantId: "quellan",
      mission: prompt,
      targets: [request.auditorAgent],
      meta: { kind: "auto_audit", projectId, targetAgent, sourceResponseId },
    };
    const answer = await boundedFetch(
      apiBase + SYNTHESIZE_PATH,
      jsonPost(withoutSecrets(body), { "X-JWT-Token": token }),
      { timeoutMs: MODEL_TIMEOUT_MS, maxBytes: MAX_ANSWER_BYTES, secrets: [token], fetch },
    );
    if (!answer.answered) {
      const message = `Could not reach synth backend: ${answer.message}`;
      return failure("transport_error", answer.wasSent ? withChargeNote(message) : message);
    }
    const { status, text } = answer;
    const json = parseJson(text);
    if (status === 401) {
      return failure(
        "auth_expired",
        "Ostrand cloud sign-in was rejected by the backend. Open Settings and sign in again, or keep using local installed-agent bridges.",
      );
    }
    if (status === 402) {
      return httpError(paymentRequired(membersOf(json).detail).message, token);
    }
    if (!answer.ok) {
      const isFailure = isServiceFailure(status);
      // A gateway answers with a whole page.
      const said = text && (json !== undefined || !isFailure) ? `: ${text}` : "";
      const message = `Synth backend returned HTTP ${status}${said}`;
      return httpError(isFailure ? withChargeNote(message) : message, token);
    }
    if (json === undefined) {
      const reason = answer.tooLong ? "it is too long" : "it can't be read";
      return httpError(withChargeNote(`Synth response was not valid JSON: ${reason}`), token);
    }
    if (!isJsonObject(json)) return httpError("Synth response envelope was not an object", token);
    const said = [json.body, json.text].find((value) => typeof value === "string");
    return { ok: true, rawBody: said ?? JSON.stringify(json) };
  };
}

function httpError(message: string, token: string) {
  return failure("http_error", serviceWords(message, [token]));
}

function failure(error: string, message: string) {
  return { ok: false, error, message } as const;
}
