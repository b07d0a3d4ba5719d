/** Checks one return at the operator's request. The verdict is added to the board's record. */
import type { AgentProfile } from "../../../common/agents/agents.js";
import { agentModelVendors } from "../../../common/agents/agentVendors.js";
import type { CanonDecision } from "../../../common/board/canon.js";
import type { TavrinBridge } from "../../../common/bridge.js";
import type { DriftCompareFailure, DriftCompareResult } from "../../../common/hosted/referee.js";
import { projectIdsOf } from "../../lanes/boundaryScope.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { countNoun } from "../../lib/shortTexts.js";
import { askReferee } from "./askReferee.js";
import { pickRefereeVendor } from "./refereeChoice.js";
import { findingOf, saveVerdict } from "./refereeRecord.js";
import { operatorCheckPrefix, removedPassagesText } from "./refereeTexts.js";

export interface RefereeTarget {
  boardFolderPath: string;
  taskId: string;
  agentId: string;
  /** The return's entry in the record. */
  signalId: string;
  decisions: readonly { id: string; summary: string }[];
  returnBody: string;
  /**
   * The company to name in the request, which is not the one that answers: the service picks a
   * referee other than this one.
   */
  primaryVendor: string;
  avoidVendors: readonly string[];
}

/** Null if something is missing that the check or its record needs. */
export function refereeTargetOf(
  lane: { boardFolderPath: string | null; taskId: string; agentId: string | null },
  signalId: string | undefined,
  decisions: readonly CanonDecision[],
  returnBody: string,
  profiles: readonly AgentProfile[] | undefined,
): RefereeTarget | null {
  const { boardFolderPath, taskId, agentId } = lane;
  if (!boardFolderPath || !agentId || !signalId || returnBody.trim() === "") return null;
  // Decisions with blank text are dropped here together with their ids, so the record won't list
  // them as checked.
  const summaries = decisions
    .map(({ id, decisionText }) => ({ id, summary: decisionText.trim() }))
    .filter(({ summary }) => summary !== "");
  const avoidVendors = agentModelVendors(agentId, profiles);
  // For an agent on openai, openai is named and google answers. For an agent on both google and
  // openai, naming either one makes the other answer, so the result is undefined and there is no
  // target. An agent whose company is unknown ends the same way.
  const primaryVendor = pickRefereeVendor(avoidVendors);
  if (summaries.length === 0 || !primaryVendor) return null;
  const request = { decisions: summaries, returnBody, primaryVendor, avoidVendors };
  return { boardFolderPath, taskId, agentId, signalId, ...request };
}

/**
 * `recorded` is true only if this verdict was newly added to the board. A finding that couldn't be
 * saved is still told in `text`.
 */
export interface RefereeOutcomeNote {
  recorded: boolean;
  text: string;
}

/**
 * Asks first and saves afterwards, so a failed check leaves no entry in the record. The try block
 * covers only the request, because `saveVerdict` turns its own errors into a reason. Each returned
 * text also says whether the result was recorded.
 */
export async function runRefereeOnRequest(
  target: RefereeTarget,
  bridge: Pick<TavrinBridge, "driftCompare" | "appendAutoReferee">,
): Promise<RefereeOutcomeNote> {
  const { boardFolderPath, taskId, agentId, signalId, decisions } = target;
  let answer: DriftCompareResult;
  try {
    // The decisions go out without their ids, which are needed only for the record below.
    const request = {
      primaryVendor: target.primaryVendor,
      avoidVendors: target.avoidVendors,
      decisions: decisions.map(({ summary }) => ({ summary })),
      agentReturn: target.returnBody,
    };
    answer = await askReferee(bridge, request, projectIdsOf([taskId]));
  } catch (error) {
    const text = `The referee could not be reached (${plainErrorText(error)}). Nothing was recorded.`;
    return { recorded: false, text };
  }
  if (!answer.ok) {
    return { recorded: false, text: `${refereeFailureText(answer)} Nothing was recorded.` };
  }
  const { contradictions, refereeVendor, passagesRemoved } = answer;
  const count = contradictions.length;
  const found =
    count > 0
      ? `The referee found ${countNoun(count, "contradiction")} with the recorded decisions.`
      : "The referee found no contradiction with the recorded decisions it read. That is not proof the work is correct.";
  const noneFound = "Referee found no contradiction against the recorded decisions.";
  // `summary` is taken out because it gets the operator prefix below. The other fields go into the
  // record unchanged. `noneFound` is worded for the record, while `found` is what the operator
  // reads.
  const { summary, ...verdict } = findingOf(answer, noneFound);
  const finding = [found, removedPassagesText(passagesRemoved)].filter(Boolean).join(" ");
  const record = await saveVerdict(bridge, {
    boardFolderPath,
    taskId,
    agentId,
    signalId,
    decisionIds: decisions.map(({ id }) => id),
    ...verdict,
    refereeVendor,
    summary: `${operatorCheckPrefix} ${summary}`,
  });
  return record.saved
    ? { recorded: true, text: `${finding} Recorded on the board.` }
    : {
        recorded: false,
        text: `${finding} It was not recorded (${record.reason}), so treat it as advisory only.`,
      };
}

/**
 * A message that comes with a code is complete in itself, such as the one from
 * `enforceRefereeIndependence`, so it is shown alone. Without a code, the kind of error decides
 * the sentence, and the message is at most an addition to it.
 */
function refereeFailureText({ code, error, message }: DriftCompareFailure): string {
  const said = message.trim();
  if (code && said) return said;
  if (error === "expired") return "Your Ostrand session expired. Sign in again to run the referee.";
  if (error === "invalid_request") return "The referee could not read this return.";
  if (error === "network") return said || "The referee could not be reached.";
  return said
    ? `The referee could not check this return (${said}).`
    : "The referee could not check this return.";
}
