/*
 * Shows a workspace's messages and a form for a new one, all drawn from a store that
 * `createConversation` builds for this component. Typing goes through `write`, submitting through
 * `send`, and loading through `refresh`, which gets the cursor when older messages are wanted.
 * While a message is pending, the field is read-only and the submit button sends that message
 * again.
 */
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import type { TavrinBridge } from "../../common/bridge.js";
import { Button } from "../components/ui/Button.js";
import { Composer } from "../components/ui/Composer.js";
import { Quote } from "../components/ui/Quote.js";
import { createConversation } from "./conversation.js";
import { MESSAGE_MAX, type TeamMessage } from "./teamAnswers.js";
import type { Teams } from "./teamsClient.js";

interface Props {
  bridge: TavrinBridge;
  call: Teams["call"];
  workspaceId: string;
  sessionGeneration: number;
}

/** The messages between the members of a workspace. */
export function TeamConversation({ bridge, call, workspaceId, sessionGeneration }: Props) {
  // The workspace and the session are taken from the first render only. New props wouldn't reach
  // the store, so the parent has to remount this component through its `key`.
  const [store] = useState(() =>
    createConversation(bridge, call, { workspaceId, sessionGeneration }),
  );
  // `open` returns the function that closes the conversation, and React calls it as the cleanup.
  // If it weren't returned, a delayed draft save would still run after unmounting, and a delivery
  // under way would still post its message.
  useEffect(() => store.getState().open(), [store]);
  // `acts` collects what isn't named here: `open`, `write`, `refresh` and `send`.
  const { messages, olderCursor, text, busy, error, pending, draftNotice, ...acts } =
    useStore(store);
  return (
    <section className="stack" aria-label="Team conversation">
      <header className="line">
        <h2>Team conversation</h2>
        <Button
          kind="quiet"
          small
          className="end"
          disabled={busy}
          onClick={() => void acts.refresh()}
        >
          Refresh conversation
        </Button>
      </header>
      <p className="hint">
        Messages are shared with this workspace’s members and attributed to your account.
      </p>
      {error && (
        <p className="alarm" role="alert">
          {error}
        </p>
      )}
      {busy && <p className="muted">Updating conversation…</p>}
      {olderCursor !== null && (
        <Button small disabled={busy} onClick={() => void acts.refresh(olderCursor)}>
          Load older messages
        </Button>
      )}
      {!busy && !error && messages.length === 0 && (
        <p className="muted">No messages in this part of the workspace record.</p>
      )}
      <ul className="said">
        {messages.map((message) => (
          <Message key={message.chainHash} {...message} />
        ))}
      </ul>
      <form
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load the page again.
          event.preventDefault();
          void acts.send();
        }}
      >
        <Composer
          label="Message your team"
          placeholder="Message your team"
          rows={3}
          maxLength={MESSAGE_MAX}
          readOnly={busy || pending !== null}
          value={text}
          onChange={acts.write}
          footer={
            <>
              <span className="hint">{draftNotice}</span>
              {pending && (
                <span className="hint">
                  Delivery is awaiting confirmation. Retrying keeps the same message id to prevent
                  duplicates.
                </span>
              )}
              <Button
                type="submit"
                kind="primary"
                small
                className="end"
                disabled={busy || (!pending && text.trim() === "")}
              >
                {pending ? "Retry delivery" : "Send message"}
              </Button>
            </>
          }
        />
      </form>
    </section>
  );
}

function Message({ operator, chainPosition, recordedAt, text }: TeamMessage) {
  // A missing time becomes NaN and gives an invalid date, just like a text that can't be parsed,
  // so the one check below leaves out the time in both cases.
  const recorded = new Date(recordedAt ?? Number.NaN);
  return (
    <li>
      <p className="hint">
        {operator} · #{chainPosition}
        {!Number.isNaN(recorded.getTime()) && ` · ${recorded.toLocaleString()}`}
      </p>
      <Quote>{text}</Quote>
    </li>
  );
}
