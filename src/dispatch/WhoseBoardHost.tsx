/*
 * Shows the open board question as a dialog and passes the operator's choice to its `answer`
 * function. Yes gives true, No gives false, and closing the dialog gives null, so closing isn't
 * taken for a no. The dialog also lists what a yes would let in, namely the repositories and the
 * words for the agents, and leaves out whichever list is empty.
 */
import { useStore } from "zustand";
import { withHiddenAsCodes } from "../../common/lib/displayText.js";
import { Button } from "../components/ui/Button.js";
import { Dialog } from "../components/ui/Dialog.js";
import { Measured } from "../components/ui/Measured.js";
import { PartOfList } from "../components/ui/PartOfList.js";
import { Words } from "./WhoseWords.js";
import { boardQuestion } from "./whoseBoard.js";

/**
 * The step given to the list of repositories, whose length the board determines.
 */
const SHOWN_REPOSITORIES = 10;

/** Asks once whether a board is the operator's that this profile doesn't know. */
export function WhoseBoardHost() {
  const question = useStore(boardQuestion, ({ open }) => open);
  if (!question) return null;
  // `folderPath` also keys the dialog, so a question about another board starts with a fresh one.
  // Paths pass through `withHiddenAsCodes` before they are shown, so that hidden characters can't
  // disguise a folder.
  const { folderPath, repositories, words, answer } = question;
  return (
    <Dialog
      key={folderPath}
      open
      role="alertdialog"
      eyebrow={withHiddenAsCodes(folderPath)}
      title="Is this board yours?"
      onClose={() => answer(null)}
      footer={
        <>
          <Button onClick={() => answer(false)}>No</Button>
          <Button onClick={() => answer(true)}>Yes, it is mine</Button>
        </>
      }
    >
      <p>
        This profile doesn’t know it yet. If you say yes, what was started on it counts as started
        by you.
      </p>
      {repositories.length > 0 && (
        <section className="stack">
          <p>Ostrand then works in these repositories, whose settings can start programs:</p>
          <PartOfList items={repositories} step={SHOWN_REPOSITORIES}>
            {(shown) =>
              shown.map((folder) => <Measured key={folder}>{withHiddenAsCodes(folder)}</Measured>)
            }
          </PartOfList>
        </section>
      )}
      {words.size > 0 && (
        <section>
          <p>Your agents then get these words as yours:</p>
          <Words
            tasks={Array.from(words, ([taskId, task]) => ({
              heading: `${taskId} · ${task.title}`,
              words: task,
            }))}
          />
        </section>
      )}
      <p className="hint">
        You are asked once. After a no, you can still say so in a task’s notes.
      </p>
    </Dialog>
  );
}
