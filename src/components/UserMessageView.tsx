/*
 * Renders one message as a block: the headline and the change are in it each time, while the
 * reason, the next step, the button and the details appear only when there is something to show.
 */
import type { UserMessage } from "../lib/userMessage.js";
import "./userMessage.css";

interface Props {
  message: UserMessage;
  onAction?: () => void;
  /** `null` when something around the panel announces it already. */
  role?: "status" | "alert" | null;
  className?: string;
  testId?: string;
}

/**
 * Leaving out `role` gives "status". An explicit `null` isn't replaced by that default and ends as
 * no attribute at all.
 */
export function UserMessageView({ message, onAction, role = "status", className, testId }: Props) {
  const { headline, changed, why, next, action, details } = message;
  // Needs both parts: a label without a handler, or a handler without a label, gives no button.
  const button = action && onAction && (
    <button type="button" onClick={onAction}>
      {action}
    </button>
  );
  return (
    <div
      className={["user-message", className].filter(Boolean).join(" ")}
      role={role ?? undefined}
      data-testid={testId}
    >
      <p>
        <strong>{headline}</strong> {changed}
      </p>
      {why && <p>{why}</p>}
      {(next || button) && (
        <p>
          {next} {button}
        </p>
      )}
      {details && (
        <details>
          <summary>Details</summary>
          <pre>{details}</pre>
        </details>
      )}
    </div>
  );
}
