import { type RefObject, useRef, useState } from "react";
import { type AgentProfile, withoutOwnAgentId } from "../../common/agents/agents.js";
import type { TavrinBridge } from "../../common/bridge.js";
import type { Board } from "../board/boardClient.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import { countStartedRun } from "../runs/startedRuns.js";
import type { dispatchPacket } from "./guardedDispatch.js";
import {
  type PreparedHandoff,
  prepareIsolatedHandoff,
  startPreparedRun,
} from "./supervisedStart.js";

/** The progress of one start. If a step fails, the phase returns to the one before it. */
type LaunchPhase =
  | { kind: "choosing" | "preparing" }
  /** `recorded`: the run was started and recorded. */
  | { kind: "prepared" | "requesting" | "recorded"; handoff: PreparedHandoff };

export const isLaunchBusy = ({ kind }: LaunchPhase) =>
  kind === "preparing" || kind === "requesting";

interface LaunchNote {
  text: string;
  failed?: boolean;
  /** The earlier run that occupies the lane. */
  heldBy?: string | undefined;
}

interface LaunchContext {
  bridge: TavrinBridge | undefined;
  board: Pick<Board, "folderPath">;
  dispatch: typeof dispatchPacket;
  onRefresh: () => void;
}

export interface Launch {
  phase: LaunchPhase;
  note: LaunchNote | undefined;
  /** Attach this to the element that shows the note. */
  noteRef: RefObject<HTMLParagraphElement | null>;
  setNote(note: LaunchNote | undefined): void;
  prepare(packet: PacketRecord, agent: AgentProfile, repoPath: string | null): Promise<void>;
  run(agent: AgentProfile): Promise<void>;
  /** Starts over with another task. What was prepared remains recorded. */
  startOver(): void;
}

/** The two steps that give a task to an agent. Only one runs at a time. */
export function useLaunch({ bridge, board, dispatch, onRefresh }: LaunchContext): Launch {
  const [phase, setPhase] = useState<LaunchPhase>({ kind: "choosing" });
  const [note, setNote] = useState<LaunchNote>();
  const noteRef = useRef<HTMLParagraphElement>(null);

  /** If the note isn't visible, the result is shown as a toast. */
  function tell(taskId: string, outcome: LaunchNote): void {
    setNote(outcome);
    if (noteRef.current && !noteRef.current.closest("[hidden]")) return;
    const text = `${taskId}: ${outcome.text}`;
    if (outcome.failed) notify.error(text);
    else notify.info(text);
  }

  return {
    phase,
    note,
    noteRef,
    setNote,
    async prepare(packet, agent, repoPath) {
      const { folderPath: boardFolderPath } = board;
      if (!bridge || !boardFolderPath || phase.kind !== "choosing") return;
      setPhase({ kind: "preparing" });
      setNote(undefined);
      const agentId = agent.id;
      const request = { packet, agentId, boardFolderPath, repoPath, bridge, dispatch };
      const outcome = await sendAct(() => prepareIsolatedHandoff(request));
      if (outcome.kind !== "done") {
        setPhase({ kind: "choosing" });
        const text = `${outcome.message} Check the task record before retrying; a partial dispatch may already exist.`;
        tell(packet.id, { text, failed: true });
        return;
      }
      const handoff = outcome.answer;
      setPhase({ kind: "prepared", handoff });
      const text = "Handoff prepared in an isolated workspace. The agent has not run yet.";
      const { warning } = handoff.result;
      tell(packet.id, { text: warning ? `${text} ${warning}` : text });
      onRefresh();
    },
    async run(agent) {
      if (!bridge || !board.folderPath || phase.kind !== "prepared") return;
      const { handoff } = phase;
      const request = { boardFolderPath: board.folderPath, bridge };
      setPhase({ kind: "requesting", handoff });
      setNote(undefined);
      const outcome = await sendAct(() => startPreparedRun(handoff, request));
      if (outcome.kind !== "done") {
        setPhase({ kind: "prepared", handoff });
        const text = `Run start was not confirmed: ${outcome.message}`;
        const heldBy = outcome.code === "AGENT_STILL_RUNNING" ? outcome.detail : undefined;
        tell(handoff.taskId, { text, failed: true, heldBy });
        return;
      }
      countStartedRun(agent, true);
      setPhase({ kind: "recorded", handoff });
      const text = `Supervisor recorded ${withoutOwnAgentId(outcome.answer.runId)}. Watch its status and output below.`;
      tell(handoff.taskId, { text });
      onRefresh();
    },
    startOver() {
      setPhase({ kind: "choosing" });
      setNote(undefined);
    },
  };
}
