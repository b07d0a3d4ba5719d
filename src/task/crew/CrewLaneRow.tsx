/*
 * Draws one agent of the crew as a list item: its status, claim, files, hold and actions.
 * Everything is derived on each render from the lane, the board read and the runs, and nothing is
 * stored here. A lane that already has a task gets the lane controls and, until it returns, links
 * for working by hand. A lane without one gets a button to send it a task, if the board allows a
 * start. Handoff texts go up to the parent, which shows them.
 */
import { actsFor, factsByTask } from "../../../common/board/standing.js";
import { RunStateChip } from "../../agentRuns/RunStateChip.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import { useBoard } from "../../board/useBoard.js";
import { Banner } from "../../components/ui/Banner.js";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import type { MarkState } from "../../components/ui/Mark.js";
import { Measured } from "../../components/ui/Measured.js";
import { toneClass } from "../../components/ui/tone.js";
import { type LaneHoldView, laneHoldState } from "../../lanes/laneHold.js";
import { taskToSend } from "../../lanes/projectOfTask.js";
import { standingOnBoard } from "../../lanes/standingOnBoard.js";
import { copyToClipboard } from "../../lib/clipboard.js";
import { middleElide } from "../../lib/shortTexts.js";
import { showInFolder } from "../../lib/showInFolder.js";
import { localTime } from "../../lib/times.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import { useBoardRuns } from "../../runs/useRuns.js";
import { launchLocalAgents } from "../launch/launchLocalAgents.js";
import { agentsClaim } from "../state/crewMessage.js";
import { hasLaunchedCrew } from "../state/crewSummary.js";
import {
  BLOCKED,
  crewStatusLabel,
  type LaneLabel,
  returnedLaneLabel,
  SENT_BACK,
} from "../state/crewTexts.js";
import { type BoardRead, crewLaneKey, type LaneEvidence } from "../state/laneEvidence.js";
import { runOfLane } from "../state/laneRuns.js";
import { useTaskPageStore } from "../state/taskPageStore.js";
import { AgentsClaim } from "./AgentsClaim.js";
import { CrewLaneControls } from "./CrewLaneControls.js";
import { openHandoffFile, readHandoff } from "./crewFiles.js";
import type { ViewedHandoff } from "./HandoffViewer.js";
import { returnContractText } from "./returnContract.js";

interface Props {
  project: ProjectRecord;
  lane: CrewLaneStatus;
  /**
   * Null until there is a board read. The status, note and paths still show then, but no hold and
   * no actions that need the board.
   */
  read: BoardRead | null;
  /** In a browser there is no board, so the lanes have no actions. */
  isDesktop: boolean;
  isLaunching: boolean;
  /**
   * Gets the text already read, or the error in its place, never a bare path.
   */
  onView: (handoff: ViewedHandoff) => void;
}

export function CrewLaneRow({ project, lane, read, isDesktop, isLaunching, onView }: Props) {
  const { id, taskId, note } = lane;
  // Falls back to the inbox path when the handoff path is missing or empty.
  const handoff = lane.handoffPath || lane.inboxPath;
  const evidence = read?.lanes[crewLaneKey(lane) ?? ""];
  // Null means there is nothing to ask about, which differs from "unheld", an answer from the
  // board. With null neither a hold nor the controls are drawn.
  const hold = read && taskId ? laneHoldState(read.ops, taskId, id) : null;
  const runs = useBoardRuns();
  // A returned lane is given no run, so its chip tells the outcome of the return and not the state
  // of the process.
  const run = lane.status === "returned" ? undefined : runOfLane(lane, evidence, runs);
  const time = lane.lastEventAt && localTime(lane.lastEventAt);
  // What an agent says is shown only after its return, and AgentsClaim labels it as unverified.
  const claim = lane.status === "returned" && agentsClaim(lane);
  // Wraps the single lane as a crew, so the rule for a whole project also decides for one lane.
  const hasTask = hasLaunchedCrew({ crewStatus: [lane] });
  // Empty unless this is the desktop, the board is read, the lane has no task yet and one is found
  // for it. The empty string keeps the hooks and the standing below running in the same order.
  const toSend = (isDesktop && read && !hasTask && taskToSend(project, id, read.ops)) || "";
  const state = useBoard((board) => board.packetsById.get(toSend)?.state) ?? "UNKNOWN";
  // This is the standing of the task that could be sent, not of the lane's present task. It serves
  // only to ask whether "start" is among the agent's acts.
  const standing = standingOnBoard({ ops: read?.ops ?? null, taskId: toSend, state, runs });
  // A held lane keeps its controls even if nothing was handed off, so that the hold can be
  // reached. The send button needs toSend, which is empty once the lane has a task.
  return (
    <li data-testid="crew-lane" data-agent={id} data-status={lane.status}>
      <header className="line">
        <b>{agentDisplayName(id)}</b>
        {taskId && <Measured className="muted">{taskId}</Measured>}
        {time && <Measured className="faint end">{time}</Measured>}
      </header>
      <p className="line">
        {run ? <RunStateChip bare run={run} /> : <StatusChip {...{ lane, evidence, read }} />}
        {hold?.kind === "held" && <Chip tone="pending">HELD · FULL_HUMAN</Chip>}
      </p>
      {note && (
        <p className="muted note" title={note}>
          {note}
        </p>
      )}
      {claim && <AgentsClaim>{claim}</AgentsClaim>}
      {handoff && <Place label="handoff" path={handoff} />}
      {lane.sourcePath && <Place label="source" path={lane.sourcePath} />}
      {hold && <Hold hold={hold} workflow={laneLabel(lane, evidence, read).label} />}
      {isDesktop && read && taskId && hold && (hasTask || hold.kind === "held") && (
        <CrewLaneControls {...{ lane, taskId, read, evidence, hold, isLaunching }} />
      )}
      {toSend && actsFor(standing, id).includes("start") && (
        <p>
          <Button
            small
            busy={isLaunching}
            title={`Write the handoff for ${agentDisplayName(id)} and put the agent to work on ${toSend}.`}
            onClick={() => void launchLocalAgents(project.id, { agentId: id })}
          >
            Send {toSend} to {agentDisplayName(id)}
          </Button>
        </p>
      )}
      {hasTask && lane.status !== "returned" && (
        <ByHand
          lane={lane}
          canPaste={isDesktop}
          handoff={handoff}
          onView={async (path) => onView(await readHandoff(lane, path, project, read))}
        />
      )}
    </li>
  );
}

/**
 * Maps a tone's class to the mark in the chip. Classes not listed here get "waiting".
 */
const MARKS: Readonly<Record<string, MarkState>> = {
  live: "working",
  verified: "done",
  pending: "caution",
  alarm: "failed",
  muted: "override",
};

function StatusChip({
  lane,
  evidence,
  read,
}: Pick<Props, "lane" | "read"> & { evidence: LaneEvidence | undefined }) {
  // Shares laneLabel with the hold banner, so the chip and the banner's "Workflow remains" line
  // agree.
  const { label, tone } = laneLabel(lane, evidence, read);
  // A tone without a class is looked up as an empty key, finds nothing and so ends as "waiting".
  return (
    <Chip bare tone={tone} mark={MARKS[toneClass(tone) ?? ""] ?? "waiting"}>
      {label}
    </Chip>
  );
}

/**
 * Picks the label by precedence: blocked, then sent back, then the outcome of a return, then the
 * plain status. A lane that returned BLOCKED and was also sent back therefore reads as blocked.
 */
function laneLabel(
  lane: CrewLaneStatus,
  evidence: LaneEvidence | undefined,
  read: BoardRead | null,
): LaneLabel {
  const { id, taskId, status, returnState } = lane;
  // Ignores case and outer spaces, so " blocked " counts too. It needs no board, so it works
  // before the read arrives.
  if (returnState?.trim().toUpperCase() === "BLOCKED") return BLOCKED;
  // Undefined without a board or a task. The label then rests on the lane's own status and
  // evidence.
  const task = read && taskId ? factsByTask(read.ops)(taskId) : undefined;
  // Once the agent has opened the task again, "sent back" is out of date, so an opened lane skips
  // this and shows its status.
  const isBack =
    status !== "opened" && task?.lanes.some((own) => own.agent === id && own.isSentBack);
  if (isBack) return SENT_BACK;
  // Evidence and acceptance matter only for returned work, so the other statuses use the fixed
  // label.
  return status === "returned"
    ? returnedLaneLabel(id, evidence?.state, task?.accepted)
    : crewStatusLabel(status);
}

/**
 * The middle of a long path is cut to fit, while the title keeps it whole.
 */
function Place({ label, path }: { label: string; path: string }) {
  return (
    <p className="measured muted path" title={path}>
      {label}: {middleElide(path)}
    </p>
  );
}

/**
 * Tells three cases apart: no hold shows nothing, an unverifiable one shows a warning, and a real
 * one shows its details. The workflow label is repeated because a hold stops actions without
 * changing the lane's state.
 */
function Hold({ hold, workflow }: { hold: LaneHoldView; workflow: string }) {
  if (hold.kind === "unheld") return null;
  if (hold.kind === "unverifiable") {
    return (
      <p className="pending">
        HOLD STATE UNVERIFIABLE — workflow state remains visible, but dispatch and accept are
        fail-closed.
      </p>
    );
  }
  // Past the two checks above only a real hold is left, so its record can be read.
  const { level, reason, laneId, chainPosition, at } = hold.hold;
  return (
    <Banner tone="pending" title={`HELD · ${level}`}>
      <p>{reason}</p>
      <p className="hint">
        {laneId} · chain #{chainPosition} · {at}
      </p>
      <p className="hint">Workflow remains {workflow}.</p>
    </Banner>
  );
}

interface ByHandProps {
  lane: CrewLaneStatus;
  /**
   * False in a browser, where a pasted return has no board to go to.
   */
  canPaste: boolean;
  handoff: string | undefined;
  /**
   * Takes just the path. The row reads the file and passes the result on.
   */
  onView: (path: string) => void;
}

/** For agents that can't read the board or return their work on their own. */
function ByHand({ lane, canPaste, handoff, onView }: ByHandProps) {
  // Pasting happens elsewhere on the page: the link only stores the agent's id in the shared page
  // store.
  const page = useTaskPageStore();
  const { taskId } = lane;
  // Each link depends on what it needs: the file links on a handoff path, the contract on a task
  // id, and pasting on a task id and the desktop.
  return (
    <p className="line">
      {canPaste && taskId && (
        <LinkButton
          title="Paste this agent response into the proof record."
          onClick={() => page.setState({ pastedAgentId: lane.id })}
        >
          Paste return (fallback)
        </LinkButton>
      )}
      {handoff && (
        <>
          <LinkButton
            title="Read this handoff right here — exactly what the agent was given, verbatim from disk."
            onClick={() => onView(handoff)}
          >
            View
          </LinkButton>
          <LinkButton
            title="Open the handoff file for this agent."
            onClick={() => openHandoffFile(handoff)}
          >
            Open
          </LinkButton>
          <LinkButton
            title="Show this handoff in File Explorer."
            onClick={() => showInFolder(handoff)}
          >
            Show file
          </LinkButton>
          <LinkButton
            title="Copy the exact handoff path for this agent."
            onClick={() => copyToClipboard(handoff)}
          >
            Copy path
          </LinkButton>
        </>
      )}
      {taskId && (
        <LinkButton
          title="Copy the exact TAVRIN_SIGNAL block this agent must return."
          onClick={() => copyToClipboard(returnContractText(lane))}
        >
          Copy contract
        </LinkButton>
      )}
    </p>
  );
}
