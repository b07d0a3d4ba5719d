/*
 * Turns a ledger row into the chips and short texts that state what is recorded about a task and
 * what was seen running. The pieces hold no state: labels, tones and ages are worked out from the
 * row at each render, with most wording taken from shared label functions.
 */
import type { StandingAct } from "../../common/board/standing.js";
import { cueTypeLabel, packetStateLabel, truthGapLabel } from "../board/stateLabels.js";
import { Chip } from "../components/ui/Chip.js";
import type { MarkState } from "../components/ui/Mark.js";
import { RecordPair } from "../components/ui/RecordPair.js";
import { toneClass } from "../components/ui/tone.js";
import type { AgentReport, LedgerRow, TruthGap } from "../lanes/ledger/ledgerRow.js";
import { agentReportLine } from "../lanes/ledger/quietAgent.js";
import { timeAgo, utcStamp } from "../lib/times.js";
import { runFailureReason } from "../runs/runOutcome.js";
import { runStates } from "../runs/runStates.js";
import { cueTone, type LaneCueType, truthGapBadges } from "./laneCues.js";

/** Facts that both a lane's card and its inspector show. */

const CUE_MARKS: Partial<Record<LaneCueType, MarkState>> = {
  RETURN: "yours",
  PROOF: "yours",
  GAP: "failed",
  BREACH: "caution",
};

/** What accepted work waits for. */
const ACCEPTED_LABELS: Partial<Record<StandingAct, string>> = {
  merge: "To merge",
  checks: "To check",
  requestChanges: "To commit",
};

interface CueProps {
  type: LaneCueType;
  row: LedgerRow;
  title?: string;
}

export function CueTypeChip({ type, row, title }: CueProps) {
  // A cue type without an entry, such as SPAWN, gives undefined, and spreading that adds no prop
  // to the chip.
  const mark = CUE_MARKS[type];
  // For accepted work the first act replaces the cue's name: acts of ["checks"] read "To check".
  // An act without such a label, or an empty list, falls back to the name of the cue type.
  const { stage, acts } = row.standing;
  return (
    <Chip tone={cueTone(type)} {...(mark && { mark })} {...(title && { title })}>
      {(stage === "accepted" && acts[0] && ACCEPTED_LABELS[acts[0]]) || cueTypeLabel(type)}
    </Chip>
  );
}

export function TruthGapChip({ gap }: { gap: TruthGap }) {
  const { label, tone } = truthGapBadges[gap];
  return (
    <Chip bare tone={tone} title={label}>
      {truthGapLabel(gap)}
    </Chip>
  );
}

interface Props {
  row: LedgerRow;
  /** Also shows why a run failed. */
  withFailure?: boolean;
}

/** What the record says about a task, beside what Ostrand saw on this computer. */
export function LaneFacts({ row, withFailure = false }: Props) {
  const { chainTruth, run, acceptedWithOverride } = row;
  // Stays null without a run, so the note on the computer's side needs both a run and a failure
  // reason.
  const failureReason = withFailure && run ? runFailureReason(run) : null;
  // For the run, null and undefined differ: null says that no process was observed, undefined
  // shows a dash.
  return (
    <RecordPair
      record={{
        label: "The record says",
        value: (
          <>
            {packetStateLabel(chainTruth.state, { acceptedWithOverride })}{" "}
            <RecordAge at={chainTruth.at} />
          </>
        ),
      }}
      computer={{
        label: "The computer shows",
        value: run ? runStates[run.status].label : run === null ? "no process observed" : "—",
        note: run && failureReason && (
          <span className={toneClass(runStates[run.status].tone)} title={failureReason}>
            {failureReason}
          </span>
        ),
      }}
    />
  );
}

/**
 * The age is worked out while rendering and has no timer, so it stands still until the next
 * render.
 */
function RecordAge({ at }: { at: string | null }) {
  if (at === null) return <span className="muted">· —</span>;
  return (
    <span className="muted" title={utcStamp(at)}>
      · {timeAgo(at, Date.now())}
    </span>
  );
}

/** The agent's own statement that it is working. */
export function AgentReportLine({ report }: { report: AgentReport | null }) {
  if (!report) return null;
  return (
    <p className={report.status === "quiet" ? "pending" : "faint"} title={utcStamp(report.at)}>
      {agentReportLine(report)}
    </p>
  );
}
