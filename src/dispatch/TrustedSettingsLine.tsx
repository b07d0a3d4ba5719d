/*
 * Reads which settings the repository brings and how the operator answered, and puts that into one
 * sentence with a link to change it. Board, agent, copy and repository together form the place
 * that is asked about. The link reads the settings anew, asks the question again and then
 * refreshes the line.
 */
import type { SettingsAnswer } from "../../common/agents/repositorySettings.js";
import { askAgain, useSettingsAnswers } from "../agents/trustRepository.js";
import { useBoard } from "../board/useBoard.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { notify } from "../lib/notify.js";
import { pathName } from "../lib/pathName.js";
import { sendAct } from "../lib/sendAct.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import { copiesOfTask } from "./startPlace.js";
import { useWorkPlace } from "./useTaskRepository.js";

/**
 * An answer without an entry here gives no sentence, and the line isn't drawn at all.
 */
const SAID: Partial<Record<SettingsAnswer, (repository: string) => string>> = {
  trusted: (name) => `Claude Code uses the settings that ${name} brings.`,
  byHand: (name) => `Claude Code uses the settings that ${name} brings, since you told it to.`,
  declined: (name) => `Claude Code starts without the settings that ${name} brings.`,
};

/** Where a task is started, says whether its agent uses what the repository brings for it. */
export function TrustedSettingsLine({ taskId, agentId }: { taskId: string; agentId: string }) {
  const boardFolderPath = useBoard((board) => board.folderPath) ?? "";
  const copy = useBoard(
    ({ opsSnapshot }) => opsSnapshot && copiesOfTask(opsSnapshot, { taskId, agentId }).own,
  );
  const repository = useWorkPlace(taskId, agentId);
  const place = {
    boardFolderPath,
    agentId,
    copy: copy ?? undefined,
    repository: repository ?? undefined,
  };
  // `place` is a new object at each render, so its text form serves as the key. Equal places give
  // equal text.
  const identity = JSON.stringify(place);
  const bridge = getTavrinBridge();
  // The key joins the value from `useSettingsAnswers` to the place, while the identity holds the
  // place alone.
  const { value: settings, refresh } = useKeyedBridgeRead(
    `${useSettingsAnswers()} ${identity}`,
    async () => (await bridge?.repositorySettings(place)) ?? null,
    { identity: () => identity },
  );
  const said = settings && SAID[settings.answer]?.(pathName(settings.repository));
  if (!bridge || !said) return null;
  const change = async () => {
    const outcome = await sendAct(async () => {
      // They may have changed since this line was drawn.
      const now = await bridge.repositorySettings(place);
      // Asks about what was read just now, so the answer fits the present fingerprint. If there
      // are no settings any more, nothing is asked.
      return now && (await askAgain(bridge, place, now));
    });
    if (outcome.kind === "refused") notify.error(outcome.message);
    // Runs after a refusal too, so the line shows the stored answer whatever came of the press.
    refresh();
  };
  return (
    <p className="hint">
      {said}{" "}
      {settings.answer !== "byHand" && (
        <LinkButton onClick={() => void change()}>Change</LinkButton>
      )}
    </p>
  );
}
