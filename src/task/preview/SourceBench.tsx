/*
 * Shows a source with two separate kinds of findings. The inspection comes in ready-made through
 * `look`, while the scan is started here by the button, runs over the bridge and is kept in this
 * component's state. Because of that state, a scan stays on screen until the next one succeeds or
 * the component is mounted anew, which is what a changed `key` brings about.
 */
import { useState } from "react";
import type { SourceScanResult } from "../../../common/verify/sourceScan.js";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { Facts } from "../../components/ui/Facts.js";
import { Measured } from "../../components/ui/Measured.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import type { ProjectSource } from "../../project/projectRecord.js";
import { SourceActs } from "../source/TaskSourceEditor.js";
import type { SourceLook } from "../source/useSourceInspection.js";
import { previewSourceKindLabels } from "./previewLabels.js";
import { SourceScanCard } from "./SourceScanCard.js";

/**
 * Shows one source, what is known about it, and its scan. Pass the source's identity as `key`, so
 * that what was found in one folder is never written into another.
 */
export function SourceBench({ source, look }: { source: ProjectSource; look: SourceLook }) {
  const { kind, target, notes } = source;
  const { inspection } = look;
  const bridge = getTavrinBridge();
  const [scan, setScan] = useState<SourceScanResult>();
  const [isScanning, setIsScanning] = useState(false);
  // While set, this takes the place of the inspection's message in the status line.
  const [problem, setProblem] = useState<string>();

  async function check(): Promise<void> {
    // The button is disabled without a bridge as well; this check also lets the compiler treat
    // `bridge` as present below.
    if (!bridge) return;
    setIsScanning(true);
    // Clears the last error, but not the last scan, which stays visible during a new check and
    // after a failed one.
    setProblem(undefined);
    try {
      setScan(await bridge.scanSource({ kind, target }));
    } catch (error) {
      setProblem(plainErrorText(error));
    }
    // Reached after success and failure alike, since the catch doesn't rethrow, so the button is
    // freed either way.
    setIsScanning(false);
  }
  // An empty list counts as none, because its length of 0 is falsy, so the placeholder shows then
  // too. Each signal is also its chip's key and should occur once.
  const signals = inspection?.signals.length ? inspection.signals : ["awaiting adapter"];
  return (
    <>
      <Facts
        facts={[
          ["Type", previewSourceKindLabels[kind]],
          ["Target", <Measured key="target">{target}</Measured>],
          ["Notes", notes],
        ]}
      />
      <div className="inspection stack">
        <p className="line hint">
          Inspection
          {inspection && inspection.targetType !== "unknown" && (
            <Chip className="end">{inspection.targetType}</Chip>
          )}
        </p>
        <p role="status">{problem ?? inspection?.message ?? "Waiting for source inspection..."}</p>
        <p className="line">
          {signals.map((signal) => (
            <Chip key={signal} bare tone="muted">
              {signal}
            </Chip>
          ))}
        </p>
        {inspection?.canOpen && <SourceActs source={source} look={look} />}
      </div>
      {kind === "url" ? (
        <p className="hint">URL inspection only</p>
      ) : (
        <Button
          busy={isScanning}
          disabled={!bridge}
          title={bridge ? undefined : "This needs the desktop app."}
          onClick={() => void check()}
        >
          {isScanning ? "Checking..." : "Check source"}
        </Button>
      )}
      {scan && <SourceScanCard scan={scan} />}
    </>
  );
}
