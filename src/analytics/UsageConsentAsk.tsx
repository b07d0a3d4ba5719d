/*
 * Shows the consent question until it is answered, then keeps it in place with a note about what
 * was saved. The store decides whether to ask at all, and the local answer decides which note is
 * shown.
 */
import { useEffect, useId, useRef, useState } from "react";
import { Button } from "../components/ui/Button.js";
import { type UsageStore, usageAnalyticsStore } from "./usageStore.js";
import { usageConsentTexts as texts } from "./usageTexts.js";
import { useAnalyticsTransportReady } from "./useAnalyticsTransportReady.js";

function shouldAskUsageConsent(asked: boolean, optedIn: boolean, ready: boolean): boolean {
  return !asked && !optedIn && ready;
}

const NOTES = {
  accepted: texts.acceptedNote,
  declined: texts.declinedNote,
  unsaved: texts.couldNotSaveNote,
} as const;

/** Asks for consent once, and only if events could be sent. */
export function UsageConsentAsk({ store = usageAnalyticsStore }: { store?: UsageStore }) {
  const ready = useAnalyticsTransportReady();
  const [answer, setAnswer] = useState<keyof typeof NOTES>();
  const heading = useId();
  const note = useRef<HTMLParagraphElement>(null);
  // Both buttons are disabled once there is an answer, so the focus moves to the note. Its
  // tabIndex of -1 lets it take the focus without becoming a tab stop.
  useEffect(() => {
    if (answer) note.current?.focus();
  }, [answer]);

  // The answer is checked first because the store counts as asked right after a choice, which
  // would otherwise remove the note at once.
  if (!answer && !shouldAskUsageConsent(store.hasBeenAsked(), store.isOptedIn(), ready))
    return null;
  const choose = (on: boolean) => setAnswer(saveChoice(store, on));
  return (
    <section className="stack" aria-labelledby={heading}>
      <h3 id={heading}>{texts.question}</h3>
      <p>{texts.body}</p>
      <div className="line">
        <Button disabled={answer !== undefined} onClick={() => choose(false)}>
          {texts.decline}
        </Button>
        <Button disabled={answer !== undefined} onClick={() => choose(true)}>
          {texts.accept}
        </Button>
      </div>
      {answer && (
        <p ref={note} role="status" tabIndex={-1}>
          {NOTES[answer]}
        </p>
      )}
    </section>
  );
}

function saveChoice(store: UsageStore, on: boolean): keyof typeof NOTES {
  // Both writes are tried before either result is checked. If opting in works but markAsked
  // returns false, the result is "unsaved" and the opt-in is taken back.
  const chosen = store.setOptIn(on);
  const asked = store.markAsked();
  if (chosen && asked) return on ? "accepted" : "declined";
  // The consent couldn't be saved, so it is withdrawn, as the note says.
  if (on) store.setOptIn(false);
  return "unsaved";
}
