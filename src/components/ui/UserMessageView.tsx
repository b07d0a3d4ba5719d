/*
 * Lays out one `UserMessage` in a `Banner`: the headline as its title, what was changed as the
 * first paragraph, then the reason, the next step and the details as far as the message has them.
 * The details are folded into a `Disclosure`.
 */
import type { UserMessage } from "../../lib/userMessage.js";
import { Banner } from "./Banner.js";
import { Button } from "./Button.js";
import { Disclosure } from "./Disclosure.js";
import { Log } from "./Log.js";
import type { Tone } from "./tone.js";

interface Props {
  message: UserMessage;
  /**
   * The button needs both this and an `action` text in the message. With only one of them, none is
   * shown.
   */
  onAction?: () => void;
  tone?: Tone;
  /** Use `null` when a surrounding element already announces the message. */
  role?: "status" | "alert" | null;
  className?: string;
  testId?: string;
}

/** Displays an error: what happened, what was changed, and what to do next. */
export function UserMessageView({
  message,
  onAction,
  tone = "alarm",
  role = "status",
  className,
  testId,
}: Props) {
  const { headline, changed, why, next, action, details } = message;
  // Only a missing `role` gets the default "status". A `null` passes the default and becomes
  // undefined here, so the banner gets no role from this view.
  return (
    <Banner
      tone={tone}
      title={headline}
      role={role ?? undefined}
      className={className}
      data-testid={testId}
      action={
        action &&
        onAction && (
          <Button small onClick={onAction}>
            {action}
          </Button>
        )
      }
    >
      <p>{changed}</p>
      {why && <p>{why}</p>}
      {next && <p>{next}</p>}
      {details && (
        <Disclosure summary="Details">
          <Log>{details}</Log>
        </Disclosure>
      )}
    </Banner>
  );
}
