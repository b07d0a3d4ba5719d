import { type Refusal, refusalOf } from "../../common/lib/refusals.js";
import { sentenceText, writeWarningOf } from "./errorTexts.js";

/** The result of an action that the operator started. */
export type ActOutcome<Answer> =
  | {
      kind: "done";
      answer: Answer;
      /**
       * Says what went wrong after the change was saved. It is shown with the receipt, because the
       * action must not be repeated.
       */
      warning?: string;
    }
  /** The action was refused, and nothing was changed. */
  | ({ kind: "refused" } & ActFailure)
  /** The action failed on the way, and may have changed something. */
  | ({ kind: "uncertain" } & ActFailure);

/** Why an action failed. Some refusals also have a code. */
export type ActFailure = { message: string } & Partial<Refusal>;

interface ActOptions {
  /** Loads the changed data into the page. If this fails, the action still counts as done. */
  refresh?: () => Promise<unknown>;
  /** Tells a refusal from a failure on the way. By default, every error is a refusal. */
  isRefusal?: (error: unknown) => boolean;
}

/**
 * Runs an action, waits for the refresh after it, and turns an error into a message. It never
 * throws.
 */
export async function sendAct<Answer>(
  act: () => Promise<Answer>,
  { refresh, isRefusal = () => true }: ActOptions = {},
): Promise<ActOutcome<Answer>> {
  try {
    const answer = await act();
    await refresh?.().catch(() => undefined);
    const warning = writeWarningOf(answer);
    return { kind: "done", answer, ...(warning !== undefined && { warning }) };
  } catch (error) {
    const failure: ActFailure = { message: sentenceText(error), ...refusalOf(error) };
    if (isRefusal(error)) return { kind: "refused", ...failure };
    await refresh?.().catch(() => undefined);
    return { kind: "uncertain", ...failure };
  }
}
