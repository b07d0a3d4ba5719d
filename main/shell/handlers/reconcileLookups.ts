import path from "node:path";
import type { RecentVerify } from "../../../common/board/opsSnapshot.js";
import { readOpsSnapshot } from "../../board/readModel/readOpsSnapshot.js";
import { pastedTextOf } from "../../board/returns/manualReturn.js";
import { readReturnReportBody } from "../../board/returns/returnReport.js";

/** What the reconcile call needs to know of a lane that only this computer can tell. */

/** Other agents and the operator write there too. */
const SHARED_FILES = /^(?:queue|inbox|handoffs)[\\/]/i;

/** The agent's own account: its report when there is one to read, else what the return said. */
export async function readLaneNarrative(request: {
  boardFolderPath: string;
  reportPath?: string;
  fallback?: string;
}): Promise<string> {
  const { boardFolderPath, reportPath, fallback = "" } = request;
  if (boardFolderPath && reportPath) {
    const report = await readReturnReportBody({ boardFolderPath, reportPath });
    if (report.ok && !SHARED_FILES.test(path.relative(boardFolderPath, report.path))) {
      const words = pastedTextOf(report.body);
      if (words.trim()) return words;
    }
  }
  return fallback.trim();
}

/** The lane's newest verification on the validated record. Its place there decides, not its time. */
export async function readNewestVerify(request: {
  boardFolderPath: string;
  taskId: string;
  workspacePath?: string;
}): Promise<RecentVerify | null> {
  const board = await readOpsSnapshot(request.boardFolderPath);
  // On a busy board an open lane's verification has long left the recent list.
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
