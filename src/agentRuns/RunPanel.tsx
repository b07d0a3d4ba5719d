/*
 * Shows one agent run as a card: its head, notes, output, a footer with the buttons and, if asked
 * for, the details. The parent passes in the run record and the function that stops a run. The
 * card itself keeps two things, the progress of a stop request and the output held while scrolling
 * is paused. The rest is derived from the record at each render, so a new record updates the
 * notes, buttons and labels without further steps.
 */
import { Maximize2 } from "lucide-react";
import { memo, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { withoutOwnAgentId } from "../../common/agents/agents.js";
import type { Stage } from "../../common/board/standing.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import { isLiveStatus, RUN_LOG_MAX_BYTES, type RunRecord } from "../../common/runs/runs.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { useAgentNames } from "../board/useAgentNames.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Card } from "../components/ui/Card.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { Facts } from "../components/ui/Facts.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { Log } from "../components/ui/Log.js";
import { PageLink } from "../components/ui/PageLink.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { RunAgain, RunAgainRefusal } from "../laneControls/RunAgain.js";
import { unfilledReturnText } from "../lanes/lostReturns.js";
import { plainErrorText } from "../lib/errorTexts.js";
import { lastTwoPathParts } from "../lib/pathName.js";
import { type UserMessage, userMessage } from "../lib/userMessage.js";
import { runFailureHint } from "../runs/runFailureHint.js";
import { missingReturnReason, runFailureReason } from "../runs/runOutcome.js";
import { cleanRunTail } from "../runs/runTail.js";
import {
  canStop,
  leftProcessesNote,
  neverStarted,
  stopAcceptedNote,
  stopLabel,
  stopNoteText,
  unknownAfterQuitNote,
} from "../runs/runTexts.js";
import { RunStateChip } from "./RunStateChip.js";
import "./runPanel.css";

interface Props {
  run: RunRecord;
  /** The stage of the run's lane. */
  stage: Stage | undefined;
  /** The packet of the run's task. */
  packet: PacketRecord | undefined;
  /** The run's data is current. */
  fresh: boolean;
  /** Returns whether the request to stop was accepted. */
  onStop?: ((runId: string) => Promise<boolean>) | undefined;
  /**
   * Without this callback the card has no button to show the run alone.
   */
  onFocus?: (runId: string) => void;
  expanded?: boolean;
}

/**
 * Shows one run: its output, its state and a button to stop it. Memoized so that it re-renders only
 * when its own run changes.
 */
export const RunPanel = memo(function RunPanel(props: Props) {
  const { run, packet, fresh, onStop, onFocus, expanded } = props;
  // The footer shows the last two parts of the workspace path and keeps the full path in its
  // title. An exit code of 0 is shown too, as only null means that there is none.
  const { taskId, workspace, exitCode } = run;
  const agent = useAgentNames()(run.agent);
  // Called even without onStop, because a hook can't be conditional. The button is then left out,
  // and press would do nothing.
  const stop = useRunStop(run, onStop);
  // Decides about run again and its refusal, which are for ended runs. Stop asks canStop instead,
  // so both buttons can stand side by side.
  const isLive = isLiveStatus(run.status);
  return (
    <Card className="run-panel" tabIndex={-1} aria-label={`${agent} on ${taskId}`}>
      <header>
        <span className="initials measured" aria-hidden>
          {agent.slice(0, 2).toUpperCase()}
        </span>
        <p className="cut" title={`${agent} ${taskId} · ${run.mode}`}>
          <strong>{agent}</strong>{" "}
          <span className="measured muted">
            {taskId} · {run.mode}
          </span>
        </p>
        <RunStateChip run={run} fresh={fresh} />
        {onFocus && (
          <Button
            kind="quiet"
            small
            icon={Maximize2}
            aria-label={`Focus ${agent} ${taskId}`}
            title="Show this run alone"
            onClick={() => onFocus(run.runId)}
          />
        )}
      </header>
      <h3 className="cut" title={packet?.title}>
        {packet?.title ?? "Task details not available"}
      </h3>
      <RunNotes run={run} stage={props.stage} />
      <RunOutput run={run} agent={agent} />
      <footer className="line">
        <span className="measured muted cut" title={workspace ?? undefined}>
          {workspace ? withoutOwnAgentId(lastTwoPathParts(workspace)) : "Workspace not recorded"}
        </span>
        {exitCode !== null && <span className="measured end">Exit {exitCode}</span>}
        {onStop && canStop(run) && (
          <Button className="end" busy={stop.stopping} onClick={stop.press}>
            {stop.stopping ? "Requesting…" : stopLabel(run)}
          </Button>
        )}
        {!isLive && <RunAgain run={run} className="end" />}
      </footer>
      {!isLive && <RunAgainRefusal run={run} />}
      {stop.note && <p role="status">{stopNoteText(run, stop.note)}</p>}
      <StopFailureNote failure={stop.failure} run={run} />
      {expanded && <RunDetails run={run} />}
    </Card>
  );
});

/**
 * Holds the course of a stop request: under way, then either a note or a failure. They are
 * returned apart because the card draws them in different places.
 */
function useRunStop(run: RunRecord, onStop: Props["onStop"]) {
  const [stopping, setStopping] = useState(false);
  const [note, setNote] = useState<string>();
  const [failure, setFailure] = useState<UserMessage>();

  async function press(): Promise<void> {
    // Drops a press while a request is under way, and narrows onStop to a function for the call
    // below.
    if (stopping || !onStop) return;
    // The last result goes first, so that an old note can't be taken for the answer to the new
    // request.
    setNote(undefined);
    setFailure(undefined);
    setStopping(true);
    try {
      // True means that the request was accepted, not that the process has ended. False leaves the
      // outcome open, so the text sends the operator to refresh. A rejection becomes a failure
      // message instead of a note.
      const accepted = await onStop(run.runId);
      setNote(
        accepted ? stopAcceptedNote(run) : "Stop was not confirmed. Refresh to check the process.",
      );
    } catch (error) {
      setFailure(stopFailureMessage(error));
    }
    // Reached after a failure as well, since the catch doesn't throw again; otherwise the button
    // would stay busy for good.
    setStopping(false);
  }

  // The promise is dropped with void, as press turns a rejected onStop into a message itself.
  return { stopping, note, failure, press: () => void press() };
}

/**
 * Worded with "may", because a failed request doesn't tell whether the stop still reached the
 * process.
 */
function stopFailureMessage(error: unknown): UserMessage {
  return userMessage({
    headline: "The stop request didn't go through",
    changed: "The run may still be going",
    next: "Refresh to check, then try Stop again",
    details: plainErrorText(error),
  });
}

interface StopFailureProps {
  run: Pick<RunRecord, "status" | "leftProcesses">;
  failure: UserMessage | undefined;
}

/** Shown only while there is still something to stop. */
function StopFailureNote({ failure, run }: StopFailureProps) {
  // The failure isn't cleared when the run ends. Asking canStop at each render hides it as soon as
  // the record leaves nothing to stop.
  return failure && canStop(run) ? <UserMessageView message={failure} /> : null;
}

function returnNote(stage: Stage | undefined): string {
  // An unknown stage counts as not reviewed, so in doubt the note asks for a review. With
  // "returned" the longer text appears too; another known stage gives just "Return recorded".
  const isReviewed = stage !== undefined && stage !== "returned";
  return `Return recorded${isReviewed ? "" : " · independent review still required"}`;
}

/**
 * Gathers the notes that apply to the run. Several can show at once, in the fixed order of the
 * array and not by the time they arose.
 */
function RunNotes({ run, stage }: Pick<Props, "run" | "stage">) {
  const { returnLane, historical, historyError, endedAt, usageWarning, waitMessage } = run;
  const hint = runFailureHint(run);
  // Selects the finished text and not the snapshot, so a new snapshot that changes nothing for
  // this run gives an equal string.
  const unfilled = useBoard(({ opsSnapshot }) => unfilledReturnText(opsSnapshot, run));
  // Each note is falsy if it doesn't apply. The fixed keys let a note keep its element when
  // another one above it comes or goes. The history error and the usage warning pass through
  // withoutSecrets before they are shown.
  const notes: [key: string, note: ReactNode][] = [
    ["return", returnLane && returnNote(stage)],
    ["unfilled", stage === "ended" && unfilled && <span className="pending">{unfilled}</span>],
    [
      "history",
      historical && (
        <span title="Restored from this board's local run-history file, which any process with board access can edit. Not a chain record.">
          Recorded locally, unverified ·{" "}
          {endedAt ? new Date(endedAt).toLocaleString() : "End time unavailable"}
        </span>
      ),
    ],
    [
      "unsaved",
      historyError && (
        <span role="alert" className="alarm">
          {withoutSecrets(historyError)}
        </span>
      ),
    ],
    ["quit", unknownAfterQuitNote(run)],
    ["left", leftProcessesNote(run)],
    [
      "hint",
      hint && (
        <>
          {hint} <PageLink to="/settings#settings-connections">Agent settings</PageLink>
        </>
      ),
    ],
    ["reason", runFailureReason(run)],
    [
      "usage",
      usageWarning && isLiveStatus(run.status) && (
        <span className="pending">{withoutSecrets(usageWarning)}</span>
      ),
    ],
    ["wait", waitMessage],
  ];
  // A falsy note is passed on as it is, since React draws nothing for null, undefined, false or an
  // empty string.
  return notes.map(([key, note]) => note && <p key={key}>{note}</p>);
}

function RunOutput({ run, agent }: { run: RunRecord; agent: string }) {
  const { tail, status, logBytes } = run;
  /** The output at the moment when the operator paused it. */
  const [held, setHeld] = useState<string>();
  const box = useRef<HTMLPreElement>(null);
  // Held output wins over the incoming tail, so the text stands still while the run goes on. If
  // the operator pauses before there is output, held is an empty string: the text still comes from
  // the tail, but follows is false, so the box no longer scrolls by itself.
  const text = held || cleanRunTail(tail);
  const follows = held === undefined;

  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls for each change of the text
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so new lines don't flash at the old
    // position. It depends on follows as well, so that resuming jumps to the end even if the text
    // is unchanged.
    if (follows && box.current) box.current.scrollTop = box.current.scrollHeight;
  }, [text, follows]);

  // The button stores the text now on screen, or clears it to follow again. An unknown log size
  // counts as 0 in the comparison with the limit, so the remark about the lacking middle needs a
  // known size above it.
  return (
    <>
      <Log ref={box} aria-label={`Output from ${agent}`}>
        {text.trim() !== ""
          ? text
          : status === "queued"
            ? "Queued by the supervisor. No output yet."
            : "No output has been captured."}
      </Log>
      <p className="line hint">
        <span>
          Captured output tail ·{" "}
          {logBytes === null ? "size not observed" : `${logBytes.toLocaleString()} bytes in log`}
          {(logBytes ?? 0) > RUN_LOG_MAX_BYTES && ", which lacks the middle of the output"}
        </span>
        <LinkButton className="end" onClick={() => setHeld(follows ? text : undefined)}>
          {follows ? "Pause scroll" : "Follow output"}
        </LinkButton>
      </p>
    </>
  );
}

function RunDetails({ run }: { run: RunRecord }) {
  // Null values get words below, so that a fact isn't left blank. For the return, the words depend
  // on how far the run got.
  const { endedAt, workspace, returnLane } = run;
  return (
    <Disclosure summary="Run details">
      <Facts
        facts={[
          ["Run ID", run.runId],
          ["Started", run.startedAt],
          ["Ended", endedAt ?? "Not recorded"],
          ["Workspace", workspace ?? "Not recorded"],
          ["Output log", run.logPath],
          ["Return", returnLane ?? missingReturnText(run)],
        ]}
      />
    </Disclosure>
  );
}

function missingReturnText(run: RunRecord): string {
  // Comes first because a live run may still return something, so speaking of a missing return
  // would be too early.
  if (isLiveStatus(run.status)) return "Not observed yet";
  // Asked before the reason is looked up, as a run that never started has no output that could
  // explain its end.
  if (neverStarted(run)) return "None recorded";
  // A specific reason wins; the pointer to the output is for runs without one.
  return missingReturnReason(run) ?? "None recorded — the output above shows how the run ended";
}
