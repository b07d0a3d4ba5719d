/*
 * Draws the small facts about a lane: chips for cues and gaps, the record set against what the
 * computer shows, and the agent's latest report. All of it is worked out from props and the shared
 * label functions, without state. LaneFacts keeps the two accounts side by side and doesn't settle
 * which is right, so a disagreement stays visible.
 */
import { agentReportLine } from "../board/ledger/agentReport.js";
import type { AgentReport, LedgerRow, TruthGap } from "../board/ledger/ledgerRow.js";
import {
  cueTypeLabel,
  packetStateLabel,
  runHealthLabel,
  truthGapLabel,
} from "../board/stateLabels.js";
import { Chip } from "../components/ui/Chip.js";
import type { MarkState } from "../components/ui/Mark.js";
import { RecordPair } from "../components/ui/RecordPair.js";
import { timeAgo, utcStamp } from "../lib/times.js";
import { cueTone, type LaneCueType, truthGapBadges } from "./laneCues.js";

/** What a lane's card and its inspector both show. */

const CUE_MARKS: Partial<Record<LaneCueType, MarkState>> = {
  RETURN: "yours",
  PROOF: "yours",
  GAP: "failed",
  BREACH: "caution",
};

export function CueTypeChip({ type, title }: { type: LaneCueType; title?: string }) {
  // Only four types have a mark. For the others, and for an empty title, the prop is left out
  // altogether.
  const mark = CUE_MARKS[type];
  return (
    <Chip tone={cueTone(type)} {...(mark && { mark })} {...(title && { title })}>
      {cueTypeLabel(type)}
    </Chip>
  );
}

export function TruthGapChip({ gap }: { gap: TruthGap }) {
  // The badge gives the tone and the tooltip, while the visible words come from truthGapLabel, so
  // a new gap needs both.
  const { label, tone } = truthGapBadges[gap];
  return (
    <Chip bare tone={tone} title={label}>
      {truthGapLabel(gap)}
    </Chip>
  );
}

interface Props {
  row: LedgerRow;
  /** Why a run failed, under its state. */
  withFailure?: boolean;
}

/** The record beside the machine, for one task. */
export function LaneFacts({ row, withFailure = false }: Props) {
  const { chainTruth, machineTruth, runHealth, acceptedWithOverride } = row;
  // Whether a process was observed decides the value alone. A failure reason is shown even if none
  // was observed, and a "stopped" one is "pending" instead of "alarm".
  const { status, observed, failureReason, failureTone } = machineTruth;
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
        value: observed
          ? [runHealthLabel(runHealth), status].filter(Boolean).join(" · ")
          : "no process observed",
        note: withFailure && failureReason && (
          <span className={failureTone === "stopped" ? "pending" : "alarm"} title={failureReason}>
            {failureReason}
          </span>
        ),
      }}
    />
  );
}

/**
 * The age is taken at render and doesn't tick by itself. The tooltip has the exact time.
 */
function RecordAge({ at }: { at: string | null }) {
  // A dash says that the record has no time, where a blank could pass for a fault in the display.
  if (at === null) return <span className="muted">· —</span>;
  return (
    <span className="muted" title={utcStamp(at)}>
      · {timeAgo(at, Date.now())}
    </span>
  );
}

/** The agent's own word that it works. */
export function AgentReportLine({ report }: { report: AgentReport | null }) {
  // Before any report nothing is drawn, not even an empty line.
  if (!report) return null;
  return (
    <p className={report.status === "quiet" ? "pending" : "faint"} title={utcStamp(report.at)}>
      {agentReportLine(report)}
    </p>
  );
}
