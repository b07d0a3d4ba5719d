import { BoardStatusLines } from "../board/BoardStatusLines.js";

interface Props {
  /** Of what the operator did or asked for. */
  notes: readonly (string | null)[];
  /** The list's place shows the failed read itself. */
  shownInBody: boolean;
}

/** What the board is, and why something on the page may be old or can't be written. */
export function BoardNotes({ notes, shownInBody }: Props) {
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
