/*
 * Lays out what the operator weighs before a verdict on a returned lane. The main component
 * gathers the facts through hooks, turns them into scope, guard and decision results, and passes
 * these to small components that mostly just render. The closing receipt is built from the same
 * results, so it can't disagree with the blocks above it. The diff and the state of the checks
 * arrive separately, and each has its own wording for being unknown.
 */
import { type ReactNode, useState } from "react";
import { profileForAgent } from "../../../common/agents/agentVendors.js";
import { repositoryBesideCopy } from "../../../common/repository/copyPlaces.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import { taskObjective, taskObjectiveLine } from "../../board/taskObjective.js";
import { Block } from "../../components/ui/Block.js";
import { ChangedFiles } from "../../components/ui/ChangedFiles.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { Mark } from "../../components/ui/Mark.js";
import { Measured } from "../../components/ui/Measured.js";
import { Quote } from "../../components/ui/Quote.js";
import { toneClass } from "../../components/ui/tone.js";
import { newestWords } from "../../dispatch/launchWords.js";
import { signalChangedFiles } from "../../drift/changedFiles.js";
import { conflictsForTask } from "../../drift/fileConflicts.js";
import { useFileConflicts } from "../../drift/fileConflictsContext.js";
import { ReviewDecisions } from "../../drift/ReviewDecisions.js";
import { refereeLabelTexts } from "../../drift/refereeLabels.js";
import {
  isAboutFormerChanges,
  type ScopeVerdict,
  scopeObservationKinds,
  scopeVerdictOfSignal,
  unreportedHeadline,
} from "../../drift/scopeVerdict.js";
import { useReviewDecisions } from "../../drift/useReviewDecisions.js";
import { ChecksSetup } from "../../laneControls/ChecksSetup.js";
import { MergeNotes, readableFile, ShowChanges } from "../../laneControls/LaneChanges.js";
import { useAreChecksRunning } from "../../laneControls/useRunningCheck.js";
import type { LaneDiffRead, ReturnedLane } from "../../lanes/useLaneDiff.js";
import { laneVerifyRecord, type VerifyState } from "../../lanes/verifyState.js";
import { showInFolder } from "../../lib/showInFolder.js";
import { useNow } from "../../lib/useNow.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { useAutoRefereeGate } from "../ConflictChecks.js";
import { ConflictPairs } from "../ConflictPairs.js";
import { AgentsReport, useAgentsReport } from "./AgentsReport.js";
import { checkStateSentence, wantsChecks } from "./checkStateSentence.js";
import { laneDiffSummary } from "./laneDiffSummary.js";
import { ReviewGuardBlock } from "./ReviewGuardBlock.js";
import { type ReceiptLine, reviewCheckedReceipt } from "./reviewReceipt.js";
import { runGuardBlock } from "./runGuardBlock.js";
import { useGuardLook } from "./useGuardLook.js";
import "./returnReview.css";

interface Props {
  lane: ReturnedLane;
  packet: PacketRecord;
  project: ProjectRecord | undefined;
  diff: LaneDiffRead;
  /** What the operator has to do before the changes can be merged. */
  remedy: ReactNode;
  /** Opens another task. */
  onOpenTask: (taskId: string) => void;
}

/**
 * Limits both ways of shortening the request. The title, used as a last resort, isn't cut.
 */
const ASK_MAX = 600;

/**
 * Shows a returned lane for the operator's verdict. Each block says where its content comes from.
 * Whatever has nothing to say about this return stands only under "What was checked".
 */
export function ReturnReview({ lane, packet, project, diff, remedy, onOpenTask }: Props) {
  const now = useNow();
  const { ops, taskId, agentId } = lane;
  const record = agentId ? laneVerifyRecord(ops, taskId, agentId) : null;
  // A lane without an agent or a record counts as one that was never dispatched, which reads “No
  // run to check yet.”
  const state = record?.state ?? { kind: "no_target", reason: "no_dispatch" };
  const copy = record?.pin?.workspacePath ?? "";
  const areRunning = useAreChecksRunning(lane);
  const repository = repositoryBesideCopy(copy);
  const report = useAgentsReport({ lane, packet, project });
  const { returned, file } = report;
  const scope = scopeVerdictOfSignal(returned?.signal ?? null);
  // Only a verified record may speak for the checks. A missing snapshot gives false as well, so
  // the blocks below then say that the record can't be relied on instead of showing a state.
  const isRecordRead = ops?.laneControlIntegrity === "verified";

  const signal = returned?.signal ?? null;
  // Takes the body that the report hook above has read, so it has to come after that hook.
  const reviewed = useReviewDecisions({ lane, packet, project, signal, reportBody: file.body });

  // Until ready is set, the receipt calls the same files not checked, so that an empty list of
  // conflicts isn't taken for a result.
  const { conflicts, ready } = useFileConflicts();
  const sameFiles = conflictsForTask(conflicts, packet.id);
  const autoGate = useAutoRefereeGate();

  const agentKind = agentId ? profileForAgent(agentId, ops?.agents)?.kind : undefined;
  // Both passes of the guard block share these facts and the same time, so they differ only in the
  // look.
  const guard = { ops, lane: record, agentKind, now };
  // The guard block is computed twice. This pass, with the look not asked for, only yields
  // wantsInstall, which decides whether the hook below gets a key or null. The hook is called
  // either way, because React needs the same hooks in each render.
  const { wantsInstall } = runGuardBlock({ ...guard, look: { kind: "not-asked" } });
  // The dispatch and its position are part of the key, so a new dispatch of the same task doesn't
  // share the key of the former one.
  const look = useGuardLook(
    wantsInstall ? `${taskId}::${record?.pin?.dispatchId}::${record?.pin?.dispatchPosition}` : null,
  );

  // The second pass takes in what the look found. Its result feeds both the guard block and the
  // receipt.
  const guardBlock = runGuardBlock({ ...guard, look });

  const text = packet.bodyMarkdown;
  // Tries the objective's text, then its one-line form, then the title. A title of nothing but
  // blanks becomes empty, and the block then says that there is no objective text.
  const ask =
    newestWords(taskObjective(text) ?? "", ASK_MAX) ??
    taskObjectiveLine(text, ASK_MAX) ??
    packet.title.trim();
  // A scope finding disappears only once the diff has been read and shows that the finding is
  // about former changes; while the diff is loading, it stays. A missing copy is reported as a
  // fact only if the record is verified. Running checks take the place of the recorded state, so
  // an old result isn't shown meanwhile. The checks setup is keyed by repository, so its state
  // starts afresh for another one.
  return (
    <section aria-label="Return review" className="return-review">
      <Block heading="The ask" title="your request — the task record (packet:objective)">
        {ask ? (
          <Quote className="as-written">“{ask}”</Quote>
        ) : (
          <p>The task record carries no objective text.</p>
        )}
      </Block>
      <AgentsReport {...report} ops={ops} />
      <Block
        heading="What changed"
        title="measured — git diff of the isolated copy the run used (machine:diff)"
      >
        {diff.hasCopy || isRecordRead ? (
          <WhatChanged diff={diff} remedy={remedy} />
        ) : (
          <p>The record can’t be relied on now, so it isn’t known which copy this run used.</p>
        )}
        {scope && !(diff.value && isAboutFormerChanges(scope, diff.value)) && (
          <ScopeFinding scope={scope} />
        )}
      </Block>
      {sameFiles.length > 0 && (
        <Block
          heading="Other runs on the same files"
          title="from the agents' returns: files_changed (their own reports) and the rail's scope check (what git saw)"
        >
          <ConflictPairs conflicts={sameFiles} reviewedTaskId={packet.id} onOpen={onOpenTask} />
        </Block>
      )}
      <Block
        heading="Checks"
        title="the chain-recorded check run against the dispatch pin (chain:verify)"
      >
        {isRecordRead ? (
          <>
            <CheckState state={areRunning ? { kind: "running" } : state} />
            {state.kind === "no_exam" && repository && (
              <ChecksSetup key={repository} repo={repository} />
            )}
          </>
        ) : (
          <p>The record can’t be relied on now, so it isn’t known whether checks have passed.</p>
        )}
      </Block>
      {!guardBlock.isQuiet && <ReviewGuardBlock block={guardBlock} />}
      {(reviewed.decisions.length > 0 || reviewed.refereeLine) && (
        <Block
          heading="Recorded decisions"
          title="each label names its source on hover: the local text check, or the referee"
        >
          <ReviewDecisions {...reviewed} />
        </Block>
      )}
      <Block
        heading="What was checked"
        title="every check names what it read, or why it did not run — silence is never a result"
      >
        <Receipt
          lines={reviewCheckedReceipt({
            decisions: {
              total: reviewed.decisions.length,
              testable: reviewed.testable,
              source: reviewed.source,
              reportFile: file.status,
            },
            scope,
            guard: guardBlock,
            referee: { verdict: reviewed.referee, autoGate },
            sameFiles: {
              named: signalChangedFiles(signal).length,
              isReady: ready,
              inSameRepository: sameFiles.filter(({ workspace }) => workspace === "same").length,
              unconfirmed: sameFiles.filter(({ workspace }) => workspace !== "same").length,
            },
          })}
        />
      </Block>
    </section>
  );
}

/**
 * With 11 changed files, 8 are listed and the line below them reads “+3 more”.
 */
const LISTED_FILES = 8;

/**
 * Goes through the outcomes of the read in a fixed order: no copy, an error, still reading, then
 * the value. A missing value means “still reading” only because the first two have been ruled out
 * by then.
 */
function WhatChanged({ diff, remedy }: Pick<Props, "diff" | "remedy">) {
  const { hasCopy, value, error } = diff;
  // When the return is recorded, its changes are read once more, and those on screen stay open.
  const [openPatch, setOpenPatch] = useState<string | null>();
  // The state hook above has to stay ahead of these early returns, or the number of hooks would
  // change between renders.
  if (!hasCopy) return <p>No isolated copy is pinned for this run — nothing to diff.</p>;
  // An error takes precedence over a value, so no diff is shown beside the message that reading
  // failed.
  if (error !== null) {
    return (
      <p className="alarm" role="alert">
        The diff could not be read: {error}
      </p>
    );
  }
  if (!value) return <p className="muted">Reading the isolated copy…</p>;
  const { headline, detail } = laneDiffSummary(value);
  // The hash of the patch is both the key of the viewer and the mark of which patch is open.
  // Reading the same patch again keeps it open, while a changed patch gets a new viewer that
  // starts closed.
  const { files, patchSha256, workspace } = value;
  // The remedy and the merge notes are passed on even if no file changed. The list, the folder
  // hint and the patch need at least one file.
  return (
    <>
      <p>
        <b>{headline}</b>
      </p>
      <p className="measured muted">{detail.join(" · ")}</p>
      {remedy}
      <MergeNotes diff={value} />
      {files.length > 0 && <ChangedFiles files={files.slice(0, LISTED_FILES).map(readableFile)} />}
      {files.length > LISTED_FILES && <p className="muted">+{files.length - LISTED_FILES} more</p>}
      {files.length > 0 && (
        <p className="hint">
          To see the result, open it in <Measured>{workspace}</Measured> ·{" "}
          <LinkButton onClick={() => showInFolder(workspace)}>Show in folder</LinkButton>. Change it
          only after the merge, in your own folder.
        </p>
      )}
      {files.length > 0 && (
        <ShowChanges
          key={patchSha256}
          diff={value}
          isOpen={openPatch === patchSha256}
          onToggle={(open) => setOpenPatch(open ? patchSha256 : undefined)}
        />
      )}
    </>
  );
}

function ScopeFinding({ scope }: { scope: ScopeVerdict }) {
  // The first of the two unreported values is a list and the second a number: 3 listed and 2 more
  // make a headline about 5.
  const { label, severity, evidence, nextStep, unreported, moreUnreported } = scope;
  // Leaves findings of this severity to the receipt. It also narrows the type, so the table of
  // tones needs no entry for them.
  if (severity === "info") return null;
  // Why the scope wasn't checked stands below, under "What was checked".
  const headline = scopeObservationKinds.has(scope.kind)
    ? scope.headline
    : unreportedHeadline(unreported.length + moreUnreported);
  // Only a critical finding gets the alert role, which makes screen readers announce it at once.
  return (
    <div
      role={severity === "critical" ? "alert" : undefined}
      title="observed by git when the agent returned (rail scope check) — not the agent's own report"
    >
      <p className={toneClass(SCOPE_TONES[severity])}>
        {label && <b>{refereeLabelTexts[label]} </b>}
        {headline}
      </p>
      <p className="hint">{evidence}</p>
      {nextStep && <p className="hint">{nextStep}</p>}
    </div>
  );
}

/**
 * May stand below the component that uses it, because it is read only on rendering, after the
 * module has loaded.
 */
const SCOPE_TONES = { critical: "alarm", warning: "pending" } as const;

function CheckState({ state }: { state: VerifyState }) {
  const sentence = checkStateSentence(state);
  // These sentences end open, and the bold words complete them: “Checks have not run — Run checks
  // is below.”
  if (wantsChecks(state)) {
    return (
      <p>
        {sentence}
        <b>Run checks</b> is below.
      </p>
    );
  }
  // Once they have passed, nothing else in sight says so.
  return (
    <p className="check-state" role={state.kind === "passed" ? "status" : undefined}>
      {state.kind === "passed" && <Mark state={state.caveats ? "caution" : "done"} />}
      {state.kind === "failed" && <Mark state="failed" />}
      {sentence}
    </p>
  );
}

/**
 * Keeps the order it is given. The keys have to be unique, which holds as each check adds at most
 * one line. The status is also the class name, so renaming one changes the styling hook too.
 */
function Receipt({ lines }: { lines: readonly ReceiptLine[] }) {
  return (
    <ul className="receipt">
      {lines.map(({ key, status, text }) => (
        <li key={key} className={status}>
          {text}
        </li>
      ))}
    </ul>
  );
}
