/**
 * Records which of several results the operator chose as the direction: as a decision with the
 * others as rejected alternatives, as a ruling on the board, and as a signed record if there is a
 * service for it.
 */
import {
  isWendrelConfigured,
  recordDecision,
  wendrelVerifyUrl,
} from "../../board/wendrelClient.js";
import { getTavrinBridge, savedBoardFolderPath } from "../../lib/bridge.js";
import { plainErrorText, writeWarningOf } from "../../lib/errorTexts.js";
import type { Artifact } from "../../project/artifact.js";
import { replaceEarlierChoice } from "../../project/canonChanges.js";
import type { ChatMessage, ProjectRecord } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { compareColumns } from "./compareColumns.js";
import { noteRuling } from "./rulings.js";

/**
 * Longest question filed with a ruling, cut without an ellipsis. The title comes before the
 * summary, so a long title can push the summary out; the verdict isn't cut and still names the
 * choice.
 */
const QUESTION_CHARS = 280;

/**
 * What the board ruling and the signing both need, gathered once so that they describe the same
 * choice. A repeated ruling builds it from the stored decision instead of from the candidates.
 */
interface Direction {
  project: ProjectRecord;
  artifactId: string;
  summary: string;
  alternatives: readonly string[];
  /** The decision's id in the project's canon. */
  decisionId: string | null;
}

/**
 * Returns when everything possible has been written. Each part reports its result in the thread,
 * and none throws.
 */
export async function chooseDirection(
  project: ProjectRecord,
  candidates: readonly Artifact[],
  artifactId: string,
): Promise<void> {
  // If the id isn't among the candidates there is no chosen result, and the function ends before
  // anything is written or told.
  const { chosen, alternatives } = compareColumns(candidates, artifactId);
  if (!chosen) return;
  const { summary } = chosen;
  const { appendCanonDecision, curateCanon } = projectsStore.getState();
  const decision = { decisionText: summary, alternatives, artifactId };
  // Without an id there is nothing to replace or to patch later, but the thread message, the
  // ruling and the signing still follow.
  const decisionId = appendCanonDecision(project.id, decision);
  if (decisionId) {
    const results = candidates.map(({ id }) => id);
    // The new decision has to exist first, because its id tells which one to keep. After choosing
    // "a" and then "b" from the same two results, only the decision for "b" remains.
    curateCanon(project.id, (canon) => replaceEarlierChoice(canon, decisionId, results));
  }
  const considered = `\n\nConsidered alternatives (preserved): ${alternatives.join("; ")}`;
  // Told before the slower writes start, so this message precedes their results in the thread.
  tell(project, "decision", {
    role: "system",
    label: "Ostrand · direction chosen",
    body: `Chose: ${summary}${alternatives.length > 0 ? considered : ""}`,
    pill: { variant: "done", text: "Direction chosen" },
  });
  const direction = { project, artifactId, summary, alternatives, decisionId };
  // The two run side by side, so a slow signature doesn't hold up the board. Without a signing
  // service the second entry is simply false, which `Promise.all` accepts.
  await Promise.all([ruleOnBoard(direction), isWendrelConfigured() && signDirection(direction)]);
}

/** Repeats a ruling that didn't reach the board. The decision itself is already recorded. */
export async function repeatRuling(project: ProjectRecord, artifactId: string): Promise<void> {
  // Takes the last match in the list. The caller must pass a record read after the choice, since
  // the decision is looked up in that record and not in the store.
  const decision = project.canon?.decisions.findLast((each) => each.artifactId === artifactId);
  if (!decision) return;
  const { id: decisionId, decisionText: summary, alternatives } = decision;
  await ruleOnBoard({ project, artifactId, summary, alternatives, decisionId });
}

/** The result that was chosen last. */
export function chosenArtifactId(
  { canon }: Pick<ProjectRecord, "canon">,
  candidates: readonly Artifact[],
): string | undefined {
  const ids = new Set(candidates.map(({ id }) => id));
  const choices = (canon?.decisions ?? []).filter(({ artifactId }) => ids.has(artifactId ?? ""));
  // Sorts by time and not by position, because decisions can be moved within the list. The copy
  // made by `toSorted` leaves the canon's own order alone.
  return choices.toSorted((a, b) => (a.decidedAt < b.decidedAt ? -1 : 1)).at(-1)?.artifactId;
}

async function ruleOnBoard(direction: Direction): Promise<void> {
  const { project, artifactId, summary, alternatives } = direction;
  const bridge = getTavrinBridge();
  const boardFolderPath = savedBoardFolderPath();
  // Without a bridge or a saved folder no ruling is attempted: nothing is noted for the artifact
  // and the thread gets no message.
  if (!bridge || !boardFolderPath) return;
  const question = `Ostrand direction — ${project.title}: ${summary}`.slice(0, QUESTION_CHARS);
  // Two alternatives are joined as "Keep the table — chosen over: Use a queue; Use a file". The
  // signed text has the same parts in brackets instead.
  const verdict = withAlternatives(summary, alternatives, (others) => ` — chosen over: ${others}`);
  // Clears the result of an earlier attempt, so that a repeated ruling counts as pending again and
  // not as failed.
  noteRuling(artifactId, undefined);
  try {
    const ruling = await bridge.fileOperatorOverride({
      boardFolderPath,
      question,
      verdict,
      filedBy: "operator",
    });
    // Noted only once the bridge has answered, so a ruling never counts as recorded while it is
    // still being filed.
    noteRuling(artifactId, true);
    const signing = isWendrelConfigured()
      ? "A signed platform record is being written separately — a confirmation follows if the signature is minted."
      : "This is a local record — independently-verifiable, signed proof is not enabled in this build.";
    const recorded = `This direction is recorded locally on this device as a governed operator decision, with the alternatives preserved. ${signing}`;
    tell(project, "decision-bound", {
      role: "corvane",
      label: "Ostrand · decision recorded (local)",
      body: [recorded, writeWarningOf(ruling)].filter(Boolean).join(" "),
      pill: { variant: "done", text: "Recorded locally" },
    });
  } catch (error) {
    // False sets a failed ruling apart from a pending one. The decision stays in the canon, from
    // which `repeatRuling` can file it again.
    noteRuling(artifactId, false);
    tell(project, "decision-bind-err", {
      role: "system",
      label: "Ostrand · decision (thread only)",
      body: `The choice is shown in this thread, but writing the local decision record failed: ${plainErrorText(error)}`,
      pill: { variant: "alert", text: "Not recorded" },
    });
  }
}

async function signDirection(direction: Direction): Promise<void> {
  const { project, summary, alternatives, decisionId } = direction;
  const decisionText = withAlternatives(
    summary,
    alternatives,
    (others) => ` (chosen over: ${others})`,
  );
  const signed = await recordDecision({ projectId: project.id, decisionText, alternatives });
  // The address is built from the bound injection's id, not from the record's id that is stored
  // beside it.
  const verifyUrl = signed ? wendrelVerifyUrl(signed.boundInjectionId) : undefined;
  if (signed) {
    const { recordId, boundInjectionId, keyId } = signed;
    // If the canon took no decision there is no entry to attach the signature to, but the thread
    // still reports it.
    if (decisionId) {
      projectsStore
        .getState()
        .patchCanonDecision(project.id, decisionId, { signedRecordId: recordId, verifyUrl });
    }
    tell(project, "decision-signed", {
      role: "corvane",
      label: "Ostrand · decision signed on platform",
      body: `This decision is recorded on the platform as an Ed25519-signed entry (bound row ${boundInjectionId}, key ${keyId.slice(0, 6)}…). Anyone can check the signature against the platform's public verify endpoint${verifyUrl ? `: ${verifyUrl}` : "."}`,
      pill: { variant: "done", text: "⌬ Signed + verifiable" },
    });
  } else {
    tell(project, "decision-sign-miss", {
      role: "system",
      label: "Ostrand · platform signing incomplete",
      body: "Platform signing did not complete — no signed proof record was minted for this decision. The local record stands, and an unsigned platform ledger record may still be written separately.",
      pill: { variant: "alert", text: "No signed proof" },
    });
  }
  // Runs whether or not a signature was made, and waits for it because the address goes along. A
  // failure is only logged here; otherwise it would reject the whole choice.
  await writeThrough(direction, decisionText, verifyUrl).catch((error: unknown) => {
    console.warn(`[tavrin-write-through] failed: ${plainErrorText(error)}`);
  });
}

/** Also records the decision with the hosted service. The thread doesn't mention this. */
async function writeThrough(
  { project, artifactId, alternatives, decisionId }: Direction,
  decisionText: string,
  verifyUrl: string | undefined,
): Promise<void> {
  const answer = await getTavrinBridge()?.tavrinDecisionWriteThrough({
    cvProjectId: project.id,
    cvProjectTitle: project.title,
    decisionText,
    alternatives: [...alternatives],
    ...(verifyUrl && { wendrelVerifyUrl: verifyUrl }),
  });
  // Covers a missing bridge too, since the optional call then gives undefined.
  if (!answer) return;
  if (!answer.ok) {
    // Not being signed in doesn't count as a failure.
    if (answer.reason !== "no-operator-jwt") {
      console.warn(`[tavrin-write-through] not recorded (${answer.reason}): ${answer.message}`);
    }
    return;
  }
  const { tavrinProjectId, taskId, taskNumber, decision: policy } = answer;
  const { appendDecisionProof, patchCanonDecision } = projectsStore.getState();
  // A proof is kept only for an accepted answer. It holds the bracketed text that was sent, while
  // the canon's decision keeps the plain summary.
  appendDecisionProof(project.id, {
    artifactId,
    decisionText,
    recordedAt: new Date().toISOString(),
    tavrinProjectId,
    taskId,
    taskNumber,
    ...(verifyUrl && { verifyUrl }),
    policy,
  });
  // Sets only the task id. The signature's fields were patched before, and the entry ends up with
  // both.
  if (decisionId) patchCanonDecision(project.id, decisionId, { tavrinTaskId: taskId });
}

/**
 * Leaves the summary as it is when nothing was rejected, so that no text ends in an empty "chosen
 * over".
 */
function withAlternatives(
  summary: string,
  alternatives: readonly string[],
  over: (others: string) => string,
): string {
  return alternatives.length > 0 ? summary + over(alternatives.join("; ")) : summary;
}

/**
 * The kind in the message id keeps messages apart that are written in the same millisecond, as can
 * happen when the ruling and the signing finish together. Only the project's id is used, so an
 * older record still reaches the right chat.
 */
function tell({ id }: ProjectRecord, kind: string, message: Omit<ChatMessage, "id">): void {
  projectsStore.getState().appendChat(id, { id: `m-${id}-${kind}-${Date.now()}`, ...message });
}
