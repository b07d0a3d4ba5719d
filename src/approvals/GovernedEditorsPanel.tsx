/*
 * Renders the recent turns and sessions from the board's record as one list, turns first. The
 * state from recordViewState decides what appears: the rows when the record is verified, otherwise
 * a sentence that says why they are held back. Turn and Session each turn their own kind of entry
 * into a title and a note, and both leave the layout of the row to Activity.
 */
import type { ReactNode } from "react";
import type { AcpActivity } from "../../common/board/opsSnapshot.js";
import { eventChainTexts } from "../board/eventChainProblem.js";
import { Measured } from "../components/ui/Measured.js";
import { countNoun } from "../lib/shortTexts.js";
import { type RecordReads, recordViewState } from "./recordReads.js";

/** Shows what agents did in other editors. Only what went through Ostrand's relay is known. */
export function GovernedEditorsPanel(reads: RecordReads) {
  const state = recordViewState(reads);
  const { sessions, turns } = reads.ops?.recentAcp ?? { sessions: [], turns: [] };
  // Empty lists mean that nothing happened only if the record is verified. In the other states
  // they may just stand for data that hasn't arrived, so the panel stays and gives the reason.
  if (state === "verified" && sessions.length + turns.length === 0) return null;
  return (
    <section className="stack" aria-label="Governed agents in other editors">
      <h2>Governed agents in other editors</h2>
      <p className="hint">
        Sessions run through the Ostrand ACP relay (Devin Desktop, Zed). The counts cover the
        permission requests the agent sent; the agent runs its own tools, so this is not a full log
        of what it did.
      </p>
      {state === "verified" ? (
        <ul className="rows">
          {turns.map((turn) => (
            <Turn key={turn.chainHash} {...turn} />
          ))}
          {sessions.map((session) => (
            <Session key={session.chainHash} {...session} />
          ))}
        </ul>
      ) : (
        <p>{UNSHOWN[state]}</p>
      )}
    </section>
  );
}

/**
 * Needs an entry for each state other than "verified", because the panel looks the sentence up by
 * state without a fallback.
 */
const UNSHOWN = {
  reading: "Reading…",
  unreadable: "The board’s record couldn’t be read.",
  changed: eventChainTexts.changedAcpPanel,
  unverified: "The board’s record is not verified.",
} as const;

/**
 * The key type includes null so that a turn without a stop reason can be looked up as it is. Null
 * and unlisted reasons find nothing, and the title then reads "Turn ended".
 */
const acpStopReasonTexts: ReadonlyMap<string | null, string> = new Map([
  ["end_turn", "finished"],
  ["max_tokens", "stopped at its token limit"],
  ["max_turn_requests", "stopped at its request limit"],
  ["refusal", "refused the request"],
  ["cancelled", "was cancelled"],
]);

/**
 * A failed turn is titled as failed whatever its stop reason says. The spread supplies
 * chainPosition and at to Activity. It comes last, so a title or note field in the entry would
 * replace the one set here.
 */
function Turn(turn: AcpActivity["turns"][number]) {
  const { failed, stopReason, permissionRequests, refusedByGuard, forwardedToEditor } = turn;
  return (
    <Activity
      title={
        failed ? (
          <b className="alarm">Turn failed</b>
        ) : (
          <b>Turn {acpStopReasonTexts.get(stopReason) ?? "ended"}</b>
        )
      }
      note={turn.canonAdded && "canon added"}
      {...turn}
    >
      {countNoun(permissionRequests, "permission request")} · {refusedByGuard} refused by the guard
      · {forwardedToEditor} asked in the editor
    </Activity>
  );
}

function Session(session: AcpActivity["sessions"][number]) {
  return (
    <Activity
      title={<b>Session opened with {session.downstreamName}</b>}
      note={session.mcpServers.includes("corvane") && "Ostrand tools attached"}
      {...session}
    />
  );
}

interface ActivityProps {
  title: ReactNode;
  /**
   * False comes from the && expressions in Turn and Session and means that there is no note.
   */
  note: string | false;
  chainPosition: number;
  at: string;
  children?: ReactNode;
}

/**
 * The note goes before the record number, as in "canon added · record #12", and without one the
 * text is just "record #12". The time is shown in the viewer's own locale and time zone.
 */
function Activity({ title, note, chainPosition, at, children }: ActivityProps) {
  return (
    <li className="decided">
      <p className="line">
        {title}
        {children && <span>{children}</span>}
        <Measured className="muted">
          {note && `${note} · `}record #{chainPosition}
        </Measured>
        <time className="hint end">{new Date(at).toLocaleString()}</time>
      </p>
    </li>
  );
}
