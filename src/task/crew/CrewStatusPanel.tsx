/*
 * Shows the whole crew: a count of returns, a sentence on what to wait for or do next, and a row
 * for each agent. The board is read once here and handed to all rows, so they agree with each
 * other. The panel also owns the opened handoff: a row reads the file and sends it up, and one
 * viewer shows it for all rows.
 */
import { useState } from "react";
import { Block } from "../../components/ui/Block.js";
import { Button } from "../../components/ui/Button.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { copyToClipboard } from "../../lib/clipboard.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import { useProjectWork } from "../../project/projectWork.js";
import {
  countReturns,
  crewEntriesOf,
  crewNames,
  crewOut,
  notSentText,
} from "../state/crewSummary.js";
import { isWithoutChecks } from "../state/laneEvidence.js";
import { useBoardRead } from "../state/taskPageStore.js";
import { CrewLaneRow } from "./CrewLaneRow.js";
import { HandoffViewer, type ViewedHandoff } from "./HandoffViewer.js";
import { missingReturnInstructions } from "./returnContract.js";
import "./crew.css";

/**
 * Takes the most pressing case first: lanes still out, then lanes not sent, then a full return.
 * With one of three agents out, the text names that agent, even if another was never sent.
 */
function crewText(crew: readonly CrewLaneStatus[], needsNoChecks: boolean): string {
  const waiting = crewOut(crew);
  const notSent = notSentText(crew);
  if (waiting.length > 0) {
    return `Waiting on ${crewNames(waiting)}. ${notSent} Rail-connected agents pull the task and return on their own — returns land here automatically (checked every 8s). Manual copy/paste below is only for agents not on the rail.`;
  }
  // An empty text means no lane is left unsent, so from here on all have returned.
  if (notSent) return notSent;
  const returned = "Every selected agent returned.";
  // The advice to run checks is dropped when the caller says they aren't needed, as after
  // acceptance.
  return needsNoChecks
    ? returned
    : `${returned} Run each lane’s committed checks below to see whether the work actually passes.`;
}

interface Props {
  project: ProjectRecord;
  /** The operator accepted the task's work. */
  isAccepted: boolean;
}

/** Shows the progress of each agent of a project, with all actions on its work. */
export function CrewStatusPanel({ project, isAccepted }: Props) {
  // May be null. The rows accept that, and the question about checks uses optional access for it.
  const read = useBoardRead(project);
  const isLaunching = useProjectWork(project.id, "launch");
  // A single value, so opening another handoff replaces the one in view.
  const [viewed, setViewed] = useState<ViewedHandoff | null>(null);
  const crew = crewEntriesOf(project);
  // Comes after the hooks, whose order must not depend on the size of the crew.
  if (crew.length === 0) return null;

  const waiting = crewOut(crew);
  // A project marked isDogfood is treated as if in a browser, even when the bridge is there, so
  // its rows offer no board actions.
  const isDesktop = getTavrinBridge() !== undefined && !project.isDogfood;
  // The button for manual asks needs at least one waiting lane with a task, though the copied text
  // is built from all waiting lanes.
  return (
    <Block
      className="crew-status"
      heading={
        <span className="line">
          Crew status
          <span className="muted end">
            {countReturns(crew).returned}/{crew.length} returned
          </span>
        </span>
      }
    >
      <p className="muted">{crewText(crew, isAccepted || isWithoutChecks(crew, read?.lanes))}</p>
      {waiting.some(({ taskId }) => taskId) && (
        <div>
          <Button
            small
            title="MANUAL FALLBACK — for agents not connected to the Ostrand rail. Rail-connected agents return on their own; you never need this for them."
            onClick={() => copyToClipboard(missingReturnInstructions(waiting))}
          >
            Manual fallback: copy return asks
          </Button>
        </div>
      )}
      <ul className="crew-lanes">
        {crew.map((lane) => (
          <CrewLaneRow
            key={lane.id}
            project={project}
            lane={lane}
            read={read}
            isDesktop={isDesktop}
            isLaunching={isLaunching}
            onView={setViewed}
          />
        ))}
      </ul>
      {viewed && <HandoffViewer viewed={viewed} onClose={() => setViewed(null)} />}
    </Block>
  );
}
