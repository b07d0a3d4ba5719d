/*
 * Lets the operator say which repositories named by the board are his, and take back an earlier
 * no. Both components read the same list from the board's snapshot: one asks about entries that
 * aren't declined, the other shows the declined ones that belong to given tasks. Answers go
 * through `useAnswer`, which sends them over the bridge and then refreshes the board, so a row
 * changes place only once the new snapshot arrives.
 */
import { useState } from "react";
import { withHiddenAsCodes } from "../../common/lib/displayText.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { PartOfList } from "../components/ui/PartOfList.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { sentenceText } from "../lib/errorTexts.js";
import { boardClient, useBoard } from "./useBoard.js";

/** How many are listed at first. */
const SHOWN = 10;

/** Asks whether the repositories are the operator's that only the board names. */
export function UnknownRepositories() {
  const repositories = useBoard((board) => board.opsSnapshot?.unknownRepositories);
  const { answer, problem } = useAnswer();
  // `flatMap` filters and maps in one step: an empty array drops a declined entry, and a plain
  // folder is added as it is.
  const folders = (repositories ?? []).flatMap(({ folder, isDeclined }) =>
    isDeclined ? [] : folder,
  );
  if (folders.length === 0) return null;
  // The default only satisfies the type, since the list can't be empty here.
  const [only = ""] = folders;
  const isOne = folders.length === 1;
  const title = isOne
    ? `This board names work in ${withHiddenAsCodes(only)}. Is this repository yours?`
    : `This board names work in ${folders.length} repositories. Which ones are yours?`;
  return (
    <Banner tone="pending" role="status" title={title}>
      <div className="stack">
        <p>
          {isOne ? "Its" : "Their"} settings can start programs, so Ostrand doesn’t look at this
          work until you say yes.
        </p>
        {problem}
        <PartOfList items={folders} step={SHOWN}>
          {(shown) =>
            shown.map((folder) => (
              <p key={folder} className="line">
                <Button small onClick={() => void answer([folder], false)}>
                  No
                </Button>
                <Button small single onClick={() => void answer([folder], true)}>
                  Yes, it is mine
                </Button>
                {!isOne && withHiddenAsCodes(folder)}
              </p>
            ))
          }
        </PartOfList>
        {!isOne && (
          <p className="line">
            <Button small single onClick={() => void answer(folders, true)}>
              All {folders.length} are mine
            </Button>
          </p>
        )}
      </div>
    </Banner>
  );
}

/** The repositories of these tasks that the operator said aren't his. */
export function OthersRepositories({ taskIds }: { taskIds: readonly string[] }) {
  // Before the first snapshot this is undefined, and the component then renders nothing.
  const repositories = useBoard((board) => board.opsSnapshot?.unknownRepositories);
  const { answer, problem } = useAnswer();
  return repositories?.map(({ folder, isDeclined, taskIds: named }) => {
    // One shared task is enough: tasks A and B match a repository that is named by B and C.
    if (!isDeclined || !taskIds.some((taskId) => named.includes(taskId))) return null;
    return (
      <li key={folder}>
        {problem}
        <p className="line">
          <span className="hint">
            Ostrand doesn’t look at the work in {withHiddenAsCodes(folder)}, which isn’t yours.
          </span>
          <Button small single onClick={() => void answer([folder], true)}>
            It is mine
          </Button>
        </p>
      </li>
    );
  });
}

/**
 * Each component that calls this has its own `problem`, so a failed answer is reported only where
 * it was given.
 */
function useAnswer() {
  const [problem, setProblem] = useState("");
  const answer = async (folders: readonly string[], areOwn: boolean) => {
    try {
      // The folders are sent one after another. If the second of three fails, the first stays
      // answered, the third isn't sent, and the refresh is skipped.
      for (const folder of folders) await getTavrinBridge()?.knowRepository(folder, areOwn);
      setProblem("");
      await boardClient.getState().refresh();
    } catch (error) {
      // This also catches a failed refresh, so the message can appear although the answers were
      // taken.
      setProblem(sentenceText(error));
    }
  };
  return { answer, problem: problem && <p role="alert">{problem}</p> };
}
