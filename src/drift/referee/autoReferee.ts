/**
 * Lets an independent referee read returns that went against a decision a second time. It runs only
 * with the operator's consent, within a daily limit, and once for each return. Its findings are
 * advice.
 */
import { modelVendorList } from "../../../common/agents/agentVendors.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { TavrinBridge } from "../../../common/bridge.js";
import type { DriftCompareResult } from "../../../common/hosted/referee.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import type { ChatMessage } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import {
  autoRefereeFailureSummary,
  refereeHeldMessage,
  refereeOverBudgetMessage,
  refereeResultMessage,
  refereeSkippedMessage,
} from "../driftMessages.js";
import type { AgentLabel, DriftResult } from "../driftNotifications.js";
import type { DriftReaction } from "../driftReactions.js";
import { askReferee, automaticRefereeHold } from "./askReferee.js";
import {
  askRefereePermission,
  autoRefereeConsent,
  autoRefereeGate,
  pausesAutoReferee,
} from "./autoRefereeConsent.js";
import { refereeClosed } from "./refereeAccess.js";
import {
  companyLabel,
  isVendorNotSupported,
  type RefereeChoice,
  refereeChoice,
} from "./refereeChoice.js";
import { refereeDayBook as dayBook } from "./refereeDailyLimit.js";
import { planRefereeJobs, type RefereeJob } from "./refereeJobs.js";
import { findingOf, saveVerdict } from "./refereeRecord.js";

/** Companies whose agents the service has refused to check since the window was opened. */
const unsupported = new Set<string>();

/**
 * Everything one run needs, handed on whole to each job. A job finds its return in `results` by
 * `signalId`; without a match it isn't checked.
 */
export interface Escalated {
  projectId: string;
  boardFolderPath: string;
  results: readonly DriftResult[];
  escalations: readonly DriftReaction[];
  ops: Pick<OpsSnapshot, "agents" | "autoReferees">;
  agentLabel: AgentLabel;
  bridge: Pick<TavrinBridge, "authStatus" | "driftCompare" | "appendAutoReferee">;
}

/**
 * Plans the jobs, runs them one after another and then reports the returns for which no referee
 * can be chosen. A `break` in the loop still leads to those reports, while the two early returns
 * leave no chat message.
 */
export async function refereeEscalations(escalated: Escalated): Promise<void> {
  const { projectId, escalations, ops, bridge } = escalated;
  // A failed lookup gives null, which `refereeClosed` treats like being signed out, so the run
  // ends at the first gate.
  const session = await bridge.authStatus().catch(() => null);
  // Reads the consent anew at each call, whereas the session stays as it was at the start of the
  // run.
  const mayRun = () => autoRefereeGate(autoRefereeConsent.getState(), refereeClosed(session));
  const gate = mayRun();
  if (!gate.run && gate.reason !== "needs-permission") return;
  const { jobs, withoutReferee } = planRefereeJobs({
    escalations,
    alreadyRun: alreadyRun(projectId, ops),
    // This uses the refused companies known now. One refused during the loop is caught by the
    // second choice in `refereeOne`.
    hasReferee: (laneId) => refereeChoice(laneId, ops.agents, unsupported).ok,
  });
  // Without permission nothing is checked and the question is shown. If the project is held, no
  // question is asked, and the loop reports the hold instead.
  if (!gate.run && automaticRefereeHold([projectId]) === null) {
    askRefereePermission();
    return;
  }
  // A check takes minutes, and meanwhile everything may change that allows the next one.
  for (const [at, job] of jobs.entries()) {
    // Tested before the daily limit is touched, so a held job uses up no check. The message covers
    // this job and all later ones: with 5 jobs and a hold at index 2, it counts 3.
    const held = automaticRefereeHold([projectId]);
    if (held !== null) {
      tellUnchecked(projectId, jobs.slice(at), {
        id: "held",
        body: (count) => refereeHeldMessage(count, held),
        pill: "Not checked",
      });
      break;
    }
    // The previous job may have paused automatic checks through `pausesAutoReferee`, or the
    // operator may have declined meanwhile. The loop then stops without a message.
    if (!mayRun().run) break;
    // The check is taken before the request and given back afterwards if it doesn't count. `day`
    // is kept so that the refund names the same day even when the check ran past midnight.
    const day = dayBook.takeCheck();
    if (day === null) {
      tellUnchecked(projectId, jobs.slice(at), {
        id: "skip",
        body: refereeOverBudgetMessage,
        pill: "Budget",
      });
      break;
    }
    if (!(await refereeOne(escalated, job))) dayBook.refund(day, 1);
  }
  for (const job of withoutReferee) {
    const choice = refereeChoice(job.laneId, ops.agents, unsupported);
    if (!choice.ok) tell(projectId, skippedMessage(escalated, job, choice));
  }
}

/**
 * Writes one message for all remaining jobs. Its id, such as `m-referee-held-p1-s3`, lacks the
 * prefix `m-referee-p1-` that `alreadyRun` looks for, so these returns aren't marked as done.
 */
function tellUnchecked(
  projectId: string,
  jobs: readonly RefereeJob[],
  why: { id: string; body: (count: number) => string; pill: string },
): void {
  tell(projectId, {
    role: "corvane",
    id: `m-referee-${why.id}-${projectId}-${jobs[0]?.signalId}`,
    label: "Ostrand · referee",
    body: why.body(jobs.length),
    pill: { variant: "alert", text: why.pill },
  });
}

/** Returns that already have a result in the record or in the project's messages. */
function alreadyRun(projectId: string, ops: Escalated["ops"]): ReadonlySet<string> {
  // With an empty signal id this is the part shared by all verdict messages of the project.
  // Cutting it off gives the signal back: `m-referee-p1-s7` becomes `s7`.
  const prefix = verdictId(projectId, "");
  const chat = projectsStore.getState().get(projectId)?.chat ?? [];
  return new Set([
    ...ops.autoReferees.map(({ signalId }) => signalId),
    ...chat.flatMap(({ id }) => (id.startsWith(prefix) ? [id.slice(prefix.length)] : [])),
  ]);
}

/**
 * The waiting message, its answer and most skip messages share this id. `alreadyRun` reads the
 * signal back out of it, so with another format it would miss the messages already in the chat.
 */
function verdictId(projectId: string, signalId: string): string {
  return `m-referee-${projectId}-${signalId}`;
}

/**
 * Returns whether the check counts towards the daily limit. It doesn't if the referee can't read
 * this agent's work.
 */
async function refereeOne(escalated: Escalated, job: RefereeJob): Promise<boolean> {
  const { projectId, boardFolderPath, results, ops, agentLabel, bridge } = escalated;
  const { taskId, signalId, laneId, decisions } = job;
  const result = results.find((each) => each.signalId === signalId);
  // Chosen again because an earlier job may have added to `unsupported`. If three jobs come from
  // one company and the first is refused, the other two stop here without a request.
  const choice = refereeChoice(laneId, ops.agents, unsupported);
  if (!choice.ok) tell(projectId, skippedMessage(escalated, job, choice));
  if (!choice.ok || !result) return false;
  const { primaryVendor, avoidVendors } = choice;
  const id = verdictId(projectId, signalId);
  const { answerChat } = projectsStore.getState();
  // This is written before the request. If the answer is lost, for example because the app quits,
  // the check isn't repeated and paid for twice.
  tell(projectId, {
    id,
    role: "corvane",
    label: "Ostrand · referee",
    body: "A referee is reading this result. Its answer comes here.",
    pill: { variant: "active", text: "Being checked" },
    awaitsAnswer: true,
  });
  // Only the summaries of the decisions are sent. Their ids are used later, for the record.
  const request = {
    primaryVendor,
    avoidVendors,
    decisions: decisions.map(({ summary }) => ({ summary })),
    agentReturn: result.returnBody,
    origin: "auto",
  } as const;
  // A rejected request becomes an ordinary failed answer. It is then recorded, shown in the chat
  // and counted like any other failure.
  const answer = await askReferee(bridge, request, [projectId]).catch(
    (error: unknown): DriftCompareResult => ({
      ok: false,
      error: "could_not_check",
      message: plainErrorText(error),
    }),
  );
  // The refusal applies to the company, not to this return, so it is remembered for all projects.
  // Nothing is recorded, and the check is given back.
  if (isVendorNotSupported(answer)) {
    unsupported.add(primaryVendor);
    const reason = "vendor_not_supported";
    const skipped = { ok: false, reason, avoidVendors, vendor: primaryVendor } as const;
    answerChat(projectId, id, skippedMessage(escalated, job, skipped));
    return false;
  }
  // The result isn't needed here: the pause is kept in the consent store, where `mayRun` finds it
  // before the next job. This answer is still recorded and shown.
  pausesAutoReferee(answer);
  // Saved before the chat is answered, because the message takes `record` as well. A failed check
  // is saved as `unavailable`, where a count of 0 doesn't mean that a referee found nothing.
  const record = await saveVerdict(bridge, {
    boardFolderPath,
    taskId,
    agentId: result.agentId,
    signalId,
    decisionIds: decisions.map(({ id }) => id),
    ...(answer.ok
      ? {
          ...findingOf(answer, "Referee found no contradiction against the escalated decisions."),
          refereeVendor: answer.refereeVendor,
        }
      : {
          outcome: "unavailable",
          contradictionCount: 0,
          refereeVendor: null,
          summary: autoRefereeFailureSummary(answer),
        }),
  });
  answerChat(projectId, id, {
    id,
    role: "corvane",
    label: "Ostrand · referee result",
    ...refereeResultMessage({
      agentLabel: agentLabel(laneId),
      taskId,
      decisionCount: decisions.length,
      verdict: answer,
      record,
    }),
  });
  // Failed checks count too, except when the company isn't supported.
  return true;
}

function skippedMessage(
  { projectId, agentLabel }: Escalated,
  { taskId, signalId, laneId }: RefereeJob,
  choice: Extract<RefereeChoice, { ok: false }>,
): ChatMessage {
  const isUnsupported = choice.reason === "vendor_not_supported";
  // For an unknown vendor this is false, and the spread below then leaves `companies` out of the
  // message.
  const companies = isUnsupported
    ? companyLabel(choice.vendor)
    : choice.reason === "no_independent_referee" && modelVendorList(choice.avoidVendors);
  // The unsupported id doesn't match the prefix in `alreadyRun`, so that message doesn't mark the
  // return as done. For the other reasons the verdict id does.
  return {
    id: isUnsupported
      ? `m-referee-unsupported-${projectId}-${signalId}`
      : verdictId(projectId, signalId),
    role: "corvane",
    label: "Ostrand · referee",
    body: refereeSkippedMessage({
      reason: choice.reason,
      agentLabel: agentLabel(laneId),
      taskId,
      ...(companies && { companies }),
    }),
    pill: { variant: "alert", text: "Referee skipped" },
  };
}

function tell(projectId: string, message: ChatMessage): void {
  projectsStore.getState().appendChatOnce(projectId, message);
}
