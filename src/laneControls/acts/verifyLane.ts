import type {
  PacketVerification,
  PacketVerificationRequest,
} from "../../../common/board/packetVerification.js";
import { keepCheckOutputs } from "../../lanes/checkOutputs.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { sendAct } from "../../lib/sendAct.js";
import { cleanRunTail } from "../../runs/runTail.js";
import type { LaneAct } from "./actProgress.js";

/**
 * Undefined if no checks started on this page are running and there is nothing to show about the
 * last ones.
 */
export type ChecksPhase =
  | { kind: "running" }
  | { kind: "failed"; message: string }
  /**
   * The checks have ended, and there is something to say that isn't in the record, or their result
   * doesn't count. Then the note can be empty.
   */
  | { kind: "noted"; note: string; summary: string };

const UNRECORDED =
  "The checks ran, but the board's record can't be trusted right now, so their result wasn't recorded.";

/**
 * Runs the committed checks in an agent's copy. The result arrives with the next snapshot of the
 * board's record, which `readBoard` gets.
 */
export async function runLaneChecks(
  act: LaneAct<ChecksPhase>,
  request: PacketVerificationRequest,
  readBoard: () => Promise<unknown>,
): Promise<void> {
  const bridge = getTavrinBridge();
  if (!bridge || act.phase()?.kind === "running") return;
  act.set({ kind: "running" });
  const outcome = await sendAct(() => bridge.verifyWorkspace(request));
  if (outcome.kind !== "done") {
    const message = `Verification could not run: ${outcome.message} Nothing was recorded.`;
    act.finish({ kind: "failed", message }, message);
    return;
  }
  const { answer, warning } = outcome;
  // Beside Accept, nobody would look for a caveat.
  const cautions = answer.checks.flatMap(({ passed, hint }) => (passed && hint ? hint : []));
  // Several checks can have the same one.
  const said = cautions.filter((one, at) => !cautions.slice(0, at).join(" ").includes(one));
  const note = answer.signalAppended ? (warning ?? said.join(" ")) : UNRECORDED;
  const outputs = answer.checks
    .filter(({ passed }) => !passed)
    .map(({ name, outputTail, hint, remedy }) => {
      return { name, output: cleanRunTail(outputTail).trim(), hint, remedy };
    })
    .filter(({ output, hint }) => output !== "" || hint);
  const { summary } = answer;
  keepCheckOutputs(request.workspacePath, { summary, outputs });
  // Before that, the page would say that no checks have run.
  await readBoard();
  const isToTell = note !== "" || lacksVerdict(answer);
  act.finish(isToTell ? { kind: "noted", note, summary } : undefined, note || endOf(answer));
}

/** No check failed, and the work doesn't count as passed either. */
function lacksVerdict({ checks, configPin, policy }: PacketVerification): boolean {
  const isAnchored = configPin.status === "intact" && configPin.details.length === 0;
  const canCount = checks.length > 0 && isAnchored && !policy.error;
  return !canCount && checks.every(({ passed }) => passed);
}

function endOf({ summary }: { summary: string }): string {
  return `the checks have ended. ${summary}`;
}
