/*
 * Runs `refereeEscalations` against a mocked bridge and checks three traces: the messages in the
 * project's thread, the outcomes appended to the record, and the day's count in localStorage.
 * `escalate` creates a new project for each call, while consent, count and boundary rules are
 * shared by all tests. The setup before each test resets consent and count but not the rules, so
 * tests that add a rule remove it themselves.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { DriftCompareResult } from "../../../common/hosted/referee.js";
import { registerBoundaryConfirmHost } from "../../boundaries/boundaryConfirm.js";
import { addBoundaryRule, clearBoundaryRules } from "../../boundaries/boundaryStore.js";
import { projectsStore } from "../../project/projectsStore.js";
import { refereeEscalations } from "./autoReferee.js";
import { answerRefereePermission, autoRefereeConsent } from "./autoRefereeConsent.js";
import { refereeDayBook, refereeToday } from "./refereeDailyLimit.js";

const flag = {
  contradictedDecisionId: "a",
  decisionText: "Keep it small",
  recordedAt: "",
  evidence: { decisionQuote: "", returnQuote: "" },
  explanation: "",
  source: "deterministic" as const,
};
const driftCompare = vi.fn<() => Promise<DriftCompareResult>>();
const appendAutoReferee = vi.fn().mockResolvedValue({ ok: true, alreadyRecorded: false });

beforeEach(() => {
  // Forgets the calls but keeps the implementations, so `appendAutoReferee` still resolves to a
  // success.
  vi.clearAllMocks();
  localStorage.clear();
  // Writes a count of zero for today, which the comparisons with `spent(0)` rely on.
  refereeDayBook.book(refereeToday(), 0);
  autoRefereeConsent.setState({ paused: null });
  answerRefereePermission(true);
  vi.stubGlobal("tavrin", { hasHostedService: true });
});

/**
 * Simulates that each of these agents went against a decision a second time. Returns the thread's
 * messages.
 */
async function escalate(laneIds: readonly string[]): Promise<(string | undefined)[]> {
  const { create, get } = projectsStore.getState();
  const { id: projectId } = create({ ask: "Ship", workflow: "build" });
  const lanes = laneIds.map((laneId) => ({ laneId, signalId: `s-${laneId}`, taskId: "TASK-1" }));
  await refereeEscalations({
    projectId,
    boardFolderPath: "/board",
    results: lanes.map(({ laneId: agentId, ...result }) => ({
      ...{ ...result, agentId, returnBody: "Done.", flags: [flag] },
    })),
    escalations: lanes.map((lane) => ({ ...lane, kind: "escalate", flag })),
    ops: { agents: [], autoReferees: [] },
    agentLabel: (agent) => agent,
    bridge: {
      driftCompare,
      appendAutoReferee,
      authStatus: vi.fn().mockResolvedValue({ signedIn: true }),
    },
  });
  // Messages without a pill are dropped, so the expected lists contain pill texts only.
  return get(projectId)?.chat.flatMap(({ pill }) => pill?.text ?? []) ?? [];
}
const spentToday = () => localStorage.getItem("cv-auto-referee-daily");
/**
 * Compared as a raw string, so the order of the keys matters too.
 */
const spent = (count: number) => JSON.stringify({ day: refereeToday(), spent: count });
const refusal = (message: string, changes: object = {}): DriftCompareResult => ({
  ...{ ok: false, error: "could_not_check", message },
  ...changes,
});

test("doesn't pay for agents that the service can't check, or ask again about them", async () => {
  driftCompare.mockResolvedValue(refusal("No.", { code: "vendor_not_supported" }));
  expect(await escalate(["codex"])).toEqual(["Referee skipped"]);
  expect(await escalate(["codex", "mystery"])).toEqual(["Referee skipped", "Referee skipped"]);
  // One call for three lanes: the first run asks about codex, and in the second neither codex nor
  // mystery reaches the service.
  expect(driftCompare).toHaveBeenCalledOnce();
  expect(appendAutoReferee).not.toHaveBeenCalled();
  expect(spentToday()).toBe(spent(0));
});

test("records a failed check, and refunds checks that a pause prevented", async () => {
  const pending = () =>
    projectsStore
      .getState()
      .list()
      .at(-1)
      ?.chat.some(({ awaitsAnswer }) => awaitsAnswer);
  driftCompare.mockImplementationOnce(async () => {
    // A failure here would be caught as a failed check and appear in the recorded summary, so the
    // comparison of summaries below would reveal it.
    expect(pending()).toBe(true);
    throw new Error("The line is dead.");
  });
  driftCompare.mockResolvedValueOnce(refusal("Automatic referee checks are off."));
  // Four lanes, two messages: the first call throws, the second is refused because checks are off,
  // and the other two lanes are neither sent nor reported. The count therefore ends at 2.
  expect(await escalate(["claude", "claude-code", "claude-review", "claude-test"])).toEqual([
    "Automatic check didn't run",
    "Automatic check didn't run",
  ]);
  expect(appendAutoReferee.mock.calls.map(([{ outcome, summary }]) => [outcome, summary])).toEqual([
    ["unavailable", "Automatic check didn't run: The line is dead."],
    ["unavailable", "Automatic check didn't run: Automatic referee checks are off."],
  ]);
  expect(spentToday()).toBe(spent(2));
  // The pause outlasts the run: another escalation sends nothing and leaves no message.
  expect(await escalate(["claude"])).toEqual([]);
  expect(driftCompare).toHaveBeenCalledTimes(2);
});

test("sends no more once a rule forbids it, and doesn't count or mark what was held", async () => {
  // Registered before the rule exists, so that it is removed even if an expectation fails.
  onTestFinished(() => void clearBoundaryRules());
  driftCompare.mockImplementationOnce(async () => {
    addBoundaryRule({ agent: "*", kind: "drift-compare", projectId: "*", verb: "never" });
    return refusal("Down.");
  });
  // The rule appears during the first check. That check is still reported, recorded and counted,
  // while the two lanes after it share one "Not checked" message.
  expect(await escalate(["claude", "claude-code", "claude-review"])).toEqual([
    "Automatic check didn't run",
    "Not checked",
  ]);
  expect(driftCompare).toHaveBeenCalledOnce();
  expect(appendAutoReferee).toHaveBeenCalledOnce();
  expect(spentToday()).toBe(spent(1));
});

test("makes ten checks on each day, also if midnight passes meanwhile", async () => {
  // Only `Date` is faked, so real timers keep working. Month 2 is March, as months count from 0.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 2, 2, 23, 59) });
  onTestFinished(() => void vi.useRealTimers());
  refereeDayBook.book(refereeToday(), 8);
  const lanes = Array.from({ length: 14 }, (_, at) => `claude-${at}`);
  driftCompare.mockImplementation(async () => refusal("Down."));
  driftCompare.mockImplementationOnce(async () => {
    vi.setSystemTime(new Date(2026, 2, 3, 0, 1));
    return refusal("Down.");
  });
  expect((await escalate(lanes)).at(-1)).toBe("Budget");
  // The first check starts on March 2 and ends after midnight. Of the 13 lanes left, ten use up
  // the new day, which makes 11 calls, and the last three meet the budget. Had the earlier count
  // of 8 carried over, the total would be lower.
  expect(driftCompare).toHaveBeenCalledTimes(11);
  expect(spentToday()).toBe(JSON.stringify({ day: "2026-03-03", spent: 10 }));
});

test.each(["never", "ask-first"] as const)(
  "sends nothing by itself under the rule %s, doesn't count it, and says why",
  async (verb) => {
    const ask = vi.fn();
    // Registering returns the function that unregisters the host, which runs when the test ends.
    onTestFinished(registerBoundaryConfirmHost(ask));
    onTestFinished(() => void clearBoundaryRules());
    addBoundaryRule({ agent: "*", kind: "drift-compare", projectId: "*", verb });
    expect(await escalate(["claude"])).toEqual(["Not checked"]);
    const message = projectsStore.getState().list().at(-1)?.chat.at(-1);
    expect(message?.body).toMatch(new RegExp(`^1 flagged result was not .*Rule: ${verb} — agent`));
    expect(driftCompare).not.toHaveBeenCalled();
    // Even under "ask-first", an automatic check is held without opening a question for the
    // operator.
    expect(ask).not.toHaveBeenCalled();
    expect(spentToday()).toBe(spent(0));
  },
);
