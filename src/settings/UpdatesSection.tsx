/*
 * Mirrors the bridge's update state and offers the step that fits its phase. State comes in by
 * three ways: pushed events, one query on mount, and the answers to the check and download calls.
 * Each replaces the whole state, so the message, the progress and the buttons change together. The
 * check button is always there, while download and install appear in the phases "available" and
 * "ready".
 */
import { useEffect, useState } from "react";
import type { TavrinBridge } from "../../common/bridge.js";
import type { UpdateState } from "../../common/shell/updates.js";
import { Button } from "../components/ui/Button.js";
import { Progress } from "../components/ui/Progress.js";
import { SettingsSection } from "./SettingsSection.js";

/** Checks for, downloads and installs updates, each only when the operator presses the button. */
export function UpdatesSection({ bridge }: { bridge: TavrinBridge }) {
  const [state, setState] = useState<UpdateState | null>(null);
  useEffect(() => {
    // Belongs to one run of the effect, so another bridge starts again with false. Subscribing
    // comes before the query, so a change between the two is still heard.
    let heard = false;
    const unsubscribe = bridge.onUpdateState((next) => {
      heard = true;
      setState(next);
    });
    // If an update event arrived first, it is newer than this answer.
    void bridge.getUpdateState().then(
      (first) => heard || setState(first),
      () => {},
    );
    return unsubscribe;
  }, [bridge]);

  // A rejected call leaves the last state on the page.
  const ask = (operation: "checkForUpdates" | "downloadUpdate") =>
    void bridge[operation]().then(setState, () => {});
  return (
    <SettingsSection
      title="Ostrand updates"
      lead="Ostrand checks the signed Quellan release feed only when you ask. Updates are never downloaded or installed silently."
    >
      <p role="status">{state?.message}</p>
      {state?.phase === "downloading" && state.percent !== null && (
        <Progress label="Download" done={state.percent / 100} />
      )}
      <div className="line">
        <Button busy={state?.phase === "checking"} onClick={() => ask("checkForUpdates")}>
          {state?.phase === "checking" ? "Checking…" : "Check for updates"}
        </Button>
        {state?.phase === "available" && (
          <Button onClick={() => ask("downloadUpdate")}>Download {state.availableVersion}</Button>
        )}
        {state?.phase === "ready" && (
          <Button onClick={() => void bridge.installUpdate()}>Restart and install</Button>
        )}
      </div>
    </SettingsSection>
  );
}
