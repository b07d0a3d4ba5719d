/*
 * Turns a replayed project into a linked list of rows. Each transmission gives a row for the
 * broadcast, one for each answer from its targets and, if there is one, a row for the synthesis.
 * The row functions return the row to show together with the text to hash, because the two differ:
 * the row's headline is shortened, while the hash text keeps the full values. The rows are sorted
 * by time before `linkRows` chains them, since each hash depends on the row before it.
 */
import type {
  MissionBundle,
  MissionResponse,
  MissionTransmission,
  ReplayedMission,
  SynthesizedResponse,
} from "../../common/authority/missions.js";
import { singleLine } from "../../common/lib/signalText.js";
import { clipOneLine, countNoun } from "../lib/shortTexts.js";
import { byTime, clockTime } from "../lib/times.js";
import {
  type ChainRecordRow,
  linkRows,
  type RecordBundle,
  type UnlinkedRow,
} from "./chainRecordRow.js";

/** More than fits on one line. Longer names would only slow down the page. */
const NAME_LIMIT = 200;

/**
 * The messages and answers of a project as rows, newest first, each linked to the one before it by
 * hash.
 */
export async function missionToRecords(mission: ReplayedMission): Promise<ChainRecordRow[]> {
  const missionTag = clipOneLine(mission.name, NAME_LIMIT);
  const rows = mission.transmissions.flatMap((transmission) => [
    broadcastRow(missionTag, transmission),
    ...responsesOf(transmission).map((response) => responseRow(missionTag, transmission, response)),
    ...(transmission.synthesized
      ? [synthesizedRow(missionTag, transmission, transmission.synthesized)]
      : []),
  ]);
  // `linkRows` needs the oldest first. The sort is stable, so rows with equal times keep the order
  // built above: broadcast, answers, synthesis. Another order would give other hashes.
  return await linkRows(rows.sort((a, b) => byTime(a.row.at, b.row.at)));
}

function responsesOf({ targets, responses }: MissionTransmission): MissionResponse[] {
  // The set keeps an agent that is targeted twice from giving two rows for one answer. Targets
  // that haven't answered are left out, and so are answers from agents that weren't targeted.
  return [...new Set(targets)].flatMap((agent) => {
    // An agent's name could be one that objects inherit, such as `constructor`; `hasOwn` keeps
    // that from counting as an answer.
    const response = Object.hasOwn(responses, agent) ? responses[agent] : undefined;
    return response ? [response] : [];
  });
}

// The hash covers this JSON text, so the order of the properties must not change.

function broadcastRow(
  missionTag: string,
  { id, text, targets, bundle, dispatchedAt, from }: MissionTransmission,
): UnlinkedRow {
  // `targets` is sorted in a copy, so the same agents in another order give the same hash and the
  // transmission stays as it was. The bundle enters the hash text only through its own hash.
  return {
    row: {
      id: `cr-bx-${id}`,
      type: "signal",
      text: `Broadcast · ${summaryOf(text, 72)}`,
      body: text,
      bundle: bundleOf(bundle),
      ...commonOf(missionTag, dispatchedAt),
    },
    hashText: JSON.stringify({
      type: "broadcast",
      id,
      text,
      targets: targets.toSorted(),
      bundle: bundle.hash,
      dispatchedAt,
      from,
    }),
  };
}

function responseRow(
  missionTag: string,
  { id: transmissionId }: MissionTransmission,
  { id: responseId, agent, body, respondedAt }: MissionResponse,
): UnlinkedRow {
  // The agent's name is clipped in the headline only; `agent` and the hash text keep it whole.
  return {
    row: {
      id: `cr-resp-${responseId}`,
      type: "audit",
      text: `${clipOneLine(agent, NAME_LIMIT)} return · ${summaryOf(body, 60)}`,
      body,
      agent,
      ...commonOf(missionTag, respondedAt),
    },
    hashText: JSON.stringify({
      type: "response",
      transmissionId,
      responseId,
      agent,
      body,
      respondedAt,
    }),
  };
}

function synthesizedRow(
  missionTag: string,
  { id: transmissionId }: MissionTransmission,
  { id: synthesizedId, body, respondedAt, score, findings }: SynthesizedResponse,
): UnlinkedRow {
  // The score may be absent. The headline then says 0%, while `tolvenaScore` is left out of the
  // row. A score of 0.876 is shown as 88%.
  const overall = score?.overall;
  const found = findings.length > 0 ? ` · ${countNoun(findings.length, "finding")}` : "";
  return {
    row: {
      id: `cr-synth-${synthesizedId}`,
      type: "audit",
      text: `Synthesized · TOLVEN-A ${Math.round((overall ?? 0) * 100)}%${found}`,
      body,
      ...(overall !== undefined && { tolvenaScore: overall }),
      ...commonOf(missionTag, respondedAt),
    },
    hashText: JSON.stringify({ type: "synth", transmissionId, synthesizedId, body, respondedAt }),
  };
}

/**
 * The raw `at` stays beside the formatted `time` because the rows are sorted by it.
 */
function commonOf(missionTag: string, at: string) {
  return { missionTag, at, time: clockTime(at), verified: false };
}

/**
 * `isPlaceholder` may only be true or absent in a row's bundle, so a false one is dropped.
 */
function bundleOf({ hash, recordCount, scope, isPlaceholder }: MissionBundle): RecordBundle {
  return {
    hash,
    recordCount,
    scope: clipOneLine(scope, NAME_LIMIT),
    ...(isPlaceholder && { isPlaceholder }),
  };
}

/**
 * A line of exactly `limit` characters stays whole. A longer one loses more than the excess: with
 * a limit of 72, 80 characters become 69 and an ellipsis, 70 in all.
 */
function summaryOf(text: string, limit: number): string {
  const line = singleLine(text);
  return line.length > limit ? `${line.slice(0, limit - 3)}…` : line;
}
