/*
 * Renders the candidates in columns inside a Canvas and turns a click on one of them into a
 * project decision. The id of the current choice is worked out from the project and the candidates
 * on each render, and it leads to the ruling's state, the marked column and the proof shown below.
 * A choice closes the comparison through the page store and starts work that nobody here waits
 * for, so its result comes back only through the project and the ruling hook. Discarding touches
 * the page store alone.
 */
import { Link } from "lucide-react";
import { isWendrelConfigured } from "../../board/wendrelClient.js";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { Icon } from "../../components/ui/Icon.js";
import { Quote } from "../../components/ui/Quote.js";
import { countNoun } from "../../lib/shortTexts.js";
import type { Artifact } from "../../project/artifact.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { chooseDirection, chosenArtifactId, repeatRuling } from "../decisions/chooseDirection.js";
import { compareColumns } from "../decisions/compareColumns.js";
import { canRecordDecisionLocally, decisionRecordLabel } from "../decisions/receipts.js";
import { useRuling } from "../decisions/rulings.js";
import { artifactView } from "../state/artifactView.js";
import { useTaskPageStore } from "../state/taskPageStore.js";
import { focusThreadInput } from "../thread/ThreadReply.js";
import { ArtifactBody } from "./ArtifactBody.js";
import { Canvas } from "./Canvas.js";
import { DecisionReceipt } from "./DecisionReceipt.js";

interface Props {
  project: ProjectRecord;
  candidates: readonly Artifact[];
}

/** Shows several results side by side, so that the operator can choose one as the direction. */
export function CompareCanvas({ project, candidates }: Props) {
  const page = useTaskPageStore();
  const chosenId = chosenArtifactId(project, candidates);
  // The value has more than two states: `choose` repeats a ruling only on an exact `false`, so a
  // state that isn't known yet must not be turned into `false` here.
  const isRuled = useRuling(chosenId);
  const { columns, chosen, alternatives } = compareColumns(candidates, chosenId);
  // If several proofs name the same artifact, the last in the list counts. A project without
  // proofs gives undefined, and then no receipt is shown.
  const proof = project.decisionProofs?.findLast(({ artifactId }) => artifactId === chosenId);

  /**
   * A choice makes one decision and one ruling on the board. Choosing the same result again only
   * repeats a ruling that failed.
   */
  function choose(artifactId: string): void {
    // Closing comes first and doesn't depend on how the decision turns out, so the operator is
    // back at the tabs while the work goes on.
    page.setState({ isComparing: false });
    // With A chosen, a click on B decides for B. A click on A goes to the second branch, which
    // acts only if A's ruling is `false`; otherwise the click just closes the comparison.
    if (artifactId !== chosenId) void chooseDirection(project, candidates, artifactId);
    else if (isRuled === false) void repeatRuling(project, artifactId);
  }
  function discard(artifactId: string): void {
    // The set is copied because the store's readers compare by reference and wouldn't notice an id
    // added to the old set. Taking it from the updater's argument keeps ids that were added since
    // this render.
    page.setState(({ discarded }) => ({ discarded: new Set([...discarded, artifactId]) }));
  }
  // Before a choice there are only the columns. The line about the direction needs a chosen
  // artifact, and the receipt needs a proof as well. The receipt's key is the proof's task, so the
  // outcome of checking one proof can't stay on screen beside another.
  return (
    <Canvas
      head={
        <span>
          <b>Compare {candidates.length} candidates</b>
          <small className="hint">choose a direction · alternatives are preserved</small>
        </span>
      }
    >
      <div className="candidates">
        {columns.map(({ artifact, chosen: isChosen }) => (
          <Candidate
            key={artifact.id}
            artifact={artifact}
            isChosen={isChosen}
            onChoose={() => choose(artifact.id)}
            onDiscard={() => discard(artifact.id)}
          />
        ))}
      </div>
      {chosen && (
        <p className="direction">
          <Icon of={Link} />
          <span>
            <b>Direction chosen — {chosen.summary}</b>{" "}
            <span className="muted">
              · {countNoun(alternatives.length, "alternative")} preserved ·{" "}
              {decisionRecordLabel({
                hasPlatformProof: proof !== undefined,
                isRecordedLocally: isRuled,
                canRecordLocally: canRecordDecisionLocally(),
                isPlatformConfigured: isWendrelConfigured(),
              })}
            </span>
          </span>
        </p>
      )}
      {chosen && proof && <DecisionReceipt key={proof.taskId} proof={proof} />}
    </Canvas>
  );
}

interface CandidateProps {
  artifact: Artifact;
  isChosen: boolean;
  onChoose: () => void;
  onDiscard: () => void;
}

/**
 * Holds no state: choosing and discarding go up to `CompareCanvas`, which adds the id. Refining
 * only moves the focus to the thread's input and doesn't pass on which candidate was meant. The
 * button of the chosen candidate stays enabled, since pressing it again is how a failed ruling is
 * repeated.
 */
function Candidate({ artifact, isChosen, onChoose, onDiscard }: CandidateProps) {
  const { authorLabel, claim, hasProof } = artifactView(artifact);
  // React would write `false` out as aria-current="false", so `undefined` is used to leave the
  // attribute off the other candidates.
  return (
    <article aria-current={isChosen || undefined}>
      <header className="line">
        <b>{authorLabel}</b>
        {isChosen && <Chip>Chosen</Chip>}
        {hasProof && <Chip title="Wendrel-bound">⌬ proof</Chip>}
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard */}
      <div className="stack" tabIndex={0}>
        {claim && <Quote claim>“{claim}”</Quote>}
        <ArtifactBody artifact={artifact} />
      </div>
      <footer className="line">
        <Button small onClick={onChoose}>
          {isChosen ? "Chosen ✓" : "Choose"}
        </Button>
        <Button kind="quiet" small onClick={focusThreadInput}>
          Refine
        </Button>
        <Button kind="quiet" small onClick={onDiscard}>
          Discard
        </Button>
      </footer>
    </article>
  );
}
