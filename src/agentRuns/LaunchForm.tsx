/*
 * Takes the operator through giving one task to one agent. `useLaunch` holds the phase, and the
 * form follows it: the pickers are locked once choosing ends, and a phase that carries a `handoff`
 * replaces the prepare button with the next step. For an agent with a managed run that step is
 * `SupervisedRun`, which ties the run button to the approval of the command; for another agent it
 * is the written instructions. Refusals and results share one note below the buttons. Starting
 * over resets the phase, the task and the agent together.
 */
import { memo, useMemo, useState } from "react";
import type { AgentProfile } from "../../common/agents/agents.js";
import { profileForAgent } from "../../common/agents/agentVendors.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { AddAgentForm } from "../agents/AddAgentForm.js";
import { AgentDeclarationsList } from "../agents/AgentDeclarationsList.js";
import { CommandApproval, runCommandTexts } from "../agents/CommandApproval.js";
import {
  type CommandApprovalState,
  runCommandSource,
  useCommandApproval,
} from "../agents/useCommandApproval.js";
import type { Board } from "../board/boardClient.js";
import { isBoardRead, offersStarts } from "../board/boardState.js";
import { Button } from "../components/ui/Button.js";
import { Field } from "../components/ui/Field.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { PageLink } from "../components/ui/PageLink.js";
import { SelectControl } from "../components/ui/SelectControl.js";
import { agentRunModeLabel, nonHumanAgents } from "../dispatch/agentModes.js";
import { TrustedSettingsLine } from "../dispatch/TrustedSettingsLine.js";
import { isLaunchBusy, type Launch, useLaunch } from "../dispatch/useLaunch.js";
import { useTaskRepository } from "../dispatch/useTaskRepository.js";
import { LeftOutWords } from "../dispatch/WhoseWords.js";
import { CopyLink } from "../laneControls/GitCommands.js";
import { HandoffInstructions } from "../laneControls/HandoffInstructions.js";
import { StartRefusalNote } from "../laneControls/StartRefusalNote.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { newTaskLabel } from "../lib/emptyStates.js";
import { openNewTaskSheet } from "../newTask/newTaskSheetStore.js";
import { type RunLane, useQueuedRunWait } from "../runs/queuedRun.js";
import { BoardNote, RepositoryPicker } from "../settings/RepositoryPicker.js";
import "./launchForm.css";

interface Props {
  board: Board;
  onRefresh: () => void;
  /**
   * Read at the first render only, as the start value of a state. A later change has no effect
   * until the form is mounted again.
   */
  initialAgentId?: string;
  /** The agent, by id or name, whose model company another page asked to declare. */
  declareAgent: string | null;
  /**
   * Called after an agent was saved in either form below, and when the list is done with focusing
   * the asked agent.
   */
  onDeclared: () => void;
}

/**
 * Gives a task to an agent: first it writes the instructions, then the operator can start the run.
 */
export const LaunchForm = memo(function LaunchForm(props: Props) {
  const { board, onRefresh, initialAgentId, declareAgent, onDeclared } = props;
  const bridge = getTavrinBridge();
  const { folderPath, packets, packetsById, opsSnapshot } = board;
  const [taskId, setTaskId] = useState<string | null>(null);
  // `||` turns an empty id into null as well, so the picker counts it as not chosen.
  const [agentId, setAgentId] = useState<string | null>(initialAgentId || null);
  // Read once here and passed to both `RepositoryPicker` and `BoardNote`, so the two speak of the
  // same repository.
  const own = useTaskRepository(taskId, agentId);
  const launch = useLaunch({ bridge, board, onRefresh });

  const agents = useMemo(() => nonHumanAgents(opsSnapshot?.agents ?? []), [opsSnapshot]);
  // Undefined before a choice, and also if a refreshed board no longer lists the agent. The id
  // stays in the state, so the agent is found again if it comes back.
  const agent = agents.find(({ id }) => id === agentId);
  const packet = taskId === null ? undefined : packetsById.get(taskId);
  const canPrepare = bridge !== undefined && offersStarts(board);
  // Null if the board couldn't be read, even if its folder is known. The two agent forms save to
  // this folder, while the launch steps use `folderPath`.
  const writableFolder = isBoardRead(board) ? folderPath : null;
  const onAgentSaved = () => {
    onDeclared();
    onRefresh();
  };
  const { phase } = launch;
  const isChoosing = phase.kind === "choosing";
  // Asks for the handoff itself instead of listing the phases. The same test further down narrows
  // the phase to the kinds that `RUN_LABELS` has texts for, and decides whether a refusal can be
  // retried: without a handoff there is nothing to run again.
  const isPrepared = "handoff" in phase;

  return (
    <section className="launch-form" aria-label="Start an agent">
      <header>
        <h2>Give an agent a task</h2>
        <p className="hint">
          Bring your preferred agent. Prepare the handoff first. Running uses the agent’s configured
          account and may spend tokens.
        </p>
      </header>
      <div className="choices">
        <Field label="Task">
          <SelectControl
            label="Task to run"
            placeholder="Choose a recorded task"
            value={taskId}
            options={packets.map(({ id, title }) => ({ value: id, name: `${id} — ${title}` }))}
            disabled={!isChoosing}
            onChange={(chosen) => {
              // The id is also the key of `RepositoryPicker`, so that picker starts afresh for the
              // new task.
              setTaskId(chosen);
              // It offers to choose a repository for the former task.
              if (launch.note?.refusal) launch.setRefusal(null);
            }}
          />
        </Field>
        <Field label="Agent">
          <SelectControl
            label="Agent to run"
            placeholder="Choose an agent"
            value={agentId}
            options={agents.map((one) => ({
              value: one.id,
              name: one.name || one.id,
              hint: agentRunModeLabel(one),
            }))}
            disabled={!isChoosing}
            onChange={setAgentId}
          />
        </Field>
      </div>
      {!isPrepared && (
        <RepositoryPicker key={taskId} taskId={taskId} own={own} disabled={!isChoosing} />
      )}
      {agent && (
        <p className="hint">
          {agentRunModeLabel(agent)} · Configuration does not confirm installation or login.
        </p>
      )}
      {/* Each step's button replaces the one before it and keeps its focus. */}
      <div className="stack">
        {!isPrepared && (
          <Button
            kind="primary"
            busy={phase.kind === "preparing"}
            disabled={!canPrepare || !packet || !agent}
            onClick={() => packet && agent && void launch.prepare(packet, agent)}
          >
            {phase.kind === "preparing" ? "Preparing…" : "1. Prepare handoff"}
          </Button>
        )}
        {isChoosing && !(canPrepare && packet && agent) && <PrepareHelp />}
        {agent?.hasManagedRun && bridge && folderPath && (
          <SupervisedRun
            key={agent.id}
            agent={agent}
            bridge={bridge}
            folderPath={folderPath}
            launch={launch}
          />
        )}
        {"handoff" in phase && !agent?.hasManagedRun && <HandoffInstructions {...phase.handoff} />}
        {isPrepared && !isLaunchBusy(phase) && (
          <Button
            onClick={() => {
              // All three are reset together. With the phase alone, the former task and agent
              // would stay chosen and the prepare button could be pressed for them again at once.
              launch.startOver();
              setTaskId(null);
              setAgentId(null);
            }}
          >
            Prepare another task
          </Button>
        )}
      </div>
      <div ref={launch.noteRef}>
        {launch.note?.refusal && agent && folderPath ? (
          <StartRefusalNote
            refusal={launch.note.refusal}
            boardFolderPath={folderPath}
            agentId={agent.id}
            onChange={launch.setRefusal}
            onRetry={"handoff" in phase ? () => void launch.run(agent) : undefined}
          />
        ) : (
          <p role="status" className={launch.note?.failed ? "alarm" : undefined}>
            {launch.note?.text}{" "}
            {launch.note?.command && <CopyLink text={launch.note.command}>copy command</CopyLink>}
          </p>
        )}
      </div>
      {!isPrepared && <BoardNote taskId={taskId} own={own} />}
      {agent && taskId && (
        <>
          <TrustedSettingsLine taskId={taskId} agentId={agent.id} />
          <LeftOutWords taskId={taskId} agent={agent.name || agent.id} />
        </>
      )}
      <AgentDeclarationsList
        agents={agents}
        folder={writableFolder}
        onSaved={onAgentSaved}
        focusAgent={declareAgent}
        onFocusDone={onDeclared}
      />
      <AddAgentForm
        agents={agents}
        folder={writableFolder}
        onSaved={onAgentSaved}
        prefillName={opsSnapshot && !profileForAgent(declareAgent, agents) ? declareAgent : null}
      />
    </section>
  );
});

/**
 * Names all the requirements at once and doesn't work out which one is missing. It shows only
 * while choosing, so it goes away as soon as preparing begins.
 */
function PrepareHelp() {
  return (
    <p className="hint">
      Choose a task and an agent. A readable, verified board and a chosen repository are required.{" "}
      <PageLink to="/settings#settings-connections">Agent settings</PageLink> ·{" "}
      <LinkButton onClick={() => openNewTaskSheet("sheet")}>{newTaskLabel}</LinkButton>
    </p>
  );
}

interface SupervisedProps {
  agent: AgentProfile;
  bridge: TavrinBridge;
  folderPath: string;
  launch: Launch;
}

/**
 * The second step. If the agent's command is stored on the board, the operator has to approve it
 * first.
 */
function SupervisedRun({ agent, bridge, folderPath, launch }: SupervisedProps) {
  const { phase } = launch;
  // Keeps its identity between renders. It depends on the agent's id and not on the agent object,
  // which a board refresh can replace.
  const source = useMemo(
    () => runCommandSource(bridge, folderPath, agent.id),
    [bridge, folderPath, agent.id],
  );
  // Counts the presses on "Read the command again". The number itself means nothing; a new one
  // changes `version`, which is how a press reaches `useCommandApproval`.
  const [looks, setLooks] = useState(0);
  // The command was changed after its approval. The refusal shows the new one.
  const isRefused = launch.note?.refusal?.remedies.some(({ kind }) => kind === "approveCommand");
  // Joins what can make the command read earlier out of date: a press, a refusal that asks for
  // approval, and the agent's own `headlessExec`. Without a refusal the text starts with
  // `[0,null`, as JSON writes undefined in a list as null, and with such a refusal it starts with
  // `[0,true`. It changes again when the refusal goes, so an approval given in the refusal note
  // isn't missed.
  const version = JSON.stringify([looks, isRefused, agent.headlessExec]);
  // Called also while the approval is hidden because of a refusal, since the run button depends on
  // its result.
  const approval = useCommandApproval(source, version);
  const isRequesting = phase.kind === "requesting";
  return (
    <>
      {!isRefused && (
        <CommandApproval
          approval={approval}
          texts={runCommandTexts}
          disabled={isLaunchBusy(phase)}
        />
      )}
      {approval.problem && !approval.command && (
        <LinkButton onClick={() => setLooks(looks + 1)}>Read the command again</LinkButton>
      )}
      {"handoff" in phase && (
        <Button
          kind="primary"
          busy={isRequesting}
          disabled={phase.kind === "recorded" || !isCommandReady(approval)}
          onClick={() => void launch.run(agent)}
        >
          {RUN_LABELS[phase.kind]}
        </Button>
      )}
      {isRequesting && (
        <StartWait
          lane={{ boardFolderPath: folderPath, taskId: phase.handoff.taskId, agent: agent.id }}
        />
      )}
    </>
  );
}

/**
 * Has an entry for each phase kind that carries a handoff; a new kind of that sort needs one too.
 * In `recorded` the button is also disabled, so its label serves as the result and the same
 * handoff can't be run twice from here.
 */
const RUN_LABELS = {
  prepared: "2. Run agent",
  requesting: "Requesting…",
  recorded: "Run recorded",
} as const;

/**
 * Being ready isn't enough while a change is under way. With `ready` true and `changing` set, this
 * gives false and the run button stays disabled until the change is over.
 */
function isCommandReady({ ready, changing }: CommandApprovalState): boolean {
  return ready && changing === null;
}

/** On a busy computer, a run can wait for minutes before it starts. */
export function StartWait({ lane }: { lane: RunLane }) {
  // Without a text from the hook nothing is rendered. The batch form uses this component as well,
  // for a task in its "starting" phase, so the lane has to name the board folder, the task and the
  // agent.
  const waits = useQueuedRunWait(lane);
  return waits && <p className="muted">{waits}</p>;
}
