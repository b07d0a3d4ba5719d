import path from "node:path";
import type { RecentVerify } from "../../../common/board/opsSnapshot.js";
import { displayText } from "../../../common/lib/displayText.js";
import { readOpsSnapshot } from "../../board/readModel/readOpsSnapshot.js";
import { pastedTextOf } from "../../board/returns/manualReturn.js";
import { readReturnReportBody } from "../../board/returns/returnReport.js";

/** Local information about a lane that is needed to compare its return with its work. */

/** Other agents and the operator also write to these files. */
const SHARED_FILES = /^(?:queue|inbox|handoffs)[\\/]/i;

/**
 * What the agent says about its work: its report, or without one the text of the return. Reports
 * usually lie in the agent's copy. Throws if the named report can't be read.
 */
export async function readLaneNarrative(request: {
  boardFolderPath: string;
  workspacePath: string;
  reportPath?: string;
  fallback?: string;
}): Promise<string> {
  const { boardFolderPath, workspacePath, reportPath, fallback = "" } = request;
  if (reportPath) {
    const report = await readReturnReportBody({
      boardFolderPath,
      reportPath,
      missionSourceRoot: workspacePath,
    });
    if (!report.ok) {
      throw new Error(
        `The agent's report ${displayText(reportPath)} can't be read, so nothing was sent.`,
      );
    }
    const words = pastedTextOf(report.body);
    if (words.trim() && !SHARED_FILES.test(path.relative(boardFolderPath, report.path)))
      return words;
  }
  return fallback.trim();
}

/** The lane's newest verification on the validated record, by position and not by time. */
export async function readNewestVerify(request: {
  boardFolderPath: string;
  taskId: string;
  workspacePath?: string;
}): Promise<RecentVerify | null> {
  const board = await readOpsSnapshot(request.boardFolderPath);
  // On a busy board, the verification of an open lane may no longer be in the recent list.
  return newestVerify([...board.recentVerifies, ...board.openLaneVerifies], request);
}

export function newestVerify(
  verifies: readonly RecentVerify[],
  { taskId, workspacePath }: { taskId: string; workspacePath?: string },
): RecentVerify | null {
  const place = ({ chainPosition = 0 }: RecentVerify) =>
    Number.isSafeInteger(chainPosition) ? chainPosition : 0;
  return verifies
    .filter((verify) => verify.taskId === taskId && place(verify) > 0)
    .filter((verify) => !workspacePath || verify.workspace === workspacePath)
    .reduce<RecentVerify | null>(
      (newest, verify) => (newest && place(newest) > place(verify) ? newest : verify),
      null,
    );
}
