/*
 * Renders one block for each lane whose standing carries a late return, with its verdict, its
 * branch and a link that hands the agent to the caller. The standing picks the lanes, and the ops
 * snapshot then supplies the words and the pin for each.
 */
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { TaskStanding } from "../../../common/board/standing.js";
import { nameOnBoard } from "../../agents/agentNames.js";
import { Block } from "../../components/ui/Block.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { Measured } from "../../components/ui/Measured.js";
import { Quote } from "../../components/ui/Quote.js";
import { latestLaneReturn } from "../../lanes/laneRecords.js";
import { trustedDispatchPin } from "../../lanes/verifyState.js";

interface Props {
  ops: OpsSnapshot;
  taskId: string;
  standing: TaskStanding;
  /** Shows the return of this agent for a verdict. */
  onReview: (agent: string) => void;
}

/** What other agents returned after the operator had accepted this work. */
export function LateReturns({ ops, taskId, standing, onReview }: Props) {
  // With no late return this list is empty, and the component renders nothing at all.
  const late = standing.lanes.filter(({ lateReturn }) => lateReturn !== undefined);
  return late.map(({ agent }) => {
    // A missing or blank verdict drops only the quote; the block and its link remain.
    const verdict = latestLaneReturn(ops, taskId, agent)?.verdict?.trim();
    const pin = trustedDispatchPin(ops, taskId, agent);
    return (
      <Block key={agent} heading="Returned later">
        {verdict && <Quote claim>“{verdict}”</Quote>}
        <p className="line">
          {nameOnBoard(agent, ops.agents)}
          {pin.ok && <Measured className="muted">branch {pin.branch}</Measured>}
          <LinkButton onClick={() => onReview(agent)}>Review it</LinkButton>
        </p>
      </Block>
    );
  });
}
