/*
 * Offers to run an agent again for a task whose last run brought nothing back, and explains a
 * refused start. One hook decides from the board and its runs whether there is an offer, and
 * builds the actions for it. The button and the refusal note can stand in different places: each
 * calls that hook, and both follow the same launch because its phase is kept by lane and not in
 * either component.
 */
import { laneControlId } from "../../common/board/lanes.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { useAgentNames } from "../board/useAgentNames.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { useLacksNewerWords } from "../dispatch/newerWords.js";
import { standingOnBoard } from "../lanes/standingOnBoard.js";
import { useBoardRuns } from "../runs/useRuns.js";
import {
  type LanePlace,
  laneAct,
  phaseOn,
  useLaneAct,
  useLaneActsOfTask,
} from "./acts/laneActs.js";
import { resumableRun, resumedContext } from "./acts/resumeRun.js";
import { runLane } from "./acts/runLane.js";
import { type StartRequest, startTask } from "./acts/startLane.js";
import { StartRefusalNote } from "./StartRefusalNote.js";

export const runAgainLabel = "Run again";

/**
 * The second argument picks the promise made to the operator: new instructions first, or the
 * unchanged handoff.
 */
export function runAgainTitle(agent: string, getsNewWords: boolean): string {
  const handoff = getsNewWords
    ? "in the same copy. Before that, it gets new instructions with what you said or changed since"
    : "with the same handoff";
  return `Runs ${agent} again with your account or API key, ${handoff}. All the same gates apply, and a fresh run is recorded.`;
}

interface Props {
  run: RunRecord;
  kind?: "quiet";
  small?: boolean;
  className?: string;
}

/**
 * Starts a run again, from wherever the last one is shown. Nothing is shown if that run returned
 * work or the task has moved on.
 */
export function RunAgain({ run, ...look }: Props) {
  const again = useRunAgain(run);
  if (!again) return null;
  return <RunAgainButton {...look} again={again} />;
}

/**
 * A component of its own because its hook needs the request, which exists only once there is an
 * offer, and hooks can't be called conditionally.
 */
function RunAgainButton({ again, ...look }: Omit<Props, "run"> & { again: RunOffer }) {
  const { isLaunching, agent, request, press } = again;
  const title = runAgainTitle(agent, useLacksNewerWords(request));
  return (
    <Button {...look} busy={isLaunching} title={title} onClick={press}>
      {isLaunching ? "Launching…" : runAgainLabel}
    </Button>
  );
}

/** Says why the run couldn't be started again. */
export function RunAgainRefusal({ run }: Pick<Props, "run">) {
  // Null while there is no offer, so a refusal disappears together with the chance to run again.
  const again = useRunAgain(run);
  return again && <Refusal again={again} />;
}

function Refusal({ again }: { again: RunOffer }) {
  const { place, press, startAgain } = again;
  // While this component shows the action, its failure isn't also reported as a toast.
  const [phase, act] = useLaneAct("start", place);
  // Other phases, such as launching, have no refusal to show.
  if (phase?.kind !== "launch-error" && phase?.kind !== "refused") return null;
  return (
    <StartRefusalNote
      refusal={phase.refusal}
      boardFolderPath={place.boardFolderPath}
      agentId={phase.agent.agentId}
      onChange={(refusal) => act.set(refusal ? { ...phase, refusal } : undefined)}
      onRetry={press}
      onStartAgain={startAgain}
    />
  );
}

/**
 * Everything the button and the refusal note need, so that both act on the same lane with the same
 * request.
 */
interface RunOffer {
  /** The agent's name on the board. */
  agent: string;
  place: LanePlace;
  request: StartRequest;
  isLaunching: boolean;
  press(): void;
  /** Makes a new copy, if the one of this run is gone. */
  startAgain(): void;
}

/**
 * Returns null unless this very run is the one that would be resumed.
 */
function useRunAgain(run: RunRecord): RunOffer | null {
  const { taskId, agent: agentId } = run;
  const ops = useBoard(({ opsSnapshot }) => opsSnapshot);
  const packet = useBoard(({ packetsById }) => packetsById.get(taskId));
  const boardFolderPath = useBoard(({ folderPath }) => folderPath) ?? "";
  const refresh = useBoard((board) => board.refresh);
  const runs = useBoardRuns();
  const nameOf = useAgentNames();
  const acts = useLaneActsOfTask(boardFolderPath, taskId);
  // The packet may not be on the board, and a run with a return lane has already delivered. All
  // hooks are above this line, so returning here keeps their order.
  if (!packet || run.returnLane) return null;
  const standing = standingOnBoard({ ops, taskId, state: packet.state, runs });
  const resumed = resumableRun({ ops, taskId, standing, runs, agentId });
  // If runs 1 and 2 are both on screen and 2 is the last, run 1 gets no offer, so the same work
  // isn't offered twice.
  if (!resumed?.canRun || resumed.last?.runId !== run.runId) return null;

  const agent = nameOf(agentId);
  const place = { boardFolderPath, taskId, lane: laneControlId(taskId, agentId) };
  const request = {
    boardFolderPath,
    packetPath: packet.filePath,
    taskId,
    agent: { agentId, label: agent },
  };
  return {
    agent,
    place,
    request,
    isLaunching: phaseOn(acts, "start", place.lane)?.kind === "launching",
    // Goes on from the earlier run by passing its context along, whereas startAgain below starts
    // the task without it and hands over a board refresh.
    press: () => void runLane(laneAct("start", place), request, resumedContext(resumed)),
    startAgain: () => void startTask(laneAct("start", place), request, () => void refresh()),
  };
}
