/*
 * Draws the current agent runs in one of three sizes: an icon with a badge, a summary line that
 * unfolds, or a full section. The run store supplies the records and a possible list error; one
 * summary is derived from them, and each variant arranges the parts it needs. Stopping goes
 * straight to the run actions, while a failed listing offers a retry that refreshes the store.
 */
import { Square } from "lucide-react";
import { type ReactNode, useMemo, useState } from "react";
import { isLiveStatus } from "../../common/runs/runs.js";
import { errorWhyText } from "../board/boardStatus.js";
import { useAgentNames } from "../board/useAgentNames.js";
import { Button } from "../components/ui/Button.js";
import { Mark } from "../components/ui/Mark.js";
import { Tooltip } from "../components/ui/Tooltip.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { RunAgain } from "../laneControls/RunAgain.js";
import { useNow } from "../lib/useNow.js";
import { userMessage } from "../lib/userMessage.js";
import {
  consoleRuns,
  type RunConsoleSummary,
  runConsoleSummary,
  runConsoleTexts,
  runIcon,
  runIconUnreadable,
} from "../runs/railRuns.js";
import { stopRun } from "../runs/runActions.js";
import { runStore, useRuns } from "../runs/useRuns.js";
import { RunList } from "./RunList.js";
import "./runConsole.css";

interface Props {
  /** `icon` and `rail` are used in the navigation rail. */
  variant?: "icon" | "rail" | "panel";
  /** Opens the page with all runs. */
  onOpen?: () => void;
}

/** Shows the current runs. Hidden if there are none. */
export function RunConsole({ variant = "panel", onOpen }: Props) {
  // Records and error are selected separately, so each selector returns a value straight from the
  // store and not a new object on each call.
  const records = useRuns((runs) => runs.records);
  const listError = useRuns((runs) => runs.error);
  const runs = useMemo(() => consoleRuns(records), [records]);
  const isAnyLive = runs.some(({ status }) => isLiveStatus(status));
  // Asks for a tick each second only while a run is live, since the duration of an ended run no
  // longer grows.
  const nowMs = useNow(isAnyLive ? 1000 : null);
  const summary = runConsoleSummary(runs, nowMs, useAgentNames());
  // An error alone still renders, so the variants below must cope with a null summary.
  if (!summary && !listError) return null;
  if (variant === "icon") {
    return <IconConsole summary={summary} unreadable={listError !== null} onOpen={onOpen} />;
  }
  const failure = listError && <ListFailure details={listError} onRetry={runStore.refresh} />;
  // Creating the element costs little: RunList itself renders only once a variant puts it into the
  // tree, which the rail does when unfolded.
  const list = <RunList runs={runs} nowMs={nowMs} />;
  if (variant === "rail") {
    return <RailConsole summary={summary} failure={failure} list={list} />;
  }
  return (
    <section className="run-console">
      <header className="line">
        {summary && <Mark state={summary.mark} />}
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
  // The error text serves twice, once worded as the reason and once raw as the details.
  const message = userMessage({ headline, changed, why: errorWhyText(details), action, details });
  return <UserMessageView message={message} onAction={onRetry} />;
}

interface IconProps extends Pick<Props, "onOpen"> {
  /**
   * Null only together with unreadable, because the console renders nothing if it has neither a
   * summary nor an error.
   */
  summary: RunConsoleSummary | null;
  unreadable: boolean;
}

function IconConsole({ summary, unreadable, onOpen }: IconProps) {
  const read = summary && runIcon(summary);
  // The normal icon, or null without a summary, is handed on so that the icon for an unreadable
  // list can build on it.
  const icon = unreadable ? runIconUnreadable(read) : read;
  if (!icon) return null;
  const { badge, label } = icon;
  // Undefined unless the summary allows a stop. The label is then undefined too, and the second
  // button is left out.
  const run = summary?.canStop ? summary.primary : undefined;
  const stopLabel = run && `Stop the live run: ${run.taskId} → ${summary?.agent}`;
  return (
    <section className="run-console icon" aria-label="Agent runs">
      <Tooltip text={label} side="right">
        <Button kind="quiet" aria-label={label} onClick={onOpen}>
          <Mark state={unreadable || !summary ? "failed" : summary.mark} />
          {badge}
        </Button>
      </Tooltip>
      {run && (
        <Tooltip text={stopLabel} side="right">
          <Button kind="quiet" icon={Square} aria-label={stopLabel} onClick={() => stopRun(run)} />
        </Tooltip>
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
  // Folded at first. The choice is lost when the console disappears, so it comes back folded.
  const [expanded, setExpanded] = useState(false);
  // Without a summary there is nothing to unfold, so just the failure remains. The return has to
  // stay below useState, as hooks must run in the same order at each render.
  if (!summary) return failure;
  const { line, who, duration, mark, note } = summary;
  return (
    <section className="run-console rail-variant" aria-label="Agent runs">
      <div className="summary">
        <Mark state={mark} />
        <button
          type="button"
          aria-expanded={expanded}
          title={`${line} — ${note}`}
          onClick={() => setExpanded(!expanded)}
        >
          <span className="cut">{who}</span>
          {duration && <span> · {duration}</span>}
        </button>
        <SummaryAct summary={summary} />
      </div>
      <p className="reason hint" title={note}>
        {note}
      </p>
      {failure}
      {expanded && <div className="list">{list}</div>}
    </section>
  );
}

function SummaryAct({ summary }: { summary: RunConsoleSummary }) {
  // There are three cases. If canStop holds, the primary run gets a Stop button. If it doesn't but
  // liveCount is, say, 2, there is no button, because offering a new start beside live runs would
  // mislead. With a liveCount of 0, the primary run can be started again.
  const { primary, canStop, liveCount } = summary;
  if (canStop) {
    return (
      <Button kind="quiet" small onClick={() => stopRun(primary)}>
        Stop
      </Button>
    );
  }
  return liveCount > 0 ? null : <RunAgain run={primary} kind="quiet" small />;
}
