import type { TavrinBridge } from "../../common/bridge.js";
import type { Board } from "../board/boardClient.js";
import { answerWithin } from "../lib/answerWithin.js";
import { sentenceText } from "../lib/errorTexts.js";

export type DefaultBoardOutcome = { ok: true } | { ok: false; reason: string };

let attempt: Promise<DefaultBoardOutcome> | undefined;

/**
 * Creates and opens a board for an operator who has none. Calls made meanwhile share the same
 * attempt.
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
    // The reason stays empty, because the board client already shows why the folder can't be
    // opened.
    return (await scan(answer.folder, { connect: true }))
      ? { ok: true }
      : { ok: false, reason: "" };
  } catch (error) {
    return { ok: false, reason: sentenceText(error) || NOT_MADE };
  }
}

/** Returns true only if a board was opened within this time. */
export async function openedWithin(
  opening: Promise<DefaultBoardOutcome> | undefined,
  timeMs: number,
): Promise<boolean> {
  const outcome = opening && (await answerWithin(timeMs, opening));
  return outcome?.ok === true;
}
