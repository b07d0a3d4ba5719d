import type { CrashDiagnosis } from "../../common/board/boardRecord.js";
import type { TavrinBridge } from "../../common/bridge.js";

const WRITER_PAUSE_MS = 200;
const DIAGNOSES = 10;

/**
 * There is no diagnosis while somebody is writing to the board. That usually takes a moment, so
 * this tries again.
 */
export async function diagnoseCrash(
  bridge: Pick<TavrinBridge, "boardCrashDiagnosis">,
  boardFolderPath: string,
): Promise<CrashDiagnosis> {
  for (let tries = 1; ; tries += 1) {
    const diagnosis = await bridge.boardCrashDiagnosis(boardFolderPath);
    if (diagnosis.reason !== "writer" || tries === DIAGNOSES) return diagnosis;
    await new Promise((resolve) => setTimeout(resolve, WRITER_PAUSE_MS));
  }
}
