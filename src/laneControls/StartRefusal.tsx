/*
 * Shows why a launch failed and, for two refusal codes, a way out. An unapproved command can be
 * approved here, which continues the run, and an earlier run that is still going can be stopped,
 * which frees the lane. Other failures get the message alone.
 */
import { useMemo, useRef } from "react";
import { CommandApproval, runCommandTexts } from "../agents/CommandApproval.js";
import { runCommandSource, useCommandApproval } from "../agents/useCommandApproval.js";
import { getTavrinBridge } from "../lib/bridge.js";
import type { StartPhase } from "./acts/startLane.js";
import { StopEarlierRun } from "./runs/StopEarlierRun.js";

interface Props {
  phase: Extract<StartPhase, { kind: "launch-error" }>;
  boardFolderPath: string | null;
  /** Continues the same run. */
  onApproved: (() => void) | undefined;
  /** Called when the lane can be started again. */
  onFreed: () => void;
}

/** Explains why a run didn't start, and offers what the operator can do about it. */
export function StartRefusal({ phase, boardFolderPath, onApproved, onFreed }: Props) {
  const { agent, message, refusal } = phase;
  return (
    <>
      <p className="alarm" role="alert">
        The run did not start: {message}
      </p>
      {refusal?.code === "RUN_COMMAND_NOT_APPROVED" && boardFolderPath && onApproved && (
        <ApproveAndRun {...{ boardFolderPath, onApproved }} agentId={agent.agentId} />
      )}
      {refusal?.code === "AGENT_STILL_RUNNING" && refusal.detail && (
        <StopEarlierRun runId={refusal.detail} onStopped={onFreed} />
      )}
    </>
  );
}

/**
 * The board path can't be null here, since the caller checks it before drawing this.
 */
interface ApproveProps {
  boardFolderPath: string;
  agentId: string;
  onApproved: () => void;
}

function ApproveAndRun({ boardFolderPath, agentId, onApproved }: ApproveProps) {
  // Holds the newest callback, so the source below can call it without being rebuilt whenever the
  // parent passes a new function.
  const goOn = useRef(onApproved);
  goOn.current = onApproved;
  const source = useMemo(() => {
    const bridge = getTavrinBridge();
    if (!bridge) return null;
    const command = runCommandSource(bridge, boardFolderPath, agentId);
    return {
      ...command,
      async approve(fingerprint: string) {
        const refusal = await command.approve(fingerprint);
        // Null means that the approval went through. A refusal is handed back to the caller and
        // the run isn't continued.
        if (refusal === null) goOn.current();
        return refusal;
      },
    };
  }, [boardFolderPath, agentId]);
  const approval = useCommandApproval(source);
  return <CommandApproval approval={approval} texts={TEXTS} />;
}

/**
 * The button says that approving also runs the command, because here it does both.
 */
const TEXTS = { ...runCommandTexts, approve: "Approve this command and run it" };
