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
  /** There was no good answer. Only a refusal with a code is sure to have changed nothing. */
  | ({ kind: "refused" } & ActFailure);

/** Why an action failed. Few refusals have a code, so its absence says nothing. */
export type ActFailure = { message: string } & Partial<Refusal>;

interface ActOptions {
  /** Loads the changed data into the page. If this fails, the action still counts as done. */
  refresh?: () => Promise<unknown>;
}

/**
 * Runs an action, waits for the refresh after it, and turns an error into a message. It never
 * throws.
 */
export async function sendAct<Answer>(
  act: () => Promise<Answer>,
  { refresh }: ActOptions = {},
): Promise<ActOutcome<Answer>> {
  try {
    const answer = await act();
    await refresh?.().catch(() => undefined);
    const warning = writeWarningOf(answer);
    return { kind: "done", answer, ...(warning !== undefined && { warning }) };
  } catch (error) {
    return { kind: "refused", message: sentenceText(error), ...refusalOf(error) };
  }
}
