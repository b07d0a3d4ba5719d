import { type RefObject, useRef, useState } from "react";
import { type AgentProfile, withoutOwnAgentId } from "../../common/agents/agents.js";
import type { TavrinBridge } from "../../common/bridge.js";
import type { Board } from "../board/boardClient.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { notify } from "../lib/notify.js";
import { countStartedRun } from "../runs/runUsageEvents.js";
import { attemptStart, type StartFailure } from "./attemptStart.js";
import { prepareHandoff } from "./prepareHandoff.js";
import { type Handoff, requireStarted, runAgent } from "./runAgent.js";
import type { StartRefusal } from "./startRefusal.js";

/** The progress of one start. If a step fails, the phase returns to the one before it. */
type LaunchPhase =
  | { kind: "choosing" | "preparing" }
  /** `recorded`: the run was started and recorded. */
  | { kind: "prepared" | "requesting" | "recorded"; handoff: Handoff };

export const isLaunchBusy = ({ kind }: LaunchPhase) =>
  kind === "preparing" || kind === "requesting";

interface LaunchNote {
  text: string;
  failed?: boolean;
  /** A command that the text tells the operator to run. */
  command?: string | undefined;
  /** What the operator can do about a failure. */
  refusal?: StartRefusal | undefined;
}

interface LaunchContext {
  bridge: TavrinBridge | undefined;
  board: Pick<Board, "folderPath">;
  onRefresh: () => void;
}

export interface Launch {
  phase: LaunchPhase;
  note: LaunchNote | undefined;
  /** Attach this to the element that shows the note. */
  noteRef: RefObject<HTMLDivElement | null>;
  /** Shows another refusal instead, or none once the obstacle is gone. */
  setRefusal(refusal: StartRefusal | null): void;
  prepare(packet: PacketRecord, agent: AgentProfile): Promise<void>;
  run(agent: AgentProfile): Promise<void>;
  /** Starts over with another task. What was prepared remains recorded. */
  startOver(): void;
}

/** The two steps that give a task to an agent. Only one runs at a time. */
export function useLaunch({ bridge, board, onRefresh }: LaunchContext): Launch {
  const [phase, setPhase] = useState<LaunchPhase>({ kind: "choosing" });
  const [note, setNote] = useState<LaunchNote>();
  const noteRef = useRef<HTMLDivElement>(null);

  /** If the note isn't visible, the result is shown as a toast. */
  function tell(taskId: string, outcome: LaunchNote): void {
    setNote(outcome);
    if (noteRef.current && !noteRef.current.closest("[hidden]")) return;
    const text = `${taskId}: ${outcome.text}`;
    if (outcome.failed) notify.error(text);
    else notify.info(text);
  }

  function tellFailure(
    taskId: string,
    failure: StartFailure,
    texts: { uncertain: (why: string) => string },
  ): void {
    if (failure.kind === "uncertain") {
      tell(taskId, { text: texts.uncertain(failure.message), failed: true });
    } else if (failure.refusal) {
      tell(taskId, { text: failure.refusal.message, failed: true, refusal: failure.refusal });
    }
  }

  return {
    phase,
    note,
    noteRef,
    setRefusal: (refusal) => setNote(refusal ? { text: refusal.message, refusal } : undefined),
    async prepare(packet, agent) {
      const { folderPath: boardFolderPath } = board;
      if (!bridge || !boardFolderPath || phase.kind !== "choosing") return;
      setPhase({ kind: "preparing" });
      setNote(undefined);
      const taskId = packet.id;
      const question = { boardFolderPath, taskId, agent: agent.id, isRunLater: true };
      const outcome = await attemptStart(bridge, { ...question, steps: ["handOver"] }, (permit) =>
        prepareHandoff(permit, packet),
      );
      if (outcome.kind !== "done") {
        setPhase({ kind: "choosing" });
        tellFailure(taskId, outcome, {
          uncertain: (why) =>
            `${why} Check the task record before retrying; a partial dispatch may already exist.`,
        });
        return;
      }
      const { remedy: command, ...handoff } = outcome.answer;
      setPhase({ kind: "prepared", handoff });
      const text = "Handoff prepared in an isolated workspace. The agent has not run yet.";
      tell(taskId, { text: outcome.warning ? `${text} ${outcome.warning}` : text, command });
      onRefresh();
    },
    async run(agent) {
      const { folderPath: boardFolderPath } = board;
      if (!bridge || !boardFolderPath || phase.kind !== "prepared") return;
      const { handoff } = phase;
      const { taskId, workspace: copy } = handoff;
      setPhase({ kind: "requesting", handoff });
      setNote(undefined);
      const question = { boardFolderPath, taskId, agent: agent.id, copy };
      const outcome = await attemptStart(bridge, { ...question, steps: ["run"] }, async (permit) =>
        requireStarted(await runAgent(bridge, permit, handoff)),
      );
      if (outcome.kind !== "done") {
        setPhase({ kind: "prepared", handoff });
        tellFailure(taskId, outcome, { uncertain: (why) => `Run start was not confirmed: ${why}` });
        return;
      }
      countStartedRun(agent, true);
      setPhase({ kind: "recorded", handoff });
      const text = `Supervisor recorded ${withoutOwnAgentId(outcome.answer.runId)}. Watch its status and output below.`;
      tell(taskId, { text });
      onRefresh();
    },
    startOver() {
      setPhase({ kind: "choosing" });
      setNote(undefined);
    },
  };
}
