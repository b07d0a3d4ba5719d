/*
 * Lets the operator write to the thread, send a preset ask or request a hosted review. Typed text
 * goes into a draft kept under the project's id, and Enter has that draft sent. A preset ask skips
 * the draft and is submitted directly. Without `onAsk` both the asks and the review button are
 * left out, and the asks also need a signed-in account.
 */
import { Cloud } from "lucide-react";
import type { KeyboardEvent } from "react";
import { CHARGED_TEXT } from "../../account/credits.js";
import { Button } from "../../components/ui/Button.js";
import { Composer } from "../../components/ui/Composer.js";
import { QUICK_ASKS } from "../../dispatch/launchWords.js";
import { useDraft } from "../../lib/drafts.js";
import { useGoTo } from "../../lib/goTo.js";
import { isComposing } from "../../lib/isComposing.js";
import { SourceContextAttach } from "../attach/SourceContextAttach.js";
import { isOnlyWritten, type MissionFacts } from "../state/missionStatus.js";
import { isHostedReviewNext } from "../state/taskHeaderTexts.js";
import { hostedReviewButton } from "./messageWords.js";
import { messageDraft, sendThreadDraft } from "./threadDraft.js";
import { submitThreadMessage } from "./threadInput.js";

/**
 * Shared by the composer and `focusThreadInput`, which finds the field by this id alone, so only
 * one reply field should be on the page.
 */
const INPUT_ID = "task-thread-input";

/**
 * Works from outside the component without a ref. Does nothing while the field isn't on the page.
 */
export function focusThreadInput(): void {
  document.getElementById(INPUT_ID)?.focus();
}

interface Props {
  facts: MissionFacts;
  /** Requests a hosted review. Undefined if there is no service. */
  onAsk: (() => void) | undefined;
}

/**
 * Where the operator writes. Enter sends the message. The text is kept in this component, so that
 * typing doesn't re-render the rest of the page.
 */
export function ThreadReply({ facts, onAsk }: Props) {
  const projectId = facts.project.id;
  const { isReviewing } = facts;
  const [text, setText] = useDraft(messageDraft, projectId);
  function pressKey(event: KeyboardEvent): void {
    // Shift+Enter stays a line break, and an Enter that belongs to composing a character, as in
    // Japanese input, must not send a half-written word.
    if (event.key !== "Enter" || event.shiftKey || isComposing(event)) return;
    event.preventDefault();
    // The text isn't passed on: the draft is found by the same id that `useDraft` got above, so
    // the two must agree.
    void sendThreadDraft(projectId);
  }
  return (
    <div className="reply">
      {onAsk && facts.hostedReview?.isSignedIn && (
        <div className="line">
          {QUICK_ASKS.map((ask) => (
            <Button
              key={ask}
              kind="quiet"
              small
              disabled={isReviewing}
              onClick={() => void submitThreadMessage(projectId, ask)}
            >
              {ask}
            </Button>
          ))}
        </div>
      )}
      <Composer
        id={INPUT_ID}
        label="Message"
        rows={3}
        placeholder={
          isOnlyWritten(facts)
            ? "Add to this task..."
            : "Message Ostrand, steer the workflow, or ask for a review..."
        }
        value={text}
        onChange={setText}
        onKeyDown={pressKey}
        footer={
          <>
            <SourceContextAttach place={projectId} web={facts.web} disabled={isReviewing} />
            {onAsk && <AskButton facts={facts} onAsk={onAsk} />}
          </>
        }
      />
    </div>
  );
}

function AskButton({ facts, onAsk }: { facts: MissionFacts; onAsk: () => void }) {
  const goTo = useGoTo();
  const { project, isReviewing, hostedReview } = facts;
  // Null, if nothing is known about the hosted review, means "still checking" and disables the
  // button. Only false offers to sign in.
  const isSignedIn = hostedReview?.isSignedIn ?? null;
  // A running review comes before the sign-in state: with `isReviewing` true the state is
  // "running", even if `isSignedIn` is null.
  const { label, title, state } = hostedReviewButton(
    isReviewing,
    isSignedIn,
    isHostedReviewNext(project, facts.web),
  );
  return (
    <span className="line end">
      {state === "ready" && <span className="hint">{CHARGED_TEXT}</span>}
      <Button
        small
        icon={Cloud}
        title={title}
        busy={state === "running"}
        disabled={state === "checking"}
        onClick={state === "sign-in" ? () => goTo("/settings#settings-account") : onAsk}
      >
        {label}
      </Button>
    </span>
  );
}
