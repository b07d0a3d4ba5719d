/*
 * Shows the recorded usage events in the form in which they are sent, along with the properties
 * that were left out and why. A timer copies the store's state into the component, and everything
 * shown is derived from that copy and from whether the transport is ready.
 */
import { useEffect, useState } from "react";
import { Block } from "../components/ui/Block.js";
import { dropReasonLabels } from "./analyticsProperties.js";
import {
  analyticsWirePayload,
  MAX_RECENT,
  type UsageStore,
  usageAnalyticsStore,
} from "./usageStore.js";
import { useAnalyticsTransportReady } from "./useAnalyticsTransportReady.js";
import "./usageEvents.css";

const READ_EVERY_MS = 1000;

/** Shows the newest events exactly as they would be sent. */
export function UsageEventsPreview({ store = usageAnalyticsStore }: { store?: UsageStore }) {
  const ready = useAnalyticsTransportReady();
  // Read during the first render already, so that the list doesn't wait a second for the timer.
  const [{ on, events }, setShown] = useState(() => read(store));
  useEffect(() => {
    // The store is polled, so an event recorded elsewhere appears here within about a second. A
    // different store restarts the timer, because the old one would go on reading the previous
    // store.
    const timer = setInterval(() => setShown(read(store)), READ_EVERY_MS);
    return () => clearInterval(timer);
  }, [store]);
  // With 3 events the sentence says "last 3"; with none it names MAX_RECENT instead of 0.
  return (
    <Block heading="Usage events — what would be sent">
      <p>
        The last {events.length || MAX_RECENT} events, byte for byte as they would be sent.{" "}
        {ready
          ? "Batches go to the configured endpoint."
          : "No endpoint is configured in this build, so none of them has been or can be sent."}
      </p>
      {!on && (
        <p>
          Off — nothing is recorded. Turn on “Share usage events” under General to see what would be
          sent.
        </p>
      )}
      {on && events.length === 0 && <p>No events recorded yet.</p>}
      {on && events.length > 0 && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard
        <ul className="usage-events" tabIndex={0}>
          {events.toReversed().map((event) => (
            <li key={event.insertId}>
              <code>{JSON.stringify(analyticsWirePayload(event))}</code>
              {event.dropped.length > 0 && (
                <p className="pending">
                  Not sent:{" "}
                  {event.dropped
                    .map(({ key, reason }) => `${key} (${dropReasonLabels[reason]})`)
                    .join(", ")}
                </p>
              )}
            </li>
          ))}
        </ul>
      )}
    </Block>
  );
}

/**
 * The negative slice keeps the end of the list, where the newest events are; the page reverses
 * them to show the newest first.
 */
function read(store: UsageStore) {
  return { on: store.isOptedIn(), events: store.recent().slice(-MAX_RECENT) };
}
