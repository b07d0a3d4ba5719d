/*
 * Shows a refused start with its message and a control for each remedy the refusal lists. A remedy
 * doesn't change the note itself: it reports through onChange, and the parent then passes in
 * another refusal or takes the note away. Some remedies also start the agent again, if the parent
 * gave a callback for that.
 */
import { useMemo, useRef, useState } from "react";
import { MAKE_REPOSITORY_ACTION } from "../../common/repository/repositoryProblemCopy.js";
import {
  CommandApproval,
  type CommandApprovalTexts,
  runCommandTexts,
} from "../agents/CommandApproval.js";
import { runCommandSource, useCommandApproval } from "../agents/useCommandApproval.js";
import { Button } from "../components/ui/Button.js";
import { makeRepository } from "../dispatch/makeRepository.js";
import { chooseRepository } from "../dispatch/startPlace.js";
import type {
  ChooseRemedy,
  MakeOffer,
  StartRefusal,
  StartRemedy,
} from "../dispatch/startRefusal.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import { useIsOpen } from "../lib/useIsOpen.js";
import { projectsStore } from "../project/projectsStore.js";
import { StopEarlierRun } from "./StopEarlierRun.js";

/**
 * The parent owns the refusal. The two optional callbacks decide whether approving also retries
 * and whether a new start is offered.
 */
interface Props {
  refusal: StartRefusal;
  boardFolderPath: string;
  agentId: string;
  /** Shows another refusal instead, or none once the obstacle is gone. */
  onChange: (refusal: StartRefusal | null) => void;
  /** Makes the same start again. */
  onRetry?: (() => void) | undefined;
  /** Starts the task anew. Without it, the button for that is already on screen. */
  onStartAgain?: (() => void) | undefined;
}

/** Explains why an agent didn't start, and offers what the operator can do about it. */
export function StartRefusalNote({ refusal, ...props }: Props) {
  // A solved refusal is announced as a status and not as an alert. Remedies are keyed by their
  // kind, so one refusal must not list the same kind twice.
  return (
    <>
      <p
        className={refusal.isSolved ? undefined : "alarm"}
        role={refusal.isSolved ? "status" : "alert"}
      >
        {refusal.message}
      </p>
      <div className={refusal.remedies.length > 1 ? "line" : undefined}>
        {refusal.remedies.map((remedy) => (
          <Remedy key={remedy.kind} {...props} remedy={remedy} />
        ))}
      </div>
    </>
  );
}

/**
 * Maps the kind of remedy to its control. Choosing a repository clears the refusal, while making
 * one or stopping a run puts another message in its place.
 */
function Remedy({ remedy, ...props }: Omit<Props, "refusal"> & { remedy: StartRemedy }) {
  const { boardFolderPath, agentId, onChange, onRetry, onStartAgain } = props;
  switch (remedy.kind) {
    case "makeRepository":
      return <MakeRepository offer={remedy} onChange={onChange} />;
    case "chooseRepository":
      return <ChooseRepository remedy={remedy} onChosen={() => onChange(null)} />;
    case "startAgain":
      return onStartAgain && <Button onClick={onStartAgain}>Start it again</Button>;
    case "approveCommand":
      // The label promises a run only if there is a retry to call. Otherwise approving just clears
      // the refusal.
      return (
        <ApproveCommand
          {...{ boardFolderPath, agentId }}
          texts={onRetry ? { ...runCommandTexts, approve: APPROVE_AND_RUN } : runCommandTexts}
          onApproved={() => {
            // Clear first, then retry. The retry reports its own progress in the same place, and
            // clearing afterwards could wipe out that new phase or refusal.
            onChange(null);
            onRetry?.();
          }}
        />
      );
    case "stopRun":
      return <StopEarlierRun runId={remedy.runId} onStopped={() => onChange(STOPPED)} />;
  }
}

/**
 * Has the shape of a refusal so that the same note can show good news. It has no remedies, so no
 * buttons follow.
 */
const STOPPED: StartRefusal = {
  message: "The agent was stopped. Its task can run now.",
  remedies: [],
  isSolved: true,
};

/**
 * Makes a repository as the offer describes. The offer can also bring its own tooltip, and its
 * "again" flag changes the label to "Try again".
 */
function MakeRepository({ offer, onChange }: { offer: MakeOffer } & Pick<Props, "onChange">) {
  const [isMaking, setMaking] = useState(false);
  const isOpen = useIsOpen();
  const make = async () => {
    const bridge = getTavrinBridge();
    if (!bridge) return;
    setMaking(true);
    const outcome = await makeRepository(bridge, offer);
    setMaking(false);
    // The outcome is shown whether it helped or not, since it is a refusal itself and replaces the
    // current one. If the note is gone by then, its message goes out as a notification.
    if (isOpen()) onChange(outcome);
    else notify.info(outcome.message);
  };
  return (
    <Button
      small
      busy={isMaking}
      title={
        offer.hint ??
        "Saves this folder’s files as a first commit, setting up git there first if it isn’t yet. Your files aren’t changed or moved."
      }
      onClick={() => void make()}
    >
      {isMaking ? "Making the repository…" : offer.again ? "Try again" : MAKE_REPOSITORY_ACTION}
    </Button>
  );
}

interface ChooseProps {
  remedy: ChooseRemedy;
  onChosen: () => void;
}

function ChooseRepository({ remedy: { projectId, task }, onChosen }: ChooseProps) {
  const choose = async () => {
    // A remedy may name no project. Then the choice is made with the task alone.
    const project = projectId === undefined ? undefined : projectsStore.getState().get(projectId);
    const outcome = await sendAct(() => chooseRepository(project, task));
    // A failure is notified and the refusal stays. It also stays if the act is done but its answer
    // is empty, because nothing was chosen.
    if (outcome.kind !== "done") notify.error(outcome.message);
    else if (outcome.answer) onChosen();
  };
  return (
    <Button small onClick={() => void choose()}>
      Choose a repository
    </Button>
  );
}

interface ApproveProps {
  boardFolderPath: string;
  agentId: string;
  texts: CommandApprovalTexts;
  onApproved: () => void;
}

/**
 * Lets the operator approve the agent's command on this board, and calls onApproved after a
 * successful approval.
 */
function ApproveCommand({ boardFolderPath, agentId, texts, onApproved }: ApproveProps) {
  // The parent passes a new function on each render. The ref keeps the latest one within reach
  // without making it a dependency of the memo, which would create a new source each time.
  const goOn = useRef(onApproved);
  goOn.current = onApproved;
  // Rebuilt when the board or the agent changes. Without a bridge there is no source, and the
  // approval hook gets null.
  const source = useMemo(() => {
    const bridge = getTavrinBridge();
    if (!bridge) return null;
    const command = runCommandSource(bridge, boardFolderPath, agentId);
    return {
      ...command,
      // Wraps the original approval: null means success and triggers the callback, and the result
      // is returned unchanged so the approval view can still handle a refusal.
      async approve(fingerprint: string) {
        const refusal = await command.approve(fingerprint);
        if (refusal === null) goOn.current();
        return refusal;
      },
    };
  }, [boardFolderPath, agentId]);
  const approval = useCommandApproval(source);
  return <CommandApproval approval={approval} texts={texts} />;
}

const APPROVE_AND_RUN = "Approve this command and run it";
