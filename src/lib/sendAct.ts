import { type Refusal, refusalOf } from "../../common/lib/refusals.js";
import { sentenceText, writeWarningOf } from "./errorTexts.js";

/** What became of an act of the operator. */
export type ActOutcome<Answer> =
  | {
      kind: "done";
      answer: Answer;
      /** "Saved, but …": for the receipt, since the act must not be repeated. */
      warning?: string;
    }
  /** Nothing was changed. */
  | ({ kind: "refused" } & ActFailure)
  /** It failed on its way, and may have changed something. */
  | ({ kind: "uncertain" } & ActFailure);

/** Why an act failed, with the code of a refusal that has one. */
export type ActFailure = { message: string } & Partial<Refusal>;

interface ActOptions {
  /** Brings the act's effects to the page. It has failures of its own, which aren't the act's. */
  refresh?: () => Promise<unknown>;
  /** Tells refusals from failures. Default: every error is a refusal. */
  isRefusal?: (error: unknown) => boolean;
}

/** Sends an act, waits for the refresh after it, and words its failure. It never throws. */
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
