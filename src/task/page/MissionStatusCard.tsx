/*
 * Renders the status card of a task from one set of facts: headline, explanation, next step,
 * progress and buttons. The wording and the steps are worked out by functions of the state folder,
 * and this code decides which parts appear and in what order. Two conditions recur: whether local
 * agents can be started, and whether the page runs on the web. The handlers come from the parent,
 * while the highlight of the next step and the open panel live in the page's store.
 */
import { CHARGED_TEXT } from "../../account/credits.js";
import { Block } from "../../components/ui/Block.js";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { Mark, type MarkState } from "../../components/ui/Mark.js";
import { Measured } from "../../components/ui/Measured.js";
import { type ToneClass, toneClass } from "../../components/ui/tone.js";
import { dispatchCanonFor } from "../../dispatch/dispatchCanon.js";
import { ResumeTask } from "../../laneControls/ResumeTask.js";
import { useGoTo } from "../../lib/goTo.js";
import { useProjectWork } from "../../project/projectWork.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";
import { LaunchRefusals } from "../launch/LaunchRefusals.js";
import { hasLaunchedCrew } from "../state/crewSummary.js";
import {
  isOnlyWritten,
  launchControl,
  type MissionFacts,
  missionStatus,
  missionSteps,
  prefersChecking,
} from "../state/missionStatus.js";
import { useTaskPage, useTaskPageStore } from "../state/taskPageStore.js";
import { focusThreadInput } from "../thread/ThreadReply.js";
import { CrewChoice } from "./CrewChoice.js";
import { paneBelowThread } from "./RightPane.js";

/**
 * A handler that is undefined removes its button from the card, rather than disabling it.
 * `onLaunch` is also handed to the list of launch refusals.
 */
export interface MissionActs {
  onLaunch: (() => void) | undefined;
  onCheck: (() => void) | undefined;
  isChecking: boolean;
  onAsk: (() => void) | undefined;
}

interface Props extends MissionActs {
  facts: MissionFacts;
}

/**
 * Partial on purpose of the lookup below: a tone that isn't listed gets the mark "plain". A status
 * without a tone class is treated as "muted" and so gets "override".
 */
const MARKS: Partial<Record<NonNullable<ToneClass>, MarkState>> = {
  verified: "done",
  pending: "caution",
  live: "working",
  muted: "override",
};

/** Shows the state of the task on one line, and the buttons for the next step. */
export function MissionStatusCard({ facts, ...acts }: Props) {
  const { project } = facts;
  const { headline, explanation, next, tone } = missionStatus(facts);
  const steps = missionSteps(facts);
  // Used for the tooltip of the list: two finished steps out of five read "2/5 steps complete".
  const done = steps.filter(({ isDone }) => isDone).length;
  // The choice of agents disappears once a crew was launched, while the offer to resume depends on
  // `setAside` alone among local tasks. The steps are hidden for dogfood projects and for tasks
  // that are only written.
  return (
    <Block
      className="mission-status"
      heading={
        <span className="line">
          <Mark state={MARKS[toneClass(tone) ?? "muted"] ?? "plain"} />
          {headline}
          <Chip tone="muted" className="end">
            {project.workflow}
          </Chip>
        </span>
      }
    >
      {explanation && <p className="muted">{explanation}</p>}
      <NextMove text={next} decisions={dispatchCanonFor(project)?.decisionCount ?? 0} />
      {isLocal(facts) && facts.setAside && (
        <ResumeTask {...facts.setAside} isSecond={facts.isAsked} />
      )}
      {isLocal(facts) && !hasLaunchedCrew(project) && <CrewChoice project={project} />}
      {!project.isDogfood && !isOnlyWritten(facts) && (
        <ol title={`${done}/${steps.length} steps complete`}>
          {steps.map(({ label, count, isDone }) => (
            <li key={label} title={`${label} · ${count}`}>
              <Mark state={isDone ? "done" : "waiting"} />
              {label}
              <Measured className="muted end">{count}</Measured>
            </li>
          ))}
        </ol>
      )}
      {facts.web && facts.hostedReview && (
        <p className="hint">
          The browser can run hosted reviews through Ostrand. The desktop app adds the local overlay
          for agent handoffs, installed app launches, return-folder watching, and returned-evidence
          deep dives.
        </p>
      )}
      <LaunchRefusals projectId={project.id} onLaunch={acts.onLaunch} />
      <Acts facts={facts} {...acts} />
    </Block>
  );
}

/** Whether agents on this computer can be started. */
function isLocal({ project, web }: MissionFacts): boolean {
  // Guards resuming, choosing agents, checking for returns and launching alike, so a change here
  // affects all four.
  return !project.isDogfood && !web;
}

/** After the operator returns to a task, this is highlighted until he clicks it. */
function NextMove({ text, decisions }: { text: string; decisions: number }) {
  // The store is used for writing and the hook for reading, so the component renders again when
  // the flag changes.
  const page = useTaskPageStore();
  const isPrimed = useTaskPage((state) => state.isResumePrimed);
  const words = (
    <>
      <b>Next:</b> {text}
    </>
  );
  // The plain form leaves out the line about decisions, which is shown just while the step is
  // highlighted. Clicking the highlighted form clears the flag and does nothing else.
  if (!isPrimed) return <p>{words}</p>;
  return (
    <button
      type="button"
      className="banner primed"
      onClick={() => page.setState({ isResumePrimed: false })}
    >
      <span>
        {words}
        {decisions > 0 && <small>{resumeCarriesLine(decisions)}</small>}
      </span>
    </button>
  );
}

/**
 * Called with at least one decision. The single case has its own sentence because the wording
 * around the number changes too.
 */
function resumeCarriesLine(decisions: number): string {
  return decisions === 1
    ? "Your next dispatch will carry this 1 recorded decision automatically."
    : `Your next dispatch will carry these ${decisions} recorded decisions automatically.`;
}

/**
 * Builds the buttons as values first, since their order depends on the facts. Each value is falsy
 * when its button doesn't apply, and React then renders nothing in its place.
 */
function Acts({ facts, onLaunch, onCheck, isChecking, onAsk }: Props) {
  const goTo = useGoTo();
  const page = useTaskPageStore();
  const { project, web, isReviewing, hostedReview } = facts;
  // Work that was set aside turns this off, so the launch button keeps the first place even if the
  // project would prefer checking.
  const checkFirst = !facts.setAside && prefersChecking(project);
  const launch = launchControl(facts);
  // True while a launch of this project is under way, and shown as busy on the launch button. It
  // doesn't tell whether a crew was launched earlier; hasLaunchedCrew does that.
  const isBegun = useProjectWork(project.id, "launch");
  // Needs a signed-in hosted review. If `hostedReview` is missing, neither this button nor
  // "Configure cloud" appears, because the latter tests for exactly false.
  const ask = onAsk && hostedReview?.isSignedIn && (
    <span key="ask" className="line">
      <Button
        kind={web && !project.isDogfood ? "primary" : "plain"}
        busy={isReviewing}
        onClick={onAsk}
      >
        {isReviewing ? "Reviewing..." : "Ask Ostrand"}
      </Button>
      {!isReviewing && <span className="hint">{CHARGED_TEXT}</span>}
    </span>
  );
  // Keys are needed on this and the launch button because they are rendered from an array whose
  // order can change.
  const check = isLocal(facts) && onCheck && (
    <Button
      key="check"
      // The next step has a button of its own.
      kind={checkFirst && !facts.nextAct ? "primary" : "plain"}
      busy={isChecking}
      onClick={onCheck}
    >
      {isChecking ? "Checking returns..." : "Check for returns"}
    </Button>
  );
  // Any `closed` reason disables the button and becomes its tooltip; otherwise the note is the
  // tooltip. After the first launch the button loses its primary look but stays available.
  const start = isLocal(facts) && onLaunch && (
    <Button
      key="launch"
      kind={hasLaunchedCrew(project) ? "plain" : "primary"}
      busy={isBegun}
      disabled={launch.closed !== undefined}
      title={launch.closed ?? launch.note}
      onClick={onLaunch}
    >
      {launch.label}
    </Button>
  );
  // On the web the hosted review comes first, on the desktop after the local buttons. A desktop
  // task that prefers checking reads: check, launch, ask, steer.
  return (
    <p className="line">
      {web && ask}
      {checkFirst ? [check, start] : [start, check]}
      {!web && ask}
      {hostedReview?.isSignedIn === false && (
        <Button onClick={() => goTo("/settings")}>Configure cloud</Button>
      )}
      <Button
        kind="quiet"
        onClick={() => {
          // Steering moves the focus to the thread's input. The panel is closed just when
          // paneBelowThread() holds, and otherwise stays as it was.
          focusThreadInput();
          if (paneBelowThread()) page.setState({ isPanelOpen: false });
        }}
      >
        {taskPanelCopy.steer}
      </Button>
    </p>
  );
}
