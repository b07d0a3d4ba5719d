/*
 * Lays out the record of one task: its state, owner and reviewer, what the agent last said, the
 * evidence references and the controls that the caller passes in. The packet comes in whole, and
 * the latest signal, the labels and the link to the board are derived from it at each render.
 * Statements by the agent are marked as its own report, apart from the state of the task record.
 */
import type { ReactNode } from "react";
import { latestAgentSignal } from "../board/agentReturn.js";
import { boardFocusLink } from "../board/focusRequests.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { packetStateLabel, reportedStateLabel } from "../board/stateLabels.js";
import { useAgentNames } from "../board/useAgentNames.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { Facts } from "../components/ui/Facts.js";
import { PageLink } from "../components/ui/PageLink.js";

interface Props {
  packet: PacketRecord;
  /**
   * Goes into the state label together with the packet's state, so the caller has to work it out.
   */
  acceptedWithOverride: boolean;
  /** The actions on the task. */
  controls: ReactNode;
}

/** What the record says about a task, shown separately from what its run does. */
export function RecordedWork({ packet, acceptedWithOverride, controls }: Props) {
  // Each evidence reference is also the React key of its list item, so the list relies on the
  // references being distinct.
  const { id, title, state, evidenceRefs } = packet;
  const nameOf = useAgentNames();
  // There may be no signal, and one that exists can lack a state, a verdict or a next step, so
  // each is tested on its own.
  const said = latestAgentSignal(packet);
  // The target has two parts, and the page link must get both, or the state is lost on the way.
  const review = boardFocusLink(id);
  return (
    <section className="recorded-work stack" aria-label={`Recorded work of ${id}`}>
      <header className="line">
        <h2>Recorded work · {id}</h2>
        <PageLink className="end" to={review.to} state={review.state}>
          Review and controls
        </PageLink>
      </header>
      <h3>{title}</h3>
      <Facts
        facts={[
          ["Task record", packetStateLabel(state, { acceptedWithOverride })],
          ["Owner", packet.owner ? nameOf(packet.owner) : "Not assigned"],
          ["Reviewer", packet.reviewer ? nameOf(packet.reviewer) : "Not assigned"],
        ]}
      />
      {said?.state && (
        <p>Agent says: {reportedStateLabel(said.state)} (its own report, not checked)</p>
      )}
      <p>{said?.verdict || "No return verdict has been recorded."}</p>
      {said?.next && <p>Next: {said.next}</p>}
      {controls && (
        <>
          <h3>Direct this task</h3>
          {controls}
        </>
      )}
      <Disclosure summary={`Evidence references (${evidenceRefs.length})`}>
        {evidenceRefs.length === 0 ? (
          <p>No evidence references recorded.</p>
        ) : (
          <ul>
            {evidenceRefs.map((reference) => (
              <li key={reference}>
                <code>{reference}</code>
              </li>
            ))}
          </ul>
        )}
      </Disclosure>
      <p className="hint">
        The task record's statements are agent reports, not independent verification.{" "}
        <PageLink to="/chain">Open record</PageLink> · <PageLink to="/drift">Drift check</PageLink>
      </p>
    </section>
  );
}
