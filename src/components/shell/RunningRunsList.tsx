/*
 * Follows the runs through the bridge and lets the user stop them one by one. `followRunningRuns`
 * delivers each new state to the component. Stopping a run marks it as busy, waits for the action,
 * stores what it reports as a note and asks for a fresh reading. Notes are kept by run id, apart
 * from the runs, so they outlast the row that they belong to.
 */
import { useEffect, useRef, useState } from "react";
import { isLiveStatus } from "../../../common/runs/runs.js";
import { nameOnOpenBoard } from "../../agents/agentNames.js";
import { stopRunAction } from "../../runs/runActions.js";
import { runStates } from "../../runs/runStates.js";
import { Button } from "../ui/Button.js";
import { UserMessageView } from "../ui/UserMessageView.js";
import { errorScreenCopy as copy } from "./errorScreenCopy.js";
import {
  followRunningRuns,
  type RunEntry,
  type RunningRuns,
  type RunsBridge,
} from "./runningRuns.js";

interface Note {
  tone: "info" | "error";
  text: string;
}

/** Lists the runs that continue although the page has failed, each with a button to stop it. */
export function RunningRunsList({ bridge }: { bridge: RunsBridge }) {
  // `state` is a string in the ordinary cases and an object when reading failed. That failure is
  // shown below the rows that are already known and doesn't replace them.
  const [{ runs, state }, setRuns] = useState<RunningRuns>({ runs: new Map(), state: "checking" });
  // A set, because several runs can be stopping at the same time.
  const [stopping, setStopping] = useState<ReadonlySet<string>>(new Set());
  const [notes, setNotes] = useState<ReadonlyMap<string, Note>>(new Map());
  // Does nothing until the effect fills it. Through the ref, a stop that took long refreshes the
  // current following and not the one from the render in which it began.
  const refresh = useRef(() => {});

  useEffect(() => {
    const following = followRunningRuns(bridge, setRuns);
    refresh.current = following.refresh;
    return following.stop;
  }, [bridge]);

  async function stop(run: RunEntry): Promise<void> {
    // The tone gives a function that takes the text. The map is copied because React ignores a
    // state that is the same object, and a later note replaces the earlier one of the same run.
    const note = (tone: Note["tone"]) => (text: string) =>
      setNotes((held) => new Map(held).set(run.runId, { tone, text }));
    setStopping((held) => new Set(held).add(run.runId));
    await stopRunAction(run, bridge.stopAgentRun, { info: note("info"), error: note("error") });
    // Starts from the set as it is now, so runs whose stop began during the wait stay marked.
    setStopping((held) => new Set([...held].filter((runId) => runId !== run.runId)));
    refresh.current();
  }

  const live = [...runs.values()].filter(({ status }) => isLiveStatus(status));
  const liveIds = new Set(live.map(({ runId }) => runId));
  // If run "r1" has a note and is live, the note is in its row. Once "r1" is no longer live, the
  // note moves below the list, so it is neither lost nor shown twice.
  const laterNotes = [...notes].filter(([runId]) => !liveIds.has(runId));

  return (
    <section className="running-runs" aria-label={copy.runsHeading}>
      <h2>{copy.runsHeading}</h2>
      {live.length > 0 && (
        <>
          <p>{bridge.stopAgentRun ? copy.runsKeepGoing : copy.runsKeepGoingNoStop}</p>
          <ul>
            {live.map((run) => (
              <li key={run.runId}>
                <span>
                  <strong>{run.taskId}</strong> → {nameOnOpenBoard(run.agent)} ·{" "}
                  {runStates[run.status].label}
                </span>
                {bridge.stopAgentRun && (
                  <Button
                    small
                    aria-label={copy.stopLabel(run.taskId, nameOnOpenBoard(run.agent))}
                    busy={stopping.has(run.runId)}
                    onClick={() => void stop(run)}
                  >
                    {stopping.has(run.runId) ? copy.stopping : copy.stop}
                  </Button>
                )}
                <RunNote note={notes.get(run.runId)} />
              </li>
            ))}
          </ul>
        </>
      )}
      {laterNotes.map(([runId, note]) => (
        <RunNote key={runId} note={note} />
      ))}
      {typeof state === "object" ? (
        <UserMessageView message={copy.runsUnreadable(state.unreadable)} />
      ) : (
        live.length === 0 && <p>{state === "checking" ? copy.runsChecking : copy.runsNone}</p>
      )}
    </section>
  );
}

function RunNote({ note }: { note: Note | undefined }) {
  return note ? (
    <p className={`run-note ${note.tone}`} role="status">
      {note.text}
    </p>
  ) : null;
}
