import { BoardStatusLines } from "../board/BoardStatusLines.js";

interface Props {
  /** Notes about the operator's last actions. */
  notes: readonly (string | null)[];
  /** The list shows a failed read itself, so it isn't repeated here. */
  shownInBody: boolean;
}

/** Says which board this is, and why something on the page may be outdated or can't be changed. */
export function MyWorkNotes({ notes, shownInBody }: Props) {
  return (
    <>
      {notes.map(
        (note) =>
          note && (
            <p key={note} role="status">
              {note}
            </p>
          ),
      )}
      <BoardStatusLines shownInBody={shownInBody} />
    </>
  );
}
