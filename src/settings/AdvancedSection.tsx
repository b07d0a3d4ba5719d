/*
 * Shows where the account's credential comes from, recent diagnostic events and a preview of usage
 * events, all inside one disclosure. The diagnostic events live outside React, so the component
 * holds a copy that it renews on a timer. Copying reads the source directly, and clearing empties
 * both the source and the copy.
 */
import { useEffect, useState } from "react";
import type { Account } from "../account/useAccount.js";
import { UsageEventsPreview } from "../analytics/UsageEventsPreview.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { Log } from "../components/ui/Log.js";
import {
  clearDiagnosticEvents,
  type DiagnosticEvent,
  readDiagnosticEvents,
} from "../lib/diagnostics.js";
import { sentenceText } from "../lib/errorTexts.js";
import { notify } from "../lib/notify.js";

/**
 * A new event can take up to this long to appear.
 */
const REREAD_MS = 1_000;
const SHOWN_EVENTS = 12;
/**
 * More than the page shows: of 30 events, the copy holds the 11th to the 30th and the page the
 * 19th to the 30th.
 */
const COPIED_EVENTS = 20;

/** Details for finding the cause of a problem. Closed at first. */
export function AdvancedSection({ account }: { account: Account }) {
  // While there is no credential, only the general sentence is shown.
  const { credential } = account;
  return (
    <section id="settings-advanced" className="settings-section" aria-label="Advanced">
      <Disclosure summary={<h2>Advanced</h2>} className="stack">
        <p>
          Diagnostics: the application answers this page.{" "}
          {credential && (
            <>
              Source: <code>{credential.source}</code>. Store available:{" "}
              <code>{credential.storeAvailable ? "yes" : "no"}</code>.
            </>
          )}
        </p>
        <RuntimeDiagnostics />
        <UsageEventsPreview />
      </Disclosure>
    </section>
  );
}

function RuntimeDiagnostics() {
  // Passed as a function, so React reads the events for the first render only and not on each one.
  const [events, setEvents] = useState(readDiagnosticEvents);
  useEffect(() => {
    const timer = setInterval(() => setEvents(readDiagnosticEvents()), REREAD_MS);
    return () => clearInterval(timer);
  }, []);

  async function copy(): Promise<void> {
    // Reads anew instead of using the state, which can be up to a second old. The copied events
    // keep their stored order, while the page reverses it.
    const text = JSON.stringify(readDiagnosticEvents().slice(-COPIED_EVENTS), null, 2);
    // A refused write ends as a notification, so the click handler can ignore the promise.
    await navigator.clipboard.writeText(text).catch((error) => notify.error(sentenceText(error)));
  }
  return (
    <div id="settings-diagnostics" className="stack">
      <h3>Runtime diagnostics</h3>
      <p className="hint">
        Last app route, dispatch, and error events. Use this after a kick-back so we can see the
        exact failure path.
      </p>
      <div className="line">
        <Button small onClick={() => void copy()}>
          Copy
        </Button>
        <Button
          small
          kind="quiet"
          onClick={() => {
            clearDiagnosticEvents();
            // Empties the display at once. Otherwise the cleared events would stay until the next
            // tick.
            setEvents([]);
          }}
        >
          Clear
        </Button>
      </div>
      {events.length === 0 ? (
        <p className="muted">No runtime events recorded yet.</p>
      ) : (
        <Log className="events">
          {events.slice(-SHOWN_EVENTS).toReversed().map(textOfEvent).join("\n\n")}
        </Log>
      )}
    </div>
  );
}

function textOfEvent({ at, type, detail }: DiagnosticEvent): string {
  const head = `${type} · ${new Date(at).toLocaleTimeString()}`;
  // Only undefined leaves the heading alone. A detail of null is still printed, as "null".
  return detail === undefined ? head : `${head}\n${JSON.stringify(detail, null, 2)}`;
}
