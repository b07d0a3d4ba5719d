import type { RecentDispatch } from "../../../common/board/opsSnapshot.js";
import { membersOf, textOrAbsent } from "../../../common/lib/json.js";
import { examFilePath } from "../../copies/examFiles.js";
import { pathPresent } from "../../platform/wholeFiles.js";
import { mayLookAt } from "../../record/ownOrders.js";

/**
 * Tells of lanes that began without checks whether there are any to run now. Not where the repository
 * has path rules, since only a run compares the work with them.
 */
export function withChecksNow(
  boardFolderPath: string,
  dispatches: readonly RecentDispatch[],
): Promise<RecentDispatch[]> {
  return Promise.all(
    dispatches.map(async (dispatch) => {
      const copy = textOrAbsent(dispatch.pin?.sandboxWorkspace);
      const hadNone = [dispatch.pin?.verifyConfig, dispatch.pin?.policyConfig].every(
        (file) => membersOf(file).present === false,
      );
      if (!copy || !hadNone || !mayLookAt(boardFolderPath, copy)) return dispatch;
      if (!(await pathPresent(copy))) return dispatch;
      return { ...dispatch, hasChecksNow: await pathPresent(examFilePath(copy, "verify.json")) };
    }),
  );
}
