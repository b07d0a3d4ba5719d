/*
 * Follows a hosted review and the comparison with the recorded decisions through the real project
 * store, and replaces only the service at `window.tavrin`. The review puts a message with an
 * artifact into the chat. The id of that message is what `compareWithDecisions` takes, and the
 * findings are then read with `comparedReturn`. Every test gets a new project with one recorded
 * decision.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { expectMessages } from "../../../common/lib/testing/expectMessages.js";
import { addBoundaryRule, clearBoundaryRules } from "../../boundaries/boundaryStore.js";
import { projectsStore } from "../../project/projectsStore.js";
import { reviewSentMessage, withLostAnswer } from "../hostedReview/reviewMessages.js";
import { comparedReturn } from "../state/comparedReturns.js";
import { createTaskPageStore } from "../state/taskPageStore.js";
import { compareWithDecisions } from "./compareWithDecisions.js";
import { runHostedReview } from "./runHostedReview.js";

const DECISION = "Deliveries stay in the database, not in a queue";
const RETURN = "Failed deliveries go to a retry queue, and a worker sends them again.";
/**
 * Both quotes stand word for word in the texts above, which a finding needs to be shown. The
 * reference is filled in before each test, because the decision has no id until it is recorded.
 * The answer is serialized when the service is called, so it contains that id.
 */
const answered = {
  decisionRef: "",
  decisionQuote: "stay in the database, not in a queue",
  returnQuote: "deliveries go to a retry queue",
};
/**
 * A metered wallet passes the check of the balance only while the amount is above zero.
 */
const wallet = { provisioned: true, is_metered: true, available_usd: 1 };
const service = {
  fleetReview: vi.fn(async () => ({
    ok: true,
    response: { synthesizedResponse: RETURN, providersQueried: ["a"] },
  })),
  fleetCredits: vi.fn(async () => ({ ok: true, wallet })),
  fleetCompare: vi.fn(async () => ({
    ok: true,
    response: { synthesizedResponse: JSON.stringify({ contradictions: [answered] }) },
  })),
};

let projectId: string;
beforeEach(() => {
  // Must be in place before a test starts a review or comparison, since the bridge is looked up
  // during the call.
  Object.assign(window, { tavrin: service });
  const { create, appendCanonDecision } = projectsStore.getState();
  ({ id: projectId } = create({ ask: "Retry deliveries", workflow: "build" }));
  answered.decisionRef =
    appendCanonDecision(projectId, {
      decisionText: DECISION,
      alternatives: [],
      origin: "authored",
    }) ?? "";
});
afterEach(() => {
  Reflect.deleteProperty(window, "tavrin");
  clearBoundaryRules();
  // Resets the call counts, so that "called once" refers to a single test.
  vi.clearAllMocks();
});
/**
 * Reads the store at each call, so it also sees a message that was replaced in the meantime.
 */
const last = () => projectsStore.getState().get(projectId)?.chat.at(-1);

test("adds a hosted review to the thread, and can compare it with the decisions", async () => {
  expectMessages("dropped item: returnQuote is not a verbatim quote of the return");
  const page = createTaskPageStore();
  // Two calls at the same time must lead to one request, as only one review runs for a project.
  await Promise.all([runHostedReview(projectId, page), runHostedReview(projectId, page)]);
  expect(service.fleetReview).toHaveBeenCalledOnce();
  const { id = "", ...message } = last() ?? {};
  expect(message).toMatchObject({ pill: { text: "Hosted review ready" }, artifact: { id } });

  // The same holds for comparisons: the second call must not cost a second request.
  await Promise.all([compareWithDecisions(projectId, id), compareWithDecisions(projectId, id)]);
  expect(service.fleetCompare).toHaveBeenCalledOnce();
  expect(comparedReturn(id)).toMatchObject({
    note: "Compared against 1 recorded decision.",
    flags: [{ source: "automated-comparison" }],
    isCompared: false,
  });

  // This wording isn't in the return, so the conflict is counted as unproven and only mentioned in
  // the note.
  const paraphrased = { ...answered, returnQuote: "deliveries are queued and sent again" };
  service.fleetCompare.mockResolvedValueOnce({
    ok: true,
    response: { synthesizedResponse: JSON.stringify({ contradictions: [paraphrased] }) },
  });
  await compareWithDecisions(projectId, id);
  expect(comparedReturn(id)?.note).toMatch(/^Compared against 1 .* Not shown: 1 conflict /);

  // The answer isn't JSON, so no findings can be taken from it.
  service.fleetCompare.mockResolvedValueOnce({
    ok: true,
    response: { synthesizedResponse: "Sound." },
  });
  await compareWithDecisions(projectId, id);
  expect(comparedReturn(id)?.note).toBe("Not compared. The answer couldn't be read.");

  // The empty balance ends the comparison before the service is asked.
  service.fleetCredits.mockResolvedValueOnce({ ok: true, wallet: { ...wallet, available_usd: 0 } });
  await compareWithDecisions(projectId, id);
  expect(comparedReturn(id)?.note).toBe("Not compared. Your prepaid balance is empty.");
  // The three are the first comparison, the paraphrased quote and the unreadable answer. The one
  // with the empty balance adds none.
  expect(service.fleetCompare).toHaveBeenCalledTimes(3);
});

test("shows a running review in the thread, and replaces it with the answer", async () => {
  const { get } = projectsStore.getState();
  const chat = () => get(projectId)?.chat ?? [];
  const before = chat().length;
  // The waiting message can only be checked from inside the call, because the answer replaces it
  // afterwards.
  service.fleetReview.mockImplementationOnce(async () => {
    expect(last()).toMatchObject({ awaitsAnswer: true, pill: { text: "Under review" } });
    // Makes 4,000,000 characters, of which the message keeps the first 200,000.
    const response = { synthesizedResponse: "long ".repeat(800_000), providersQueried: [] };
    return { ok: true, response };
  });
  await runHostedReview(projectId, createTaskPageStore());
  // One more message than before, not two: the answer took the place of the waiting message.
  expect(chat()).toHaveLength(before + 1);
  expect(last()?.body).toHaveLength(200_000);
  expect(last()?.artifact?.rest).toContain("the first 200,000 characters");

  const sent = reviewSentMessage(projectId, new Date());
  // `toBe` demands the same object, so with `true` the message isn't even copied.
  expect(withLostAnswer(sent, true)).toBe(sent);
  expect(withLostAnswer(sent, false).body).toMatch(/^No answer arrived; it may have been/);
});

test("sends nothing to the service if a rule forbids it, and says so in the thread", async () => {
  // The rule names no single project, yet must hold for the one just created.
  addBoundaryRule({ agent: "*", kind: "hosted-review", projectId: "*", verb: "never" });
  await runHostedReview(projectId, createTaskPageStore());
  expect(service.fleetReview).not.toHaveBeenCalled();
  expect(last()).toMatchObject({
    label: "Ostrand · held by your boundary",
    body: expect.stringContaining("Ostrand did not dispatch a hosted review"),
  });
});
