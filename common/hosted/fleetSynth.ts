/*
 * Checks the agents' responses to a broadcast and posts them for synthesis. `synthesisBody`
 * returns either the body or a sentence about a problem, and the sentence ends the operation
 * before a token is read. A valid body goes to `callHosted`, which handles sign-in, errors and the
 * charge note.
 */
import { isJsonObject, isNonEmptyText, type JsonObject, type JsonValue } from "../lib/json.js";
import {
  callHosted,
  type HostedDependencies,
  type SignInWords,
  validationFailure,
} from "./callHosted.js";
import type { HostedResult } from "./hosted.js";

export const SYNTHESIZE_PATH = "/v1/tavrin/synthesize";

const DESKTOP_WORDS: SignInWords = {
  signedOut:
    "Ostrand cloud is not signed in. Local installed-agent bridges still work; open Settings only if you want hosted synthesis.",
  expired:
    "Ostrand cloud sign-in was rejected by the backend. Open Settings and sign in again, or keep using local installed-agent bridges.",
};

/**
 * Has the service combine the agents' responses to a broadcast into one answer, which is returned
 * as it is.
 */
export async function handleFleetSynthesize(
  input: unknown,
  dependencies: HostedDependencies,
  words = DESKTOP_WORDS,
): Promise<HostedResult<{ response: JsonValue }>> {
  const body = synthesisBody(input);
  if (typeof body === "string") return validationFailure(body);
  return callHosted(
    {
      path: SYNTHESIZE_PATH,
      body,
      ...words,
      unreachable: "Network error calling synthesize",
      read: (response) => ({ ok: true, response }),
    },
    dependencies,
  );
}

/** The validated fields of the request, or a sentence about an invalid one. */
function synthesisBody(input: unknown): JsonObject | string {
  if (!isJsonObject(input)) return "input must be an object";
  const { broadcastId, missionId, auditNature, agentResponses } = input;
  const texts = { broadcastId, missionId, auditNature };
  // The entries keep the order written above, so if `broadcastId` and `auditNature` are both
  // blank, the message names `broadcastId`.
  const missing = Object.entries(texts).find(([, value]) => !isNonEmptyText(value));
  if (missing) return `${missing[0]} must be a non-empty string`;
  if (!Array.isArray(agentResponses)) return "agentResponses must be an array";
  const responses: JsonObject[] = [];
  for (const [index, response] of agentResponses.entries()) {
    const at = `agentResponses[${index}]`;
    if (!isJsonObject(response)) return `${at} must be an object`;
    const { agentId, body, findings } = response;
    if (!isNonEmptyText(agentId)) return `${at}.agentId must be a non-empty string`;
    // Unlike `agentId`, the body may be empty.
    if (typeof body !== "string") return `${at}.body must be a string`;
    if (findings !== undefined && !Array.isArray(findings)) {
      return `${at}.findings must be an array if present`;
    }
    // The whole object is kept, including fields that aren't checked here.
    responses.push(response);
  }
  // At the top level only these four fields are passed on, and others in the input are dropped.
  return { ...texts, agentResponses: responses };
}
