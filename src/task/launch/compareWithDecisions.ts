import { removedPassages, withoutSecrets } from "../../../common/lib/redaction.js";
import { paidCall, readWallet } from "../../account/credits.js";
import {
  buildDecisionPrompt,
  mergeDriftFlags,
  validateComparisonFlags,
} from "../../drift/automatedComparison.js";
import { removedPassagesText } from "../../drift/referee/refereeTexts.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { plainErrorText, sentenceText } from "../../lib/errorTexts.js";
import { projectsStore } from "../../project/projectsStore.js";
import type { TaskPageStore } from "../page/taskPageStore.js";
import { isAllowedByBoundary } from "./boundaryRecords.js";

/** The service compares at most this much of a return. */
const COMPARED_CHARS = 60_000;

/**
 * Lets the hosted service compare a returned artifact with the recorded decisions. The findings are
 * shown with the artifact but not stored. If the service can't be asked, the result of the local
 * check stays.
 */
export async function compareWithDecisions(
  projectId: string,
  artifactId: string,
  page: TaskPageStore,
): Promise<void> {
  const { comparedArtifactId, returnBodies } = page.getState();
  const returnBody = returnBodies[artifactId];
  if (comparedArtifactId !== null || returnBody === undefined) return;
  page.setState({ comparedArtifactId: artifactId });
  const note = await compare(projectId, artifactId, returnBody, page).catch(
    (error) => `Not compared. ${plainErrorText(error)}`,
  );
  page.setState(({ comparisonNotes }) => ({
    comparedArtifactId: null,
    ...(note && { comparisonNotes: { ...comparisonNotes, [artifactId]: note } }),
  }));
}

/** Returns what to tell the operator, or undefined if he already knows. */
async function compare(
  projectId: string,
  artifactId: string,
  returnBody: string,
  page: TaskPageStore,
): Promise<string | undefined> {
  const project = projectsStore.getState().get(projectId);
  const bridge = getTavrinBridge();
  if (!bridge || !project?.canon?.decisions.length) return undefined;
  const { canon } = project;
  if (!(await isAllowedByBoundary(project, "drift-compare", "project-level comparison"))) {
    return undefined;
  }

  const credits = await bridge.fleetCredits();
  if (!credits.ok) return `Not compared. ${sentenceText(credits.message)}`;
  const wallet = readWallet(credits.wallet);
  if (wallet.provisioned && wallet.is_metered && wallet.available_usd <= 0) {
    return "Not compared. Your prepaid balance is empty.";
  }

  const { text: canonText, sentDecisionIds, totalDecisions } = buildDecisionPrompt(canon);
  const answer = await paidCall(() => bridge.fleetCompare({ projectId, returnBody, canonText }));
  if (!answer.ok) return `Not compared. ${sentenceText(answer.message)}`;
  const found = validateComparisonFlags({
    raw: answer.response.synthesizedResponse,
    canon,
    sentDecisionIds,
    returnBody,
  });
  if (!found) return "Not compared. The answer couldn't be read.";
  page.setState(({ driftFlags }) => {
    const flags = mergeDriftFlags(driftFlags[artifactId] ?? [], found);
    return flags.length > 0 ? { driftFlags: { ...driftFlags, [artifactId]: flags } } : {};
  });
  const removed = removedPassagesText(removedPassages(withoutSecrets(returnBody)));
  const compared = comparisonNote(sentDecisionIds.length, totalDecisions, returnBody);
  return [compared, removed].filter(Boolean).join(" ");
}

function comparisonNote(sent: number, total: number, returnBody: string): string {
  const compared =
    sent < total
      ? `Compared against ${sent} of ${total} recorded decisions.`
      : `Compared against ${sent} recorded decision${sent === 1 ? "" : "s"}.`;
  return returnBody.trim().length > COMPARED_CHARS
    ? `${compared} The agent return exceeded the comparison limit and was truncated; content past the first 60,000 characters was not checked.`
    : compared;
}
