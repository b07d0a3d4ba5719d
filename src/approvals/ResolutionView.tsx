/*
 * Presents one stored resolution: a banner with the verdict and, when expanded, the trace of steps
 * that led to it. How firmly the verdict is shown depends on whether the board's record confirms
 * it, and not just on what the resolution says. Labels and tones come from cascadeLayers, looked
 * up by the layer names in the resolution, and texts from others go through WordsToRuleOn.
 */
import { ChevronDown, ChevronRight } from "lucide-react";
import type {
  CandidateScore,
  CascadeStep,
  ResolutionRecord,
  Stored,
} from "../../common/authority/authority.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Chip } from "../components/ui/Chip.js";
import { Log } from "../components/ui/Log.js";
import { Mark } from "../components/ui/Mark.js";
import { Measured } from "../components/ui/Measured.js";
import { Progress } from "../components/ui/Progress.js";
import { toneClass } from "../components/ui/tone.js";
import { classNames } from "../lib/classNames.js";
import { cascadeLayers, resolutionVerdictLine } from "./authorityTexts.js";
import { WordsToRuleOn } from "./WordsToRuleOn.js";

interface Props {
  resolution: Stored<ResolutionRecord>;
  /**
   * The parent owns this state and changes it in onToggle, so the view opens only if the parent
   * passes the new value back.
   */
  expanded: boolean;
  onToggle: () => void;
}

/** Shows the verdict and which rule decided it. Every step can be opened. */
export function ResolutionView({ resolution, expanded, onToggle }: Props) {
  // isOnRecord has three values. True confirms the resolution, and false brings the alarm chip and
  // the sentence that it decides nothing. Null claims neither: the tones are muted, but there is
  // no alarm.
  const { verdict, cascadeStop, hash, prevResolutionHash, trace, isOnRecord } = resolution;
  const { line, tone } = resolutionVerdictLine(verdict);
  // A verdict counts as settled only if it is on the record and doesn't need the operator. Null
  // also makes isOpen true, but the banner then leaves out the state altogether, so it shows
  // neither pending nor done.
  const isOpen = verdict.kind === "operator_required" || !isOnRecord;
  const state = isOpen
    ? ({ tone: "pending", mark: "yours" } as const)
    : ({ tone: "verified", mark: "done" } as const);
  const stop = cascadeLayers[cascadeStop];
  return (
    <>
      <Banner
        {...(isOnRecord !== null && state)}
        action={
          <Button
            kind="quiet"
            small
            icon={expanded ? ChevronDown : ChevronRight}
            aria-label={expanded ? "Hide the cascade trace" : "Show the cascade trace"}
            aria-expanded={expanded}
            onClick={onToggle}
          />
        }
      >
        <p className="line">
          <Chip tone={isOnRecord ? stop.tone : "muted"}>Cascade stop: {stop.label}</Chip>
          {isOnRecord === false && <Chip tone="alarm">Not on the record</Chip>}
        </p>
        {isOnRecord === false && (
          <p>The board’s record has no such resolution, so it decides nothing.</p>
        )}
        <p>
          <b className={toneClass(isOnRecord ? tone : "muted")}>
            <WordsToRuleOn text={line} />
          </b>
        </p>
        <p>
          <Measured>
            hash: {hash.slice(0, 16)}…
            {prevResolutionHash && ` · prev: ${prevResolutionHash.slice(0, 12)}…`}
          </Measured>
        </p>
      </Banner>
      {expanded && (
        <section>
          <h3>Cascade trace</h3>
          <ol className="trace">
            {trace.map((step, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the steps of a resolution never change
              <CascadeStepView key={at} step={step} />
            ))}
          </ol>
        </section>
      )}
    </>
  );
}

function CascadeStepView({ step }: { step: CascadeStep }) {
  const { layer, consulted, matched, excerpt, candidateScores = [] } = step;
  const { label, isPlaceholder } = cascadeLayers[layer];
  // A placeholder layer that matched nothing was merely passed by, so it is drawn faint and parked
  // instead of waiting.
  const isPassed = isPlaceholder && !matched;
  // A match on "escalate" means that the question went to the operator, so it isn't a decision.
  // Its mark becomes "yours", while a match on another layer gives "done".
  const isDecided = matched && layer !== "escalate";
  const mark = isDecided ? "done" : isPassed ? "parked" : matched ? "yours" : "waiting";
  return (
    <li className={classNames(isPassed && "faint")}>
      <Mark state={mark} />
      <b className={classNames(isDecided && "verified")}>{label}</b>
      <div>
        <p className="muted">{consulted}</p>
        {excerpt && (
          <Log>
            <WordsToRuleOn text={excerpt} />
          </Log>
        )}
        {candidateScores
          .toSorted((a, b) => b.score - a.score)
          .map((score, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two candidates can have the same text
            <ScoreLine key={at} {...score} />
          ))}
      </div>
    </li>
  );
}

/**
 * The parent passes the scores from highest to lowest, sorted in a copy so that the stored trace
 * keeps its order. The order uses the full value but the text has two decimals, so 0.714 stands
 * above 0.712 although both read 0.71.
 */
function ScoreLine({ agent, score }: CandidateScore) {
  return (
    <p className="score">
      <span className="cut" title={agent}>
        {agent}
      </span>
      <Progress label={`Score of ${agent}`} done={score} />
      <Measured>{score.toFixed(2)}</Measured>
    </p>
  );
}
