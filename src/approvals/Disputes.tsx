/*
 * Joins the parts of the authority snapshot for display: each dispute gets its resolution, and
 * through that the operator's ruling on the same question. Both ways of settling run through one
 * function, which unfolds the dispute after a success. Doubts about the record come first: a
 * notice when it can't be verified, and a list of rulings that it doesn't know.
 */
import { useState } from "react";
import type {
  AuthoritySnapshot,
  DisputeRecord,
  OperatorOverride,
  Stored,
} from "../../common/authority/authority.js";
import { displayText } from "../../common/lib/displayText.js";
import { Banner } from "../components/ui/Banner.js";
import { EmptyState } from "../components/ui/EmptyState.js";
import { emptyStates } from "../lib/emptyStates.js";
import type { Authority } from "./authorityClient.js";
import { DisputeCard } from "./DisputeCard.js";
import { FileDisputeForm } from "./FileDisputeForm.js";
import { WordsToRuleOn } from "./WordsToRuleOn.js";

/**
 * Shows the disagreements between agents and how they were settled, with a form to file a new one.
 */
export function Disputes({ authority }: { authority: Authority }) {
  const { snapshot, settlingId, resolve, rule } = authority;
  // Ids of the unfolded disputes; several can be open at once. Each change makes a new set,
  // because React ignores an update that returns the same object.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());

  const toggle = (id: string) =>
    setExpanded((before) => {
      const others = [...before].filter((each) => each !== id);
      return new Set(before.has(id) ? others : [...others, id]);
    });
  /** Opens a dispute that was just settled, so that the operator sees how. */
  async function settle({ id }: DisputeRecord, act: () => Promise<boolean>): Promise<boolean> {
    const isSettled = await act();
    // Other disputes can have been toggled during the wait, so the id is added to the current set
    // and not to the one from before. A failure leaves everything as it was.
    if (isSettled) setExpanded((before) => new Set([...before, id]));
    return isSettled;
  }
  // Before the first snapshot neither the disputes nor their empty state show, but the form is
  // already there.
  return (
    <section className="stack">
      <h2>Disputes</h2>
      <div className="disputes">
        <div className="stack">
          {snapshot && isUnproven(snapshot) && (
            <p className="pending">
              The board’s record doesn’t verify, so nothing can be settled before it is repaired.
            </p>
          )}
          <UnrecordedRulings of={snapshot?.operatorOverrides ?? []} />
          {snapshot?.disputes.length === 0 && (
            <EmptyState title={emptyStates.disputes.title}>{emptyStates.disputes.body}</EmptyState>
          )}
          {snapshot?.disputes.map((dispute) => {
            const resolutions = snapshot.resolutions.filter(
              ({ disputeId }) => disputeId === dispute.id,
            );
            // A resolution on the record wins wherever it stands in the list. Without one the
            // first is shown, and the card still offers to resolve the dispute.
            const resolution = resolutions.find(({ isOnRecord }) => isOnRecord) ?? resolutions[0];
            // The ruling is found by the question hash of the resolution, so a dispute that has no
            // resolution yet gets none. Rulings off the record are passed over. settlingId names
            // one dispute, so only its card is busy.
            return (
              <DisputeCard
                key={dispute.id}
                dispute={dispute}
                resolution={resolution}
                ruling={snapshot.operatorOverrides.find(
                  ({ questionHash, isOnRecord }) =>
                    isOnRecord && questionHash === resolution?.questionHash,
                )}
                resolving={settlingId === dispute.id}
                expanded={expanded.has(dispute.id)}
                onToggle={() => toggle(dispute.id)}
                onResolve={() => void settle(dispute, () => resolve(dispute))}
                onRule={(verdict) => settle(dispute, () => rule(dispute, verdict))}
              />
            );
          })}
        </div>
        <FileDisputeForm fileDispute={authority.fileDispute} />
      </div>
    </section>
  );
}

/** Whether it can't be told what of this is on the record. */
function isUnproven({ disputes, operatorOverrides }: AuthoritySnapshot): boolean {
  // Null means that it can't be told, unlike false, which means that the record doesn't have the
  // entry. A single null is enough for the notice.
  return [...disputes, ...operatorOverrides].some(({ isOnRecord }) => isOnRecord === null);
}

/** Anybody can write the file of rulings, so one that the record doesn't know is shown as such. */
function UnrecordedRulings({ of: rulings }: { of: readonly Stored<OperatorOverride>[] }) {
  // Compares with false, so that rulings with null are left to the notice about the record and
  // aren't accused here.
  const unrecorded = rulings.filter(({ isOnRecord }) => isOnRecord === false);
  if (unrecorded.length === 0) return null;
  return (
    <Banner tone="alarm" title="Rulings that are not on the record">
      <p>They stand in the board’s files alone, so they decide nothing.</p>
      {unrecorded.map(({ id, question, verdict }) => (
        <p key={id}>
          <WordsToRuleOn text={question} /> <b>{displayText(verdict)}</b>
        </p>
      ))}
    </Banner>
  );
}
