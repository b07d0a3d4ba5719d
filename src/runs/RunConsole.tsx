/*
 * Draws the agent runs as a full panel, as a foldable line in the rail or as a bare icon, all from
 * one list. `RunConsole` gets the runs from `useConsoleRuns`, condenses them into a summary and
 * hands the parts to the layout that `variant` picks. An unreadable list doesn't hide the console:
 * the failure is shown along with the runs at hand, or alone when there is no summary. The buttons
 * only send a stop or a retry and take no result back.
 */
import { Square } from "lucide-react";
import { type ReactNode, useState } from "react";
import { isLiveStatus } from "../../common/runs/runs.js";
import { errorWhyText } from "../board/boardStatus.js";
import { Button } from "../components/ui/Button.js";
import { Mark, type MarkState } from "../components/ui/Mark.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { useNow } from "../lib/useNow.js";
import { userMessage } from "../lib/userMessage.js";
import { retryRun, stopRun } from "./consoleActs.js";
import { RunList } from "./RunList.js";
import {
  type RunConsoleSummary,
  runConsoleSummary,
  runConsoleTexts,
  runIconBadge,
  runIconUnreadable,
} from "./runSummary.js";
import { useConsoleRuns } from "./useConsoleRuns.js";
import "./runConsole.css";

interface Props {
  /** `icon` and `rail` stand in the navigation rail. */
  variant?: "icon" | "rail" | "panel";
  /** Opens the page of all runs. */
  onOpen?: () => void;
}

/** The application's runs as they go on. While there are none, it isn't there either. */
export function RunConsole({ variant = "panel", onOpen }: Props) {
  const { runs, listError, reload } = useConsoleRuns();
  const isAnyLive = runs.some(({ status }) => isLiveStatus(status));
  // Both hooks must run before the early return below, because React needs the same hooks in the
  // same order on each render. The 1000 ms interval is passed only while at least one run is live.
  const nowMs = useNow(isAnyLive ? 1000 : null);
  const summary = runConsoleSummary(runs, nowMs);
  // A list error alone is enough to stay on screen, so the layouts below must accept a null
  // summary.
  if (!summary && !listError) return null;
  if (variant === "icon") {
    return <IconConsole summary={summary} unreadable={listError !== null} onOpen={onOpen} />;
  }
  const failure = listError && <ListFailure details={listError} onRetry={reload} />;
  // Creating this element doesn't render it yet: the rail puts it in its output only while
  // expanded.
  const list = <RunList runs={runs} nowMs={nowMs} />;
  if (variant === "rail") {
    return <RailConsole summary={summary} failure={failure} list={list} />;
  }
  return (
    <section className="run-console">
      <header className="line">
        {summary && <Mark state={markOf(summary)} />}
        <h2>Agent runs</h2>
        <span className="hint">headless wake lane · output captured to .tavrin/runs</span>
      </header>
      {failure}
      {list}
    </section>
  );
}

function ListFailure({ details, onRetry }: { details: string; onRetry: () => void }) {
  const { headline, changed, action } = runConsoleTexts;
  const message = userMessage({ headline, changed, why: errorWhyText(details), action, details });
  return <UserMessageView message={message} onAction={onRetry} />;
}

/**
 * The record type requires a mark for each tone, so a new tone doesn't compile until it is added
 * here.
 */
const MARKS: Readonly<Record<RunConsoleSummary["tone"], MarkState>> = {
  live: "waiting",
  ended: "plain",
  stopped: "caution",
  attention: "failed",
};

/**
 * A running agent outranks the tone: `live` with a `runningPrimary` gives "working", and `live`
 * without one gives "waiting".
 */
function markOf({ tone, runningPrimary }: RunConsoleSummary): MarkState {
  return runningPrimary ? "working" : MARKS[tone];
}

interface IconProps extends Pick<Props, "onOpen"> {
  summary: RunConsoleSummary | null;
  unreadable: boolean;
}

function IconConsole({ summary, unreadable, onOpen }: IconProps) {
  const read = summary && runIconBadge(summary);
  const view = unreadable ? runIconUnreadable(read) : read;
  if (!view) return null;
  const running = summary?.runningPrimary;
  // Attention outranks a running agent, so the mark can be "failed" while Stop is still offered:
  // that button depends on `view.stop` and `running` alone.
  const mark = view.attention ? "failed" : running ? "working" : "plain";
  return (
    <section className="run-console icon" aria-label="Agent runs">
      <Button kind="quiet" aria-label={view.label} title={view.label} onClick={onOpen}>
        <Mark state={mark} />
        {view.badge}
      </Button>
      {view.stop && running && (
        <Button
          kind="quiet"
          icon={Square}
          aria-label={view.stop.label}
          title={view.stop.label}
          onClick={() => stopRun(running)}
        />
      )}
    </section>
  );
}

interface RailProps {
  summary: RunConsoleSummary | null;
  failure: ReactNode;
  list: ReactNode;
}

function RailConsole({ summary, failure, list }: RailProps) {
  const [expanded, setExpanded] = useState(false);
  // `RunConsole` renders nothing when summary and error are both missing, so here the failure
  // notice is what remains.
  if (!summary) return failure;
  const { line, tone, failureReason } = summary;
  const usual = expanded ? "Collapse the run console" : "Expand the run console";
  // A failure reason displaces the expand or collapse hint; `aria-expanded` still tells which
  // state the list is in.
  const title = failureReason ? `${line} — ${failureReason}` : usual;
  return (
    <section className="run-console rail-variant" aria-label="Agent runs">
      <div className="summary">
        <Mark state={markOf(summary)} />
        <button
          type="button"
          className="cut"
          aria-expanded={expanded}
          title={title}
          onClick={() => setExpanded(!expanded)}
        >
          {line}
        </button>
        <SummaryAct summary={summary} />
      </div>
      {failureReason && (tone === "attention" || tone === "stopped") && (
        <p className="reason hint" title={failureReason}>
          {failureReason}
        </p>
      )}
      {failure}
      {expanded && <div className="list">{list}</div>}
    </section>
  );
}

function SummaryAct({ summary }: { summary: RunConsoleSummary }) {
  const { runningPrimary, tone, primary } = summary;
  if (runningPrimary) {
    return (
      <Button kind="quiet" small onClick={() => stopRun(runningPrimary)}>
        Stop
      </Button>
    );
  }
  // No agent is running at this point. A `live` or `ended` summary therefore gets no button, and
  // only a run that was stopped or needs attention can be retried.
  if (tone !== "attention" && tone !== "stopped") return null;
  return (
    <Button
      kind="quiet"
      small
      title="Run this task again with the same handoff — the same gates apply and a fresh run is recorded."
      onClick={() => retryRun(primary)}
    >
      Retry
    </Button>
  );
}
