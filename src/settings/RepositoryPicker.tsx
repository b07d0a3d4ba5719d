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
  /** The repository that belongs to the task, if it isn't the default one. */
  own?: string | null;
  onChange?: () => void;
  disabled?: boolean;
  testId?: string;
}

/** Shows the repository that agents get a copy of, and lets the operator choose another. */
export function RepositoryPicker({ own, onChange, disabled, testId }: Props) {
  const repo = useDefaultRepoPath();
  const [choosing, setChoosing] = useState(false);
  const [outcome, setOutcome] = useState("");

  async function choose(): Promise<void> {
    setChoosing(true);
    try {
      const chosen = await chooseDefaultRepository();
      if (!chosen) return;
      onChange?.();
      setOutcome(`Repository set to ${repoDisplayName(chosen)} — the default for the next task.`);
    } catch (error) {
      setOutcome(sentenceText(error));
    } finally {
      setChoosing(false);
    }
  }

  const note = <BoardNote repository={own || repo} />;
  if (own) {
    return (
      <div className="stack" data-testid={testId}>
        <p title={own}>
          <b>Repository · {repoDisplayName(own)}</b> · of this task
        </p>
        <p className="hint">{isolatedCopyNote}</p>
        {note}
      </div>
    );
  }
  return (
    <div className="stack" data-testid={testId}>
      <p title={repo ?? undefined}>
        <b>Repository · {repoDisplayName(repo)}</b> ·{" "}
        <LinkButton busy={choosing} disabled={disabled} onClick={() => void choose()}>
          {repo ? "Change" : "Choose a folder"}
        </LinkButton>
      </p>
      <p className="hint">{isolatedCopyNote}</p>
      {note}
      <p className="hint" role="status">
        {outcome}
      </p>
    </div>
  );
}

/** Says before an agent runs that its work couldn't be merged, because the board lies there. */
function BoardNote({ repository }: { repository: string | null }) {
  const boardFolderPath = useBoard((board) => board.folderPath);
  const key = repository && boardFolderPath && JSON.stringify([repository, boardFolderPath]);
  const { value: overlap } = useKeyedBridgeRead(key || null, async () =>
    repository && boardFolderPath
      ? await getTavrinBridge()?.boardInRepository({ path: repository, boardFolderPath })
      : null,
  );
  return overlap && <p className="pending">{boardOverlapText(overlap)}</p>;
}
