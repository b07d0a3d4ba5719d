/*
 * Lists the leftover processes and calls `reclaim` on request, keeping the outcome in local state.
 * A press clears the former outcome and then ends in either a result text or a failure message.
 * The processes come from the caller, so the banner changes only when a new list is passed in.
 * Without `reclaim` the list can still be opened, but a hint takes the place of the button.
 */
import { useState } from "react";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { plainErrorText } from "../lib/errorTexts.js";
import { type UserMessage, userMessage } from "../lib/userMessage.js";
import { leftoverRunsNotice } from "../runs/runTexts.js";
import type { Leftovers } from "../runs/useLeftovers.js";

/**
 * Offers to stop processes that are still running from an earlier start of the app. The result
 * stays on screen even when none are left.
 */
export function LeftoverProcessNotice({ processes, reclaim }: Leftovers) {
  const [isListShown, setListShown] = useState(false);
  const [isReclaiming, setReclaiming] = useState(false);
  const [result, setResult] = useState<string>();
  const [failure, setFailure] = useState<UserMessage>();

  async function press(): Promise<void> {
    // The flag turns away a second press while the first is still awaited.
    if (!reclaim || isReclaiming) return;
    setReclaiming(true);
    // Both are cleared, so that a former result can't stand next to a new failure.
    setResult(undefined);
    setFailure(undefined);
    try {
      setResult(await reclaim());
    } catch (error) {
      setFailure(reclaimFailureMessage(error));
    }
    // Reached after a failure too, as the catch block keeps the error, so the button can be
    // pressed again.
    setReclaiming(false);
  }

  // Stands below the hooks, which React needs in the same order at each render.
  if (processes.length === 0) {
    return (
      result && (
        <Banner role="status">
          <p>{result}</p>
        </Banner>
      )
    );
  }
  return (
    <>
      <Banner
        tone="pending"
        title={leftoverRunsNotice(processes.length)}
        action={
          <span className="line">
            <Button small aria-expanded={isListShown} onClick={() => setListShown(!isListShown)}>
              {isListShown ? "Hide" : "Review"}
            </Button>
            {reclaim && (
              <Button small busy={isReclaiming} onClick={() => void press()}>
                {isReclaiming ? "Reclaiming…" : "Reclaim"}
              </Button>
            )}
          </span>
        }
      >
        {!reclaim && <p>Connect a board to reclaim them; the reclaim is recorded on that board.</p>}
        {isListShown && (
          <ul>
            {processes.map(({ pid, name, startedAt, summary }) => (
              <li key={pid}>
                <code>{name}</code> pid {pid}
                {startedAt && ` · started ${new Date(startedAt).toLocaleString()}`} — {summary}
              </li>
            ))}
          </ul>
        )}
        {result && <p role="status">{result}</p>}
      </Banner>
      {failure && <UserMessageView message={failure} />}
    </>
  );
}

function reclaimFailureMessage(error: unknown): UserMessage {
  // The headline and the advice are the same for each error; only the details carry its own text.
  return userMessage({
    headline: "Couldn't stop the leftover processes",
    changed: "Some of them may still be running, and Ostrand can't tell which from here",
    next: "Choose Review to see the list, then try Reclaim again",
    details: plainErrorText(error),
  });
}
