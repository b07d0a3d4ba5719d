/*
 * Answers hosted calls from memory on top of the test account service. A request's path is looked
 * up in a table of model calls: a field that isn't listed there gives a 400, and an accepted call
 * is noted as paid before it is answered. Answers set by a test are read at each request, so they
 * can change while the service runs. A path with no answer in either place gives undefined.
 */
import type { JsonObject, JsonValue } from "../../../common/lib/json.js";
import type {
  AccountService,
  ReceivedRequest,
  ServiceAnswer,
} from "../../account/testing/accountService.js";
import { openTestAccount, type TestAccount } from "../../account/testing/testAccount.js";

export interface HostedService {
  account: AccountService;
  /** The requests that would have cost money, by path. */
  paid: string[];
  /** Replaces the service's usual answer to a path. */
  answers: Map<string, JsonValue>;
}

/** Paths that call a model, with the fields that their requests may have. */
const MODEL_CALLS: Readonly<Record<string, { fields: readonly string[]; answer: JsonObject }>> = {
  "/v1/corvane/drift-compare": {
    fields: ["primary_vendor", "avoid_vendors", "decisions", "agent_return", "origin"],
    answer: {
      checked: true,
      referee_vendor: "google",
      referee_model: "referee-1",
      contradictions: [],
      seals: 2,
    },
  },
  "/v1/veldrum/reconcile": {
    fields: ["claims", "evidence", "allow_llm"],
    answer: { method: "llm-nli", note: "", divergences: [] },
  },
  "/v1/veldrum/synthesize": {
    fields: [
      "prompt",
      "providers",
      "system_prompt",
      "synthesis_strategy",
      "validate_citations",
      "include_attachments_in_context",
      "attachments",
    ],
    answer: { synthesized_response: "Sound.", request_id: "r-1" },
  },
  "/v1/tavrin/synthesize": {
    fields: [
      "broadcastId",
      "missionId",
      "auditNature",
      "agentResponses",
      // Sent by automatic audits.
      "transmissionId",
      "tenantId",
      "mission",
      "targets",
      "meta",
    ],
    answer: { summary: "Agreed." },
  },
};

/** A signed-in account, and a service that answers hosted calls and refuses unknown ones. */
export async function openHostedAccount(): Promise<TestAccount & { hosted: HostedService }> {
  const test = await openTestAccount();
  await test.signIn();
  return { ...test, hosted: playHosted(test.service) };
}

/**
 * Replaces both handlers of the account service, so it must run before the players that wrap them,
 * or their routes would be lost.
 */
export function playHosted(account: AccountService): HostedService {
  const hosted: HostedService = { account, paid: [], answers: new Map() };
  account.hosted = (request) => answerTo(request, hosted);
  account.outside = ({ path }) => {
    // The "ok" for Slack paths is the exact body that the Slack sender takes as proof of delivery.
    if (path === "/analytics/track") return { status: 200, text: "1" };
    return path.startsWith("/slack/services/") ? { status: 200, text: "ok" } : undefined;
  };
  return hosted;
}

function answerTo(
  { path, body }: ReceivedRequest,
  { paid, answers }: HostedService,
): ServiceAnswer | undefined {
  const call = MODEL_CALLS[path];
  // Finds the first field that isn't listed; missing fields aren't reported. Such a request
  // returns before `paid` is touched.
  const unknown = call && Object.keys(body).find((field) => !call.fields.includes(field));
  if (unknown) return { status: 400, body: { detail: `${unknown} isn't known.` } };
  if (call) paid.push(path);
  // An answer set by a test comes before the table's and also works for paths that call no model.
  // A null set there falls back to the table.
  const answer = answers.get(path) ?? call?.answer;
  return answer === undefined ? undefined : { status: 200, body: answer };
}
