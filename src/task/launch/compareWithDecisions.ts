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
import { countNoun } from "../../lib/shortTexts.js";
import { projectsStore } from "../../project/projectsStore.js";
import { runForProject } from "../../project/projectWork.js";
import { changeComparedReturn, comparedReturn } from "../state/comparedReturns.js";
import { isAllowedByBoundary } from "./boundaryRecords.js";

/** The service compares at most this much of a return. */
const COMPARED_CHARS = 60_000;

/**
 * Lets the hosted service compare a returned artifact with the recorded decisions. This continues
 * when the operator leaves the page, and only one comparison runs at a time for a project. The
 * findings are shown with the artifact but not stored. If the service can't be asked, the result of
 * the local check stays.
 */
export function compareWithDecisions(projectId: string, artifactId: string): Promise<void> {
  return runForProject(projectId, "comparison", async () => {
    const { body } = comparedReturn(artifactId) ?? {};
    if (body === undefined) return;
    changeComparedReturn(artifactId, { isCompared: true });
    const note = await compare(projectId, artifactId, body).catch(
      (error) => `Not compared. ${plainErrorText(error)}`,
    );
    changeComparedReturn(artifactId, { isCompared: false, ...(note && { note }) });
  });
}

/** Returns what to tell the operator, or undefined if he already knows. */
async function compare(
  projectId: string,
  artifactId: string,
  returnBody: string,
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
  const { flags = [] } = comparedReturn(artifactId) ?? {};
  changeComparedReturn(artifactId, { flags: mergeDriftFlags(flags, found.flags) });
  const removed = removedPassagesText(removedPassages(withoutSecrets(returnBody)));
  const compared = comparisonNote(sentDecisionIds.length, totalDecisions, returnBody);
  return [compared, unprovenText(found.unproven), removed].filter(Boolean).join(" ");
}

function unprovenText(count: number): string {
  return count === 0
    ? ""
    : `Not shown: ${countNoun(count, "conflict")} for which the service didn’t quote both texts exactly. Read the return yourself.`;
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
