import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { paidCall, readWallet } from "../../account/credits.js";
import {
  buildDecisionPrompt,
  mergeDriftFlags,
  validateComparisonFlags,
} from "../../drift/automatedComparison.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { sentenceText } from "../../lib/errorTexts.js";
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
  try {
    const skipped = await compare(projectId, artifactId, returnBody, page);
    if (skipped) console.warn(`[drift-compare] ${skipped} — deterministic flags only`);
  } catch (error) {
    console.warn(`[drift-compare] failed (deterministic flags only): ${errorMessageOf(error)}`);
  } finally {
    page.setState({ comparedArtifactId: null });
  }
}

/** Returns the reason if nothing was compared. */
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
  if (!credits.ok) return `skipped (credits check ${credits.error}): ${credits.message}`;
  const wallet = readWallet(credits.wallet);
  if (wallet.provisioned && wallet.is_metered && wallet.available_usd <= 0) {
    return "skipped: prepaid credit wallet is empty";
  }

  const { text: canonText, sentDecisionIds, totalDecisions } = buildDecisionPrompt(canon);
  const answer = await paidCall(() => bridge.fleetCompare({ projectId, returnBody, canonText }));
  if (!answer.ok) {
    const note = `Not compared. ${sentenceText(answer.message)}`;
    page.setState(({ comparisonNotes }) => ({
      comparisonNotes: { ...comparisonNotes, [artifactId]: note },
    }));
    return `${answer.error}: ${answer.message}`;
  }
  const found = validateComparisonFlags({
    raw: answer.response.synthesizedResponse,
    canon,
    sentDecisionIds,
    returnBody,
  });
  page.setState(({ driftFlags, comparisonNotes }) => {
    const flags = mergeDriftFlags(driftFlags[artifactId] ?? [], found);
    const note = comparisonNote(sentDecisionIds.length, totalDecisions, returnBody);
    return {
      comparisonNotes: { ...comparisonNotes, [artifactId]: note },
      driftFlags: flags.length > 0 ? { ...driftFlags, [artifactId]: flags } : driftFlags,
    };
  });
  return undefined;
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
