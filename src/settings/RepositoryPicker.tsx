import { useState } from "react";
import { boardOverlapText } from "../../common/repository/boardOverlap.js";
import { useBoard } from "../board/useBoard.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { sentenceText } from "../lib/errorTexts.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import {
  chooseDefaultRepository,
  isolatedCopyNote,
  repoDisplayName,
  useDefaultRepoPath,
} from "../lib/workSettings.js";

interface Props {
  /** The operator's choice counts for this task, and for the next ones. */
  taskId?: string | null;
  /** The repository that belongs to the task, so that no choice would count. */
  own?: string | null;
  onChange?: () => void;
  disabled?: boolean;
  testId?: string;
}

/** Shows the repository that agents get a copy of, and lets the operator choose another. */
export function RepositoryPicker({ taskId, own, onChange, disabled, testId }: Props) {
  const boardFolderPath = useBoard((board) => board.folderPath);
  const task = { boardFolderPath, taskId };
  const repo = useDefaultRepoPath(task);
  const [choosing, setChoosing] = useState(false);
  const [outcome, setOutcome] = useState("");

  async function choose(): Promise<void> {
    setChoosing(true);
    try {
      const chosen = await chooseDefaultRepository(task);
      if (!chosen) return;
      onChange?.();
      setOutcome(`Repository set to ${repoDisplayName(chosen)} — the default for the next task.`);
    } catch (error) {
      setOutcome(sentenceText(error));
    } finally {
      setChoosing(false);
    }
  }

  // As high in both cases: whose repository it is becomes known while a button below is in use.
  return (
    <div className="stack" data-testid={testId}>
      <p title={own ?? repo ?? undefined}>
        <b>Repository · {repoDisplayName(own ?? repo)}</b> ·{" "}
        {own ? (
          "of this task"
        ) : (
          <LinkButton busy={choosing} disabled={disabled} onClick={() => void choose()}>
            {repo ? "Change" : "Choose a folder"}
          </LinkButton>
        )}
      </p>
      <p className="hint">{isolatedCopyNote}</p>
      <p className="hint" role="status">
        {outcome}
      </p>
    </div>
  );
}

/**
 * Says before an agent runs that its work couldn't be merged, because the board lies there. It comes
 * a moment later than the page, so it belongs below the buttons.
 */
export function BoardNote({ taskId, own }: Pick<Props, "taskId" | "own">) {
  const boardFolderPath = useBoard((board) => board.folderPath);
  const repo = useDefaultRepoPath({ boardFolderPath, taskId });
  const repository = own ?? repo;
  const key = repository && boardFolderPath && JSON.stringify([repository, boardFolderPath]);
  const { value: overlap } = useKeyedBridgeRead(key || null, async () =>
    repository && boardFolderPath
      ? await getTavrinBridge()?.boardInRepository({ path: repository, boardFolderPath })
      : null,
  );
  return overlap && <p className="pending">{boardOverlapText(overlap)}</p>;
}
