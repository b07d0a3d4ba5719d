/*
 * Lets the operator turn usage events on or off and replace the install id. Each change goes to
 * the store first, and the shown state is then read back from it, so the page shows what the store
 * holds and not what was clicked.
 */
import { useState } from "react";
import { Block } from "../components/ui/Block.js";
import { Button } from "../components/ui/Button.js";
import { Measured } from "../components/ui/Measured.js";
import { Switch } from "../components/ui/Switch.js";
import { type UsageStore, usageAnalyticsStore } from "./usageStore.js";
import { usageEventsDescription, usageEventsSwitchLabel } from "./usageTexts.js";
import { useAnalyticsTransportReady } from "./useAnalyticsTransportReady.js";

export function UsageEventsSetting({ store = usageAnalyticsStore }: { store?: UsageStore }) {
  const ready = useAnalyticsTransportReady();
  // Reads both values together, because turning the switch also changes whether there is an
  // install id.
  const read = () => ({ on: store.isOptedIn(), installId: store.installId() });
  const [{ on, installId }, setShown] = useState(read);
  return (
    <Block heading="Usage events">
      <div className="line">
        {usageEventsSwitchLabel}
        <Switch
          label={usageEventsSwitchLabel}
          on={on}
          onChange={(next) => {
            // Must come before the read, or the switch would show the old state. If the store
            // doesn't take the change, the switch stays where it was.
            store.setOptIn(next);
            setShown(read());
          }}
        />
      </div>
      <p className="hint">
        {usageEventsDescription}{" "}
        {ready
          ? "Events are sent in batches."
          : "This build has no telemetry endpoint configured, so no usage events are sent; Advanced shows what would be sent."}
      </p>
      {on && installId && (
        <>
          <div className="line">
            Install id <Measured>{installId}</Measured>
            <Button
              small
              onClick={() => {
                // The new id is picked up by the read that follows, so the store has to be reset
                // first.
                store.resetInstallId();
                setShown(read());
              }}
            >
              Reset id
            </Button>
          </div>
          <p className="hint">
            A random id created when you turned this on — not your account, not this machine.
            Resetting it starts a new one; turning the switch off deletes it.
          </p>
        </>
      )}
    </Block>
  );
}
