import { useState } from "react";
import { withHiddenAsCodes } from "../../common/lib/displayText.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { sentenceText } from "../lib/errorTexts.js";
import { boardClient, useBoard } from "./useBoard.js";

/** Asks whether the repositories are the operator's that only the board names. */
export function UnknownRepositories() {
  const repositories = useBoard((board) => board.opsSnapshot?.unknownRepositories);
  const { answer, problem } = useAnswer();
  return repositories?.map(({ folder, isDeclined }) => {
    if (isDeclined) return null;
    return (
      <Banner
        key={folder}
        tone="pending"
        role="status"
        title={`This board names work in ${withHiddenAsCodes(folder)}. Is this repository yours?`}
      >
        <p>
          Its settings can start programs, so Ostrand doesn’t look at this work until you say yes.
        </p>
        {problem}
        <p className="line">
          <Button small onClick={() => void answer(folder, false)}>
            No
          </Button>
          <Button small onClick={() => void answer(folder, true)}>
            Yes, it is mine
          </Button>
        </p>
      </Banner>
    );
  });
}

/** The repositories of these tasks that the operator said aren't his. */
export function OthersRepositories({ taskIds }: { taskIds: readonly string[] }) {
  const repositories = useBoard((board) => board.opsSnapshot?.unknownRepositories);
  const { answer, problem } = useAnswer();
  return repositories?.map(({ folder, isDeclined, taskIds: named }) => {
    if (!isDeclined || !taskIds.some((taskId) => named.includes(taskId))) return null;
    return (
      <li key={folder}>
        {problem}
        <p className="line">
          <span className="hint">
            Ostrand doesn’t look at the work in {withHiddenAsCodes(folder)}, which isn’t yours.
          </span>
          <Button small onClick={() => void answer(folder, true)}>
            It is mine
          </Button>
        </p>
      </li>
    );
  });
}

function useAnswer() {
  const [problem, setProblem] = useState("");
  const answer = async (repository: string, isOwn: boolean) => {
    try {
      await getTavrinBridge()?.knowRepository(repository, isOwn);
      setProblem("");
      await boardClient.getState().refresh();
    } catch (error) {
      setProblem(sentenceText(error));
    }
  };
  return { answer, problem: problem && <p role="alert">{problem}</p> };
}
