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
  const [problem, setProblem] = useState("");
  const know = async (repository: string) => {
    try {
      await getTavrinBridge()?.knowRepository(repository);
      setProblem("");
      await boardClient.getState().refresh();
    } catch (error) {
      setProblem(sentenceText(error));
    }
  };
  return repositories?.map((repository) => (
    <Banner
      key={repository}
      tone="pending"
      role="status"
      title={`This board names work in ${withHiddenAsCodes(repository)}. Is this repository yours?`}
    >
      <p>
        Its settings can start programs, so Ostrand doesn’t look at this work until you say yes.
      </p>
      {problem && <p role="alert">{problem}</p>}
      <p className="line">
        <Button small onClick={() => void know(repository)}>
          Yes, it is mine
        </Button>
      </p>
    </Banner>
  ));
}
