/*
 * Renders a modal dialog that replays a lane's evidence at a chosen chain position. That position
 * is the component's own state: `deriveWitness` turns it and the snapshot into one `Witness`, and
 * the panels for sources, instrument and next step draw from that same object. The source rows,
 * the slider and the advance button send a position back through `onSelect`, which sets the state
 * and leads to a new derivation. Whether a premise holds is decided in that derivation; the
 * components here turn its states into marks, tones and text.
 */
import { X } from "lucide-react";
import { type CSSProperties, useMemo, useState } from "react";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { Banner } from "../../components/ui/Banner.js";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { Dialog } from "../../components/ui/Dialog.js";
import { Mark, type MarkState } from "../../components/ui/Mark.js";
import { Measured } from "../../components/ui/Measured.js";
import { Quote } from "../../components/ui/Quote.js";
import type { Tone } from "../../components/ui/tone.js";
import { deriveWitness, type Witness } from "./witness.js";
import type { WitnessPremise } from "./witnessPremises.js";
import { positionLabel, twoDigitIndex } from "./witnessRecords.js";
import type { WitnessVerdict } from "./witnessVerdict.js";
import "./witness.css";

interface Props {
  /**
   * Null leads to a witness without a range, which disables the slider, the source rows and the
   * advance button.
   */
  ops: OpsSnapshot | null;
  taskId: string;
  agentId: string;
  /** The title of the project. */
  missionLabel: string;
  agentLabel: string;
  /** The agent's verdict in its own words. */
  claimedVerdict: string | null;
  onClose: () => void;
}

/**
 * Lets the operator follow the record step by step, to see whether a return, its verification and
 * the end of the record belong together.
 */
export function WitnessInstrument(props: Props) {
  const { ops, taskId, agentId, missionLabel, onClose } = props;
  // Undefined until the operator picks a position, so the dialog opens at the dispatch, the lowest
  // position. The choice survives a change of `ops`. If 12 was chosen as the head and the head
  // moves to 15, the view stays at 12 and is then behind the head.
  const [chosen, setChosen] = useState<number | undefined>();
  // The spread leaves `selectedPosition` out while nothing is chosen. It tests for undefined and
  // not for a falsy value, so position 0 counts as a choice. `ops` is a dependency, so a fresh
  // snapshot replaces the verdict while the dialog is open.
  const witness = useMemo(
    () =>
      deriveWitness({
        ops,
        taskId,
        agentId,
        ...(chosen !== undefined && { selectedPosition: chosen }),
      }),
    [ops, taskId, agentId, chosen],
  );
  // The live region in the header lets a screen reader announce the new count and position after a
  // move, without taking the focus from the slider or button that caused it.
  return (
    <Dialog
      open
      closeOnPressOutside
      onClose={onClose}
      className="witness"
      title="Resolve the work, then decide."
      header={
        <header>
          <p className="hint">
            {missionLabel} · {taskId} · witness session
          </p>
          <h2>Resolve the work, then decide.</h2>
          <p className="muted">
            Move through the validated chain. The exact return, its naming verification fact, and
            the current head must join in view. Until then, the verdict has no color.
          </p>
          <p className="bound" aria-live="polite">
            <span className="muted">Premises bound</span> <b>{witness.boundCount} / 3</b>{" "}
            <Measured className="muted">viewing {positionLabel(witness.selectedPosition)}</Measured>
          </p>
          <Button
            kind="quiet"
            small
            icon={X}
            aria-label="Close Witness Instrument"
            onClick={onClose}
          />
        </header>
      }
    >
      <div className="desk">
        <Sources {...props} witness={witness} onSelect={setChosen} />
        <Instrument taskId={taskId} witness={witness} onSelect={setChosen} />
        <Hand witness={witness} onSelect={setChosen} />
      </div>
    </Dialog>
  );
}

/**
 * `onSelect` takes a chain position, not an index into the premises or the stops.
 */
interface PartProps {
  witness: Witness;
  onSelect: (position: number) => void;
}

/**
 * Fixes the order of the premises for both lists. The row numbers in `Sources` and the search in
 * `advanceLabel` depend on it.
 */
const premisesOf = ({ premises: { record, fact, current } }: Witness) => [record, fact, current];

/**
 * Shared by the source rows and the premise list, which keeps their marks alike. As a full record
 * over the states, it stops compiling when a state is added without a mark.
 */
const PREMISE_MARKS: Readonly<Record<WitnessPremise["state"], MarkState>> = {
  bound: "done",
  waiting: "waiting",
  broken: "failed",
  unavailable: "parked",
};

/**
 * Keeps the agent's own words apart from the facts: the claim is only displayed and enters no
 * calculation. A claim that is null or just whitespace gives way to the sentence saying that there
 * was none. Below it, each premise becomes a button that moves the resolver to its position,
 * backward as well as forward.
 */
function Sources({
  witness,
  onSelect,
  agentLabel,
  claimedVerdict,
}: PartProps & Pick<Props, "agentLabel" | "claimedVerdict">) {
  // A premise without a position, such as a verification that isn't in view yet, has nowhere to
  // go, so its button is disabled. The null check inside `onClick` is still needed to narrow the
  // type for `onSelect`.
  return (
    <section aria-label="Chain evidence sources">
      <header className="line">
        <h3>Chain evidence</h3>
        <span className="hint end">validated index</span>
      </header>
      <div>
        <p className="hint claim">{agentLabel} claim · arrival-grade</p>
        {claimedVerdict?.trim() ? (
          <Quote claim>“{claimedVerdict.trim()}”</Quote>
        ) : (
          <p>No agent verdict was included with this return.</p>
        )}
        <p className="hint">
          This is prose. It proves an arrival, not a pass, and cannot color the gate.
        </p>
      </div>
      <h3 className="muted">Facts available to the resolver</h3>
      <ol className="rows">
        {premisesOf(witness).map(({ key, label, position, state, stateLabel, detail }, index) => (
          <li key={key}>
            <button
              type="button"
              className="row"
              disabled={position === null}
              aria-current={position === witness.selectedPosition ? "step" : undefined}
              title={detail}
              onClick={() => position !== null && onSelect(position)}
            >
              <Mark state={PREMISE_MARKS[state]} />
              <strong>{label}</strong>
              <small>
                <Measured>
                  {twoDigitIndex(index)} · {positionLabel(position)}
                </Measured>{" "}
                · {stateLabel}
              </small>
            </button>
          </li>
        ))}
      </ol>
      <p className="hint">
        Selected evidence is inked into the instrument. Nothing is read from a stored verified flag.
      </p>
    </section>
  );
}

/**
 * `not-current` and `blocked` share the pending tone, so the stamp has to tell them apart, not the
 * color.
 */
const VERDICT_TONES: Readonly<Record<WitnessVerdict["tone"], Tone>> = {
  verified: "verified",
  "not-current": "pending",
  blocked: "pending",
  failed: "tampered",
  withheld: "inert",
};

/**
 * Draws one witness as docket, premises, banner and slider. The banner sits in a live region, so a
 * verdict that changes through a move or a new snapshot is announced.
 */
function Instrument({ taskId, witness, onSelect }: PartProps & { taskId: string }) {
  const { verdict, derivedVerified, premises, range } = witness;
  // The result is green only if this comparison itself proved it.
  const isEarned = verdict.tone !== "verified" || derivedVerified;
  // A verdict with the tone `verified` is drawn inert when `derivedVerified` is false. The other
  // tones claim no pass and go through `VERDICT_TONES` unchanged.
  return (
    <section className="instrument" aria-label="Instrument of exact-row verification">
      <header>
        <Measured className="muted">Instrument QZ-WIT · {taskId}</Measured>
        <Measured className="muted docket">
          return {positionLabel(premises.record.position)}
          <br />
          verify {positionLabel(premises.fact.position)} · head {positionLabel(range?.max)}
        </Measured>
        <h3>Instrument of exact-row verification</h3>
        <p className="muted">
          Three premises, one current judgment. Reverse the resolver and the judgment drains.
        </p>
      </header>
      <ol className="premises">
        {premisesOf(witness).map((premise) => (
          <Premise key={premise.key} premise={premise} />
        ))}
      </ol>
      <div aria-live="polite">
        <Banner tone={isEarned ? VERDICT_TONES[verdict.tone] : "inert"} title={verdict.stamp}>
          <p className="hint">Derived verdict · exact row only</p>
          <p>{verdict.title}</p>
          <p className="hint">{verdict.detail}</p>
        </Banner>
      </div>
      <Resolver witness={witness} onSelect={onSelect} />
    </section>
  );
}

/**
 * Only a bound premise gets the `done` class. The waiting, broken and unavailable ones are told
 * apart by the chip's mark and text.
 */
function Premise({ premise }: { premise: WitnessPremise }) {
  const { roman, label, state, stateLabel, title, detail } = premise;
  return (
    <li className={state === "bound" ? "done" : undefined}>
      <span className="roman">{roman}</span>
      <div>
        <p className="line">
          <b>{label}</b>
          <Chip bare mark={PREMISE_MARKS[state]} className="end">
            {stateLabel}
          </Chip>
        </p>
        <p>{title}</p>
        <Measured className="muted">{detail}</Measured>
      </div>
    </li>
  );
}

/**
 * The slider is controlled by the witness: a drag calls `onSelect`, the derivation clamps the
 * value, and the result comes back as `selectedPosition`. It moves in whole steps and isn't
 * limited to the stops, so the operator can also stand between two facts.
 */
function Resolver({ witness, onSelect }: PartProps) {
  const { range, selectedPosition, premises } = witness;
  // The zeros merely give the input valid limits when there is no range; it is disabled then, so 0
  // can't be picked as a position.
  const { min, max } = range ?? { min: 0, max: 0 };
  const selected = selectedPosition ?? min;
  // Places a position along the track. With min 10 and max 30, position 15 gives 100 × 5 / 20 =
  // 25%. If the dispatch is itself the head, the difference is 0, and the divisor of 1 gives 0%
  // instead of NaN.
  const share = (position: number) => `${(100 * (position - min)) / Math.max(1, max - min)}%`;
  // The return's tick can appear before it is reached, because a waiting record premise carries
  // the position of the next return. The verification's tick needs one in view. Null positions and
  // those outside the range are dropped when the list is drawn.
  const ticks = [
    ["start", min],
    ["return", premises.record.position],
    ["verify", premises.fact.position],
    ["head", max],
  ] as const;
  // `CSSProperties` doesn't know custom properties, so the type is widened to let `--share` be set
  // on the input.
  const style: CSSProperties & { "--share": string } = { "--share": share(selected) };
  return (
    <div className="resolver">
      <p className="line">
        <span>Validated chain-position resolver</span>
        <Measured className="end">{positionLabel(selectedPosition)}</Measured>
      </p>
      <input
        type="range"
        min={min}
        max={max}
        value={selected}
        disabled={!range}
        aria-label="Resolve facts through chain position"
        aria-valuetext={positionLabel(selectedPosition)}
        style={style}
        onChange={({ target }) => onSelect(target.valueAsNumber)}
      />
      <ul className="ticks">
        {range &&
          ticks.map(
            ([name, position]) =>
              position !== null &&
              position >= min &&
              position <= max && (
                <li key={name} style={{ left: share(position) }}>
                  {name}
                  <Measured>{positionLabel(position)}</Measured>
                </li>
              ),
          )}
      </ul>
      <p className="hint">Drag the resolver, or use ← / → when it has focus.</p>
    </div>
  );
}

/**
 * Explains the next step and offers one button that jumps to the next stop. The rehearsal below it
 * draws on the state of the whole record, so it can mention a later event that the selected
 * position doesn't show yet.
 */
function Hand({ witness, onSelect }: PartProps) {
  const { verdict, derivedVerified, premises, boundCount, range, laneState } = witness;
  // The count works as an index because the premises bind in order: the fact can't bind without
  // the return, and currentness can't without both. So 0 bound explains the return, 1 the
  // verification, and 2 falls through to the current premise.
  const guiding = [premises.record, premises.fact][boundCount] ?? premises.current;
  // The verdict and a premise both have `title` and `detail`, so either can fill the same markup.
  // With one premise bound, the heading reads "Step 2 of 3".
  const step = derivedVerified
    ? { heading: "Three premises joined", ...verdict }
    : { heading: `Step ${Math.min(3, boundCount + 1)} of 3`, ...guiding };
  const rehearsal = rehearsalTexts(laneState, derivedVerified);
  // Null at the head and when there is no range; both disable the button.
  const nextStop = range?.nextStop ?? null;
  return (
    <section aria-label="Operator's hand">
      <header className="line">
        <h3>Operator's hand</h3>
        <span className="hint end">read-only</span>
      </header>
      <div className="stack" aria-live="polite">
        <b>{step.heading}</b>
        <p>{step.title}</p>
        <p className="hint">{step.detail}</p>
        <Button
          disabled={nextStop === null}
          onClick={() => nextStop !== null && onSelect(nextStop)}
        >
          {advanceLabel(witness, nextStop)}
        </Button>
      </div>
      <section className="stack" aria-label="Fail-closed return rehearsal">
        <p className="hint">Fail-closed rehearsal · read-only</p>
        <b>{rehearsal.title}</b>
        <p className="hint">{rehearsal.detail}</p>
      </section>
      <div className="stack">
        <p className="hint">Advisory · never gates</p>
        <p className="hint">
          Reconcile and model commentary never touch this resolver or its verdict.
        </p>
      </div>
      <p className="hint">
        Accept and request changes still live on the gate. Closing this instrument returns the
        console to its committed derivation.
      </p>
    </section>
  );
}

/**
 * Names the button after the premise found at the next stop. A stop that no premise points to yet,
 * such as a verification still ahead, is named by its position instead. With no stop left, the
 * text says whether the walk ended in a pass.
 */
function advanceLabel(witness: Witness, nextStop: number | null): string {
  if (nextStop === null) {
    return witness.derivedVerified
      ? "Resolved at current head"
      : "No further trusted fact available";
  }
  // Two premises can share a position. If the coming return is itself the head, say at 9, both the
  // record and the current premise point to 9, and the first in order names the button.
  const premise = premisesOf(witness).find(({ position }) => position === nextStop);
  return `Advance to ${premise?.label.toLowerCase() ?? positionLabel(nextStop)} →`;
}

/**
 * Staleness is tested first because it comes from the whole record. The lane has then already lost
 * its pass, so the text speaks of the event as past, even while the slider stands before the head.
 */
function rehearsalTexts(
  state: Witness["laneState"],
  isVerified: boolean,
): { title: string; detail: string } {
  if (state.kind === "stale") {
    // Staleness has two causes here, new commits or a later return. The short phrase opens the
    // title and the longer one the detail.
    const [news, newsInDetail] = state.hasNewCommits
      ? ["Later commits", "Commits made after the checks"]
      : ["A later return", "A real later lane return"];
    return {
      title: `${news} drained this lane.`,
      detail: `${newsInDetail} drained the prior verification fact and currentness. The prior result remains chain history; it is not current proof.`,
    };
  }
  // `isVerified` is also false for a passed lane viewed before its head, which is why the second
  // text speaks of this view and not of the lane.
  return isVerified
    ? {
        title: "A later return would drain this current pass.",
        detail:
          "Any later real lane return would drain this verification fact and currentness. This desk will not fabricate a return to demonstrate it.",
      }
    : {
        title: "No current pass is shown here.",
        detail:
          "The desk has not earned a current pass in this view. If a future pass is superseded by a later real lane return, that fact becomes history. This desk will not fabricate either event.",
      };
}
