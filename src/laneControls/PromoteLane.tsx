/*
 * Asks before it merges a lane's branch into the operator's repository, and shows what came of it.
 * The phase of the lane's "merge" act drives the page: none shows the button, "draft" the question
 * with any refusal, "submitting" the same question while it runs, and "answered" the result.
 * Promotion sets and clears the draft, while promoteLane gets the act and carries the merge out.
 * The phase is stored by place and not in the component, so other parts of the page can follow it.
 */
import { useRef } from "react";
import { laneControlId, OVERRIDE_REASON_MAX } from "../../common/board/lanes.js";
import { namesInWords } from "../../common/verify/namesInWords.js";
import { Button } from "../components/ui/Button.js";
import { Facts } from "../components/ui/Facts.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import { Log } from "../components/ui/Log.js";
import { Measured } from "../components/ui/Measured.js";
import { isWebShell } from "../lib/bridge.js";
import { escapedName } from "../lib/fileNames.js";
import { useEffectOnTurn } from "../lib/useEffectOnTurn.js";
import { type LanePlace, laneAct, useLaneAct } from "./acts/laneActs.js";
import { laneDrafts } from "./acts/laneDraftForms.js";
import { gitCommand, mergeCommand, mergedText, promoteLane } from "./acts/mergeLane.js";
import { CopyLink, SavedWarning } from "./GitCommands.js";
import { ReasonForm } from "./ReasonForm.js";

interface Props {
  boardFolderPath: string | null;
  taskId: string;
  agentId: string;
  /** The operator's own repository. */
  repoPath: string | null;
  /** The lane's branch. */
  branch: string;
  /** The branch that he has checked out there. Null while it isn't known. */
  into?: string | null;
  /** This is the next step for the work. */
  isNext: boolean;
  /**
   * Bars opening the question and merging. Cancel still works.
   */
  disabled?: boolean;
  onPromoted: () => void;
}

/** Merges a lane's work into the operator's branch. */
export function PromoteLane({ boardFolderPath, repoPath, ...props }: Props) {
  // Promotion starts only once both paths are known, so its hooks and the request needn't deal
  // with null.
  if (isWebShell() || !boardFolderPath || !repoPath) return null;
  return <Promotion {...props} boardFolderPath={boardFolderPath} repoPath={repoPath} />;
}

function Promotion({
  disabled,
  isNext,
  onPromoted,
  into,
  branch,
  ...lane
}: Props & { boardFolderPath: string; repoPath: string }) {
  const { boardFolderPath, taskId, agentId, repoPath } = lane;
  // The key of the shared phase. It has to be built like the one in MergeLane, or the two would
  // follow different phases.
  const place = { boardFolderPath, taskId, lane: laneControlId(taskId, agentId) };
  const [phase, act] = useLaneAct("merge", place);
  // The override form gets this button as its opener.
  const mergeNow = useRef<HTMLButtonElement>(null);
  const question = useRef<HTMLParagraphElement>(null);
  // What comes of the merge will stand there. Once it has ended, he may be reading elsewhere.
  useEffectOnTurn(phase?.kind === "submitting", () =>
    question.current?.scrollIntoView({ block: "nearest" }),
  );

  // Tested before the question, because an answer replaces it for good on this page.
  if (phase?.kind === "answered") {
    const { result } = phase;
    // Merged and recorded shows as "verified". Merged without a record shows as "pending" and adds
    // the note on it, and a result without a merge is "muted".
    const isFact = result.merged && result.chainRecorded;
    return (
      <div className="stack" role="status">
        <p className={isFact ? "verified" : result.merged ? "pending" : "muted"}>
          {mergedText(result)}
        </p>
        {result.merged && !result.chainRecorded && <p className="pending">{result.note}</p>}
        <SavedWarning warning={result.warning} remedy={result.remedy} />
      </div>
    );
  }
  // Without a phase nothing has been asked yet. The button just opens a draft, and no request is
  // sent until the operator confirms.
  if (!phase) {
    return (
      <p className="line">
        <Button
          small={!isNext}
          kind={isNext ? "primary" : "plain"}
          disabled={disabled}
          title={`Merge the chain-pinned lane branch into the repo's current branch. Gated in main: verified-green work only, or an explicit chain-recorded override. Expected branch: ${branch}`}
          onClick={() => act.set({ kind: "draft" })}
        >
          Land this lane…
        </Button>
        <CopyCommand command={mergeCommand(repoPath, branch)} />
      </p>
    );
  }
  const isMerging = phase.kind === "submitting";
  // While the merge runs, the earlier refusal disappears, and the button can be primary again.
  const problem = phase.kind === "draft" ? phase.problem : undefined;
  // Git gives "HEAD" in place of a name when no branch is checked out. Then, as with an unknown
  // branch, the question speaks of the repo's current branch and the request names none.
  const baseBranch = into && into !== "HEAD" ? into : undefined;
  // The branch in the question goes along with the request, so that a switch made meanwhile leads
  // to a refusal and not to a merge elsewhere. An empty reason is left out entirely. The button
  // calls this through an arrow function, because otherwise its click event would arrive as the
  // reason.
  const merge = (overrideReason?: string) => {
    const how = { ...(baseBranch && { baseBranch }), ...(overrideReason && { overrideReason }) };
    return promoteLane(act, { ...lane, ...how }, onPromoted);
  };
  // The question stays in place while the merge runs. The alert, the operator's own edits and the
  // form for a reason belong to a draft, so they show up again only if the merge is refused.
  return (
    <div className="stack">
      {/* The focus goes on to the button, so a screen reader learns of the question only here. */}
      <p ref={question} role="status">
        Merge {branch} into {baseBranch ?? "the repo's current branch"}? The gate refuses unverified
        work; a conflicted merge is aborted and your tree left untouched.
      </p>
      <p className="line">
        <Button
          ref={mergeNow}
          small={!isNext}
          kind={isNext && !problem ? "primary" : "plain"}
          busy={isMerging}
          disabled={disabled}
          onClick={() => void merge()}
        >
          {isMerging ? "Merging…" : "Merge now"}
        </Button>
        <LinkButton disabled={isMerging} onClick={() => act.set(undefined)}>
          cancel
        </LinkButton>
      </p>
      {problem && (
        <p className="alarm" role="alert">
          {problem}
        </p>
      )}
      {phase.kind === "draft" && phase.edited && (
        <OwnEdits edited={phase.edited} commit={phase.commit} repoPath={repoPath} />
      )}
      {phase.kind === "draft" && phase.canOverride && (
        <ReasonForm
          tone="pending"
          question="Override reason — recorded on the event chain before the merge."
          form={laneDrafts.mergeOverride}
          place={place}
          proposal={reasonOfAccept(place)}
          maxLength={OVERRIDE_REASON_MAX}
          submit="Merge with recorded override"
          onSubmit={merge}
          onCancel={() => act.set(undefined)}
          opener={mergeNow}
        />
      )}
    </div>
  );
}

interface EditsProps {
  /**
   * File names as they are. They are escaped for display below, so that unusual characters in them
   * can be seen.
   */
  edited: readonly string[];
  /**
   * If undefined, the edited files are still listed, but no command is offered.
   */
  commit: string | undefined;
  repoPath: string;
}

/** What the operator has edited in his own folder, and the command that commits it. */
function OwnEdits({ edited, commit, repoPath }: EditsProps) {
  // The names come first, so that he sees what the command would commit before he copies it.
  return (
    <>
      <Facts
        facts={[
          ["Edited", <Measured key="names">{namesInWords(edited.map(escapedName))}</Measured>],
        ]}
      />
      {commit && (
        <>
          <Log aria-label="Command that commits your changes">{commit}</Log>
          <p className="hint">
            <CopyLink text={commit}>copy command</CopyLink> · Run it in a terminal, then merge
            again. It leaves out new files. To take one along, first run “
            {gitCommand(repoPath, "add NAME")}”.
          </p>
        </>
      )}
    </>
  );
}

/** With the reason for which the operator has just accepted the work, he can merge it too. */
function reasonOfAccept(place: LanePlace): string {
  // Reads the phase once and doesn't subscribe to it, so a later accept won't render this anew. If
  // there is no accept or it had no reason, the proposal is empty.
  const accept = laneAct("accept", place).phase();
  return (accept?.kind === "accepted" && accept.reason) || "";
}

/** For operators who merge by hand. Such a merge isn't recorded. */
function CopyCommand({ command }: { command: string | null }) {
  // mergeCommand gives null for a path or branch that a shell would misread, and then no link is
  // shown.
  if (command === null) return null;
  // The title shows the whole command before it is copied, with the warning that such a merge goes
  // past the gate.
  const title = `${command} — note: a manual merge bypasses the gate and is NOT chain-recorded`;
  return (
    <CopyLink text={command} title={title}>
      copy git commands
    </CopyLink>
  );
}
