/*
 * Shows the operator where a lane's adversarial review stands and takes the one act that moves it
 * on. The kind of the lane's step picks what is drawn: a button that opens a round, a form for the
 * verdict, a button that confirms it, or a closing sentence. The presses end in the same helper,
 * which hands the act to reviewLane together with the board, task and agent. The step itself is
 * read from the props and never changed here, so the view moves on only when the parent passes a
 * newer lane.
 */
import { type ReactNode, useState } from "react";
import { Button } from "../components/ui/Button.js";
import { Choice } from "../components/ui/Choice.js";
import { TextInput } from "../components/ui/TextInput.js";
import type { ArmedLaneView } from "../lanes/gauntletArming.js";
import { countNoun } from "../lib/shortTexts.js";
import { useLaneAct } from "./acts/laneActs.js";
import { type ReviewAct, reviewLane } from "./acts/reviewLane.js";
import "./laneReviewStep.css";

interface Props {
  lane: ArmedLaneView;
  boardFolderPath: string;
  packetPath: string;
  onRecorded: () => void;
  /** Stands beside the step's own button. */
  children: ReactNode;
}

/** The next step of an adversarial review. The operator runs the adversary as he likes. */
export function LaneReviewStep({ lane, children, onRecorded, ...board }: Props) {
  const { boardFolderPath, packetPath } = board;
  const { taskId, laneId, agent, adversary, adversaryName, step } = lane;
  // The phase tells only how the sending goes. Which step is due comes from the lane, so a
  // finished act doesn't by itself change what is drawn.
  const [phase, act] = useLaneAct("review", { boardFolderPath, taskId, lane: laneId });
  const isSending = phase?.kind === "submitting";
  // The promise is dropped, so a button learns nothing from its press. Progress and failure are
  // read from the phase instead, and a failure is drawn below whichever step is shown.
  const record = (next: ReviewAct) =>
    void reviewLane(act, { boardFolderPath, packetPath, taskId, agent }, next, onRecorded);
  return (
    <>
      {step.kind === "open" && (
        <Step
          text={
            step.head === null
              ? `Run the checks first. Round ${step.round} is about the commit that they saw.`
              : `Round ${step.round}: ${adversaryName} reviews commit ${short(step.head)}, which was checked.`
          }
          label="Open round"
          isSending={isSending}
          onRecord={
            step.head === null
              ? null
              : () => record({ name: "gauntlet_round_opened", adversary, head: step.head ?? "" })
          }
        >
          {children}
        </Step>
      )}
      {step.kind === "judge" && (
        <VerdictForm
          text={`What did ${adversaryName} find in commit ${short(step.head)}?`}
          isSending={isSending}
          onRecord={(judged) => record({ name: "gauntlet_verdict", ...judged })}
        />
      )}
      {step.kind === "confirm" && (
        <Step
          text={`${adversaryName} found commit ${short(step.head)} safe, with ${countNoun(step.findings, "finding")}. Confirm that once you have looked for yourself.`}
          label="Confirm verdict"
          isSending={isSending}
          onRecord={() => record({ name: "gauntlet_operator_verified", verdictId: step.verdictId })}
        >
          {children}
        </Step>
      )}
      {step.kind === "passed" && (
        <p className="verified">The review of commit {short(step.head)} is passed and confirmed.</p>
      )}
      {phase?.kind === "failed" && (
        <p className="alarm" role="alert">
          {phase.message}
        </p>
      )}
    </>
  );
}

/**
 * For sentences on screen only: "0123456789ab" becomes "01234567", and a shorter text stays as it
 * is. The act that opens a round carries the full commit.
 */
const short = (commit: string) => commit.slice(0, 8);

interface StepProps {
  text: string;
  label: string;
  isSending: boolean;
  /** Null while the step isn't possible yet. */
  onRecord: (() => void) | null;
  children: ReactNode;
}

/**
 * A null onRecord disables the button but leaves the text and the children in place, so the
 * operator can still read what has to happen first.
 */
function Step({ text, label, isSending, onRecord, children }: StepProps) {
  return (
    <>
      <p>{text}</p>
      <div className="line">
        <Button small busy={isSending} disabled={!onRecord} onClick={() => onRecord?.()}>
          {isSending ? "Recording…" : label}
        </Button>
        {children}
      </div>
    </>
  );
}

/**
 * The act without its name. The form needs to know only the verdict and the count, and
 * LaneReviewStep adds the name when it spreads them into the act.
 */
type Judged = Omit<Extract<ReviewAct, { name: "gauntlet_verdict" }>, "name">;

/**
 * The input lives in the form's own state, so it is gone once the step is no longer "judge" and
 * the form is unmounted.
 */
function VerdictForm({
  text,
  isSending,
  onRecord,
}: {
  text: string;
  isSending: boolean;
  onRecord: (judged: Judged) => void;
}) {
  // Null until the operator picks one, so that no verdict is preselected and the button stays
  // disabled.
  const [verdict, setVerdict] = useState<Judged["verdict"] | null>(null);
  // Kept as typed text, not as a number, because an empty field must differ from 0, which is a
  // valid count.
  const [findings, setFindings] = useState("");
  // Digits only, after trimming: " 3 " and "0" pass, while "", "-1", "1.5" and "1e3" don't.
  const isWhole = /^\d+$/.test(findings.trim());
  return (
    <form
      className="stack"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Number ignores the spaces that the check has trimmed, so "Safe" with " 02 " is recorded
        // as SAFE with 2 findings.
        if (verdict && isWhole) onRecord({ verdict, findings: Number(findings) });
      }}
    >
      <p>{text}</p>
      <div className="line review-verdict">
        <Choice
          label="Verdict"
          value={verdict}
          options={[
            { value: "SAFE", name: "Safe" },
            { value: "UNSAFE", name: "Unsafe" },
          ]}
          onChange={setVerdict}
        />
        <TextInput
          aria-label="Number of findings"
          placeholder="Number of findings"
          inputMode="numeric"
          value={findings}
          onChange={({ target }) => setFindings(target.value)}
        />
        <Button small type="submit" busy={isSending} disabled={!verdict || !isWhole}>
          {isSending ? "Recording…" : "Record verdict"}
        </Button>
      </div>
    </form>
  );
}
