/*
 * Computes a summary from the snapshot and the ledger's cards, and shows it as a headline, buckets
 * of items and errata. The summary's texts can also be sent to a hosted model, whose prose appears
 * below the buckets as an addition. The computed part never waits for that prose and is complete
 * without it. The memoized summary object links the two: a new one starts a new request.
 */
import { useEffect, useMemo, useState } from "react";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { Chip } from "../../components/ui/Chip.js";
import { Disclosure } from "../../components/ui/Disclosure.js";
import { useLedger } from "../../lanes/ledger/useLedger.js";
import { countNoun } from "../../lib/shortTexts.js";
import { clockStampUtc } from "../../lib/times.js";
import {
  synthesizeTowerNarrative,
  type TowerNarrative,
  towerNarrativeEnabled,
} from "./hostedNarrative.js";
import type { TowerItem } from "./sentenceParts.js";
import { buildTowerSynthesis, type TowerSynthesis } from "./synthesis.js";
import { TowerCitationChips } from "./TowerCitationChips.js";

/** Summarizes the state of all work in a few sentences. It is computed only while it is visible. */
export function TowerSynthesisView({ ops, isFull }: { ops: OpsSnapshot; isFull: boolean }) {
  const { groups } = useLedger();
  // The memo is needed for more than speed. `useNarrative` starts a request whenever this object
  // changes, so building a new one on each render would send a request each time, and the stored
  // answer would cause the next render.
  const synthesis = useMemo(
    () =>
      buildTowerSynthesis(
        ops,
        groups.flatMap(({ cards }) => cards),
      ),
    [ops, groups],
  );
  const narrative = useNarrative(synthesis);
  const { headline, buckets, errata, asOf } = synthesis;
  // Left out entirely if the summary has no time, so the sentence ends without a dangling "as of".
  const time = asOf ? ` · as of ${clockStampUtc(asOf)}` : "";
  return (
    <section className="stack" aria-label="Davuz synthesis">
      {isFull ? (
        <>
          <h2 className="line">
            Davuz synthesis
            <Chip tone="muted">Advisory — never gates</Chip>
          </h2>
          <p className="hint">
            What is happening right now, in one breath — recomposed from the record, every sentence
            cited{time}
          </p>
        </>
      ) : (
        <p className="hint">
          Synthesis — deterministic rollup, every sentence cites its records{time}
        </p>
      )}
      <p>
        <b>{headline}</b>
      </p>
      <div className="buckets">
        {buckets.map(({ label, items }) => (
          <section key={label} className="stack">
            <h3>{label}</h3>
            {items.length === 0 && <p className="faint">— none</p>}
            {items.map((item) => (
              <TowerRollupItem key={item.text} item={item} />
            ))}
          </section>
        ))}
      </div>
      {narrative && <ModelProse narrative={narrative} />}
      <div className="hint stack">
        <span>Errata</span>
        {errata.map(({ text, citations }) => (
          <p key={text} className="line">
            {text}
            <TowerCitationChips citations={citations} />
          </p>
        ))}
      </div>
    </section>
  );
}

/**
 * Shows one sentence, with its records and the lanes or decisions it stands for folded away. The
 * title on the records lists their ids, so they can be seen without opening it.
 */
function TowerRollupItem({ item }: { item: TowerItem }) {
  const { kind, text, citations, folded, errata } = item;
  return (
    <div className="stack">
      <p>{text}</p>
      {citations.length > 0 && (
        <Disclosure
          title={citations.map(({ id }) => id).join(", ")}
          summary={countNoun(citations.length, "record")}
        >
          <p className="line">
            <TowerCitationChips citations={citations} />
          </p>
        </Disclosure>
      )}
      {folded.length > 1 && (
        <Disclosure summary={countNoun(folded.length, kind === "decision" ? "item" : "lane")}>
          <ul>
            {folded.map(({ taskId, note }, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the same task can occur twice, as held and as disputed
              <li key={at}>
                {taskId}
                {note && ` — ${note}`}
              </li>
            ))}
          </ul>
        </Disclosure>
      )}
      {errata.map((erratum) => (
        <p key={erratum} className="hint">
          {erratum}
        </p>
      ))}
    </div>
  );
}

/** Drops answers to an older summary. If the request fails, nothing changes. */
function useNarrative(synthesis: TowerSynthesis): TowerNarrative | null {
  const [narrative, setNarrative] = useState<TowerNarrative | null>(null);
  useEffect(() => {
    // When the feature is off, no request is sent and the narrative stays null, so the view shows
    // just the computed part.
    if (!towerNarrativeEnabled()) return;
    // Belongs to this run of the effect alone. The cleanup below sets it to false when the summary
    // changes or the view unmounts, so a slow answer to summary A can't replace the one to summary
    // B.
    let isCurrent = true;
    const take = (answer: TowerNarrative | null) => {
      // An answer without prose counts as none, which keeps an empty block off the page.
      if (isCurrent) setNarrative(answer?.prose ? answer : null);
    };
    const { headline, buckets } = synthesis;
    // Sends the headline first and then the item texts in the order of the buckets. Citations,
    // folded entries and errata are not passed on.
    const items = buckets.flatMap((bucket) => bucket.items.map(({ text }) => text));
    // Success and failure both end in `take`, so a rejected request is handled and leaves no prose
    // on view. Until the answer arrives, the prose of the previous summary stays visible.
    void synthesizeTowerNarrative([headline, ...items]).then(take, () => take(null));
    // This doesn't cancel the request; it just makes `take` ignore the answer.
    return () => {
      isCurrent = false;
    };
  }, [synthesis]);
  return narrative;
}

/**
 * Labels the prose as advisory and points back to the computed summary as the authority. The
 * model's name is left out if the answer doesn't give one.
 */
function ModelProse({ narrative: { prose, model } }: { narrative: TowerNarrative }) {
  return (
    <div className="stack">
      <p className="line hint">
        <Chip tone="muted">Advisory — never gates</Chip>
        Model prose{model && ` · ${model}`} — the deterministic rollup above is the record-cited
        authority.
      </p>
      <p>{prose}</p>
    </div>
  );
}
