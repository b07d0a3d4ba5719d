/*
 * Turns the facts gathered for one position into the state and wording of each premise.
 * `recordPremise` comes first, `factPremise` takes its result and can't bind without it, and
 * `currentPremise` takes the fact's result along with a pass decided by the caller. They work on
 * prepared facts and search no snapshot themselves. The first check that applies returns, so the
 * order of the checks is part of the logic.
 */
import type { LatestLaneReturn } from "../../../common/board/opsSnapshot.js";
import type { VerifyState } from "../verifyState.js";
import { type ChainHead, type ChainRef, chainPositionLabel } from "./witnessRecords.js";

/**
 * The three premises of the witness: the lane's return is known exactly, a verification names it,
 * and nothing newer exists up to the end of the record. Each says whether it holds at the selected
 * position, and why.
 */

export interface WitnessPremise {
  key: string;
  /** The number of the premise, in Roman numerals. */
  roman: string;
  label: string;
  /**
   * `waiting` means that nothing in view settles the premise yet, `broken` that the evidence
   * speaks against it, and `unavailable` that the evidence it needs can't be had.
   */
  state: "bound" | "waiting" | "broken" | "unavailable";
  stateLabel: string;
  title: string;
  detail: string;
  /**
   * Where the evidence lies or, for a return still ahead, where it is expected. Null disables the
   * premise's row in the dialog.
   */
  position: number | null;
  evidence: Pick<ChainRef, "position" | "hash"> | null;
}

/**
 * Clears the position along with the evidence, so a premise built here offers no place to jump to,
 * even if its position was known.
 */
function unavailablePremise(
  premise: Pick<WitnessPremise, "key" | "roman" | "label" | "title" | "detail">,
): WitnessPremise {
  return {
    ...premise,
    state: "unavailable",
    stateLabel: "evidence unavailable",
    position: null,
    evidence: null,
  };
}

export interface WitnessPremises {
  record: WitnessPremise;
  fact: WitnessPremise;
  current: WitnessPremise;
}

/**
 * The anchor of the witness: `position` is the lower end of the range, and a return has to lie
 * after it to count.
 */
export interface PinnedDispatch {
  id: string;
  position: number;
  workspacePath: string;
  packetPath: string;
}

/**
 * A `subject` without a `record` means that a return is in view but can't be identified by its
 * hash.
 */
export interface ReturnView {
  refs: readonly ChainRef[];
  /**
   * The newest return after the dispatch in the whole snapshot, so it may lie beyond the selected
   * position.
   */
  latest: LatestLaneReturn | undefined;
  /** Whether the lane's newest return is visible at the selected position. */
  isCovering: boolean;
  record: ChainRef | null;
  /** The return that decides the lane's state at the selected position. */
  subject: LatestLaneReturn | undefined;
}

export interface PremiseFacts extends ReturnView {
  dispatch: PinnedDispatch;
  head: ChainHead;
  selected: number;
  /**
   * `laneState` judges the whole snapshot and `cutState` the one cut at the selected position,
   * without news of later commits. The fact premise uses the cut and the current premise the
   * whole.
   */
  laneState: VerifyState;
  cutState: VerifyState;
  /** The newest visible verification of the lane's copy. */
  verify: { position: number; ref: ChainRef | null } | null;
}

/**
 * Each outcome spreads these constants, so a premise keeps its key, number and label whatever its
 * state.
 */
const RECORD = { key: "record", roman: "I", label: "Exact work fixed" } as const;
const FACT = { key: "fact", roman: "II", label: "Naming fact bound" } as const;
const CURRENT = { key: "current", roman: "III", label: "Current at chain head" } as const;

/**
 * The broken outcome in `factPremise` reuses this for position and evidence, so its own `state`
 * has to follow the spread.
 */
const bound = (ref: ChainRef) =>
  ({ state: "bound", position: ref.position, evidence: ref }) as const;

/**
 * A subject with a record binds, a subject alone is unavailable for want of a hash, and no subject
 * at all means waiting.
 */
export function recordPremise({
  subject,
  record,
  refs,
  latest,
  dispatch,
  selected,
}: PremiseFacts): WitnessPremise {
  if (subject && record) {
    return {
      ...RECORD,
      ...bound(record),
      stateLabel: `bound at ${chainPositionLabel(record.position)}`,
      title: `${record.id} is the exact lane return at this position.`,
      detail: `sha256:${record.hash} · dispatch ${dispatch.id} · ${dispatch.workspacePath}`,
    };
  }
  if (subject) {
    return unavailablePremise({
      ...RECORD,
      title: "The return position is known, but its exact hash is not.",
      detail:
        "Older main-process snapshots cannot support an exact-row witness. No hash is inferred from the event id.",
    });
  }
  // An exactly identified return is preferred, then the newest known one even without a hash. With
  // returns at 14 and 20, position 12 gives 14. `latest` can't lie behind the selected position
  // here, because it would then have been the subject.
  const next =
    refs.find(({ position }) => position > selected)?.position ?? latest?.chainPosition ?? null;
  return {
    ...RECORD,
    state: "waiting",
    position: next,
    evidence: null,
    stateLabel: `await ${next === null ? "exact return" : chainPositionLabel(next)}`,
    title: "No exact lane return has entered this prefix.",
    detail:
      next === null
        ? "No exact trusted lane-return row is available in this resolver range."
        : `Advance to ${chainPositionLabel(next)} to bind a validated lane-return id and hash.`,
  };
}

/**
 * Asks in turn for a verification, a bound return, the verification's own hash, and a pass in the
 * cut. Each check relies on the ones before it, so they can't be swapped.
 */
export function factPremise(facts: PremiseFacts, premise: WitnessPremise): WitnessPremise {
  const { verify, record, subject, latest, cutState, isCovering } = facts;
  if (!verify) {
    return {
      ...FACT,
      state: "waiting",
      position: null,
      evidence: null,
      stateLabel: "await verification fact",
      title: "The exact return in this prefix has no resolved fact in view.",
      detail:
        "A raw return, claimed verdict, or chain position without a passing resolver result is insufficient.",
    };
  }
  const { position, ref } = verify;
  // With a subject, the return is in view but can't be identified, so the fact is unavailable.
  // Without one, the return is still to come, so the fact waits. The verification's position is
  // kept either way.
  if (premise.state !== "bound" || !record) {
    return {
      ...FACT,
      state: subject ? "unavailable" : "waiting",
      position,
      evidence: ref,
      stateLabel: subject
        ? "exact return unavailable"
        : `await ${chainPositionLabel(latest?.chainPosition ?? position)}`,
      title: "The verification row cannot bind without its exact subject.",
      detail: "Premise II requires the same selected return id and hash that Premise I fixes.",
    };
  }
  if (!ref) {
    return unavailablePremise({
      ...FACT,
      title: "The verification position is known, but its exact hash is not.",
      detail:
        "An exact naming fact requires the validated verification row hash. No hash is reconstructed in the renderer.",
    });
  }
  const place = chainPositionLabel(position);
  const names = `fact sha256:${ref.hash} · names ${record.id} / ${record.hash}`;
  // A pass alone isn't enough; the verification must also follow the return. One at 18 can name a
  // return at 14, but one at 12 can't.
  if (cutState.kind === "passed" && position > record.position) {
    if (isCovering) {
      return {
        ...FACT,
        ...bound(ref),
        stateLabel: `bound at ${place}`,
        title: `${ref.id} resolves the exact return in this prefix.`,
        detail: `${names} by the lane resolver's validated position walk`,
      };
    }
    // From here the view rests on a return that isn't confirmed as the lane's newest. The premise
    // still binds, with a label that says so, but the witness can't become verified, because that
    // requires `isCovering`.
    const since = latest
      ? ` The lane's full-chain latest return at ${chainPositionLabel(latest.chainPosition)} post-dates it.`
      : "";
    return {
      ...FACT,
      ...bound(ref),
      stateLabel: `bound at ${place} · ${latest ? "superseded since" : "currency unproven"}`,
      title: `${ref.id} resolved the newest return the capped feed can name at this position.`,
      detail: `${names}. This prefix is rehearsed from the capped activity feed, which cannot prove that no later lane return precedes this position.${since}`,
    };
  }
  // Reached when the cut shows no pass or the verification doesn't follow the return. Staleness
  // gets its own wording, because the fact was good for an earlier return.
  const isStale = cutState.kind === "stale";
  return {
    ...FACT,
    ...bound(ref),
    state: "broken",
    stateLabel: `does not bind at ${place}`,
    title: isStale
      ? "The fact describes an older lane return."
      : "The verification fact does not resolve to a pass.",
    detail: isStale
      ? `${ref.id} precedes the selected exact return ${record.id}; the earlier fact remains history.`
      : `The existing resolver reports ${cutState.kind}; Premise II cannot bind.`,
  };
}

/**
 * Takes `derivedVerified` from the caller instead of judging again, so this premise is bound
 * exactly when the witness is verified.
 */
export function currentPremise(
  { head, record, verify, laneState }: PremiseFacts,
  fact: WitnessPremise,
  { isAtHead, derivedVerified }: { isAtHead: boolean; derivedVerified: boolean },
): WitnessPremise {
  const place = chainPositionLabel(head.position);
  const premise = { ...CURRENT, position: head.position, evidence: head };
  // Comes before the look at `laneState`, so a lane that is already stale shows as waiting until
  // the head is reached.
  if (!isAtHead) {
    return {
      ...premise,
      state: "waiting",
      stateLabel: `await head ${place}`,
      title: "Currentness has not been resolved.",
      detail:
        "Advance to the validated live head. Moving backward withholds the current judgment without changing committed gate state.",
    };
  }
  if (derivedVerified) {
    return {
      ...premise,
      state: "bound",
      stateLabel: `resolved at ${place}`,
      title: "The naming fact still covers the newest lane return.",
      detail: `${verify?.ref?.id} follows ${record?.id}; no later lane return exists through head ${place} / ${head.hash}.`,
    };
  }
  if (laneState.kind === "stale") {
    const [news, work] = laneState.hasNewCommits
      ? ["Newer commits break", "commit"]
      : ["A newer lane return breaks", "return"];
    return {
      ...premise,
      state: "broken",
      stateLabel: "broken at current head",
      title: `${news} prior currentness.`,
      detail: `The earlier verification record remains intact history, but it does not cover the exact current ${work}.`,
    };
  }
  // What remains is neither verified nor stale. A broken fact carries over as broken; a fact in
  // another state leaves currentness unavailable.
  return {
    ...premise,
    state: fact.state === "broken" ? "broken" : "unavailable",
    stateLabel: "current judgment withheld",
    title: "The full-head derivation does not support a current pass.",
    detail: `The existing resolver reports ${laneState.kind}; the instrument cannot earn green.`,
  };
}

/** The premises when there is no range of positions to choose from. */
export function unresolvedPremises(): WitnessPremises {
  const unresolvable =
    "A validated live head and chain-pinned dispatch are required before the instrument can name work.";
  // None of the three gets a position, so each source row in the dialog is disabled.
  return {
    record: unavailablePremise({
      ...RECORD,
      title: "The exact returned row cannot be resolved.",
      detail: unresolvable,
    }),
    fact: unavailablePremise({
      ...FACT,
      title: "A naming verification fact cannot be resolved.",
      detail: "The resolver range is unavailable.",
    }),
    current: unavailablePremise({
      ...CURRENT,
      title: "Currentness cannot be resolved.",
      detail:
        "The validated live chain head is unavailable. A capped activity bucket is never used as a substitute.",
    }),
  };
}
