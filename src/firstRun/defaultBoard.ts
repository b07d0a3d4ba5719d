import type { TavrinBridge } from "../../common/bridge.js";
import type { Board } from "../board/boardClient.js";
import { answerWithin } from "../lib/answerWithin.js";
import { sentenceText } from "../lib/errorTexts.js";

export type DefaultBoardOutcome = { ok: true } | { ok: false; reason: string };

let attempt: Promise<DefaultBoardOutcome> | undefined;

/**
 * Makes a board for an operator who has none, and opens it. Whoever asks while one is being made
 * waits for that one.
 */
export function openDefaultBoard(
  bridge: Pick<TavrinBridge, "connectDefaultBoard">,
  scan: Board["scan"],
): Promise<DefaultBoardOutcome> {
  attempt ??= make(bridge, scan).finally(() => {
    attempt = undefined;
  });
  return attempt;
}

const NOT_MADE = "Could not set up a board folder — nothing was changed.";

async function make(
  bridge: Pick<TavrinBridge, "connectDefaultBoard">,
  scan: Board["scan"],
): Promise<DefaultBoardOutcome> {
  try {
    const answer = await bridge.connectDefaultBoard();
    if (!answer.ok) return { ok: false, reason: sentenceText(answer.error) || NOT_MADE };
    // The board client says why a folder can't be opened.
    return (await scan(answer.folder, { connect: true }))
      ? { ok: true }
      : { ok: false, reason: "" };
  } catch (error) {
    return { ok: false, reason: sentenceText(error) || NOT_MADE };
  }
}

/** True only when a board was opened within the time. */
export async function openedWithin(
  opening: Promise<DefaultBoardOutcome> | undefined,
  timeMs: number,
): Promise<boolean> {
  const outcome = opening && (await answerWithin(timeMs, opening));
  return outcome?.ok === true;
}
