import { useState } from "react";
import { LinkButton } from "../components/ui/LinkButton.js";
import { sentenceText } from "../lib/errorTexts.js";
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

  if (own) {
    return (
      <div className="stack" data-testid={testId}>
        <p title={own}>
          <b>Repository · {repoDisplayName(own)}</b> · of this task
        </p>
        <p className="hint">{isolatedCopyNote}</p>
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
      <p className="hint" role="status">
        {outcome}
      </p>
    </div>
  );
}
