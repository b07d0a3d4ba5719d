import { useEffect, useState } from "react";
import { isToRunAfterRequest, nextLane } from "../../common/board/nextActs.js";
import { isParkedState } from "../../common/board/packet/states.js";
import {
  isAcceptedStage,
  type LaneStanding,
  type TaskStanding,
} from "../../common/board/standing.js";
import { noteOpenedReturn } from "../lanes/noteOpenedReturn.js";

/** The work with which the operator is busy, by its task and agent. */
interface ReadWork {
  taskId: string;
  agentId: string;
}

interface ShownWork {
  accepted: LaneStanding | undefined;
  /** All returns that can be shown for a verdict. */
  returns: readonly LaneStanding[];
  /** The one that is shown. */
  onScreen: LaneStanding | undefined;
  /** What the guidance is about. Undefined if that is the whole task. */
  guided: LaneStanding | undefined;
  choose: (agentId: string) => void;
}

/** Which agent's work the drawer of a task shows. What others return meanwhile doesn't replace it. */
export function useShownWork(taskId: string, standing: TaskStanding): ShownWork {
  const { state, lanes } = standing;
  const isParked = isParkedState(state);
  const accepted = lanes.find((lane) => isAcceptedStage(lane.stage));
  const returns = lanes.filter(
    (lane) =>
      !isParked &&
      lane.returned !== undefined &&
      !isAcceptedStage(lane.stage) &&
      lane.stage !== "notChosen",
  );
  const [chosen, setChosen] = useState<ReadWork>();
  const [read, setRead] = useState<ReadWork>();
  const returnOf = (known: ReadWork | undefined, among = returns) =>
    among.find(({ agent }) => known?.taskId === taskId && agent === known.agentId);
  const next = nextLane(standing);
  // An agent's question, or what the operator has just asked for.
  const first = next && (next.asksOperator || isToRunAfterRequest(next)) ? next : undefined;
  const isReadingAccepted = read?.taskId === taskId && read.agentId === accepted?.agent;
  const onScreen =
    returnOf(chosen) ??
    // Also after he has answered it, since the answer waits for its next run.
    returnOf(
      read,
      returns.filter((each) => each.stage !== "working" || each.asksOperator),
    ) ??
    // Behind an accepted review, the work itself still waits.
    (isReadingAccepted && next?.lateReturn ? undefined : returns.find((lane) => lane === next)) ??
    (accepted || first ? undefined : returns[0]);
  const isAboutAccepted = next === accepted || returns.some((lane) => lane === next);
  const guided = onScreen ?? first ?? (isAboutAccepted ? accepted : undefined);
  // Work that he has sent back stays his while its agent goes on with it.
  const agentId = guided?.agent ?? (read?.taskId === taskId ? read.agentId : accepted?.agent);
  useEffect(() => {
    setRead(agentId === undefined ? undefined : { taskId, agentId });
  }, [taskId, agentId]);
  useEffect(() => noteOpenedReturn(onScreen), [onScreen]);
  const choose = (agent: string) => setChosen({ taskId, agentId: agent });
  return { accepted, returns, onScreen, guided, choose };
}
