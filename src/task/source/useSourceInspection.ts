/*
 * Reads an inspection of a source through the bridge and reduces value, progress and error to one
 * `SourceLook`. The read is keyed by the source's identity. A failed read becomes an "invalid"
 * inspection, so callers handle one shape only.
 */
import type { SourceInspection } from "../../../common/verify/sourceScan.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { useKeyedBridgeRead } from "../../lib/useKeyedBridgeRead.js";
import type { ProjectSource } from "../../project/projectRecord.js";
import { isOnlyText } from "../../project/projectSource.js";
import { sourceIdentity } from "../state/laneEvidence.js";

/**
 * While `inspection` is null, there is nothing to show about the source yet.
 */
export interface SourceLook {
  inspection: SourceInspection | null;
  isInspecting: boolean;
}

/** Checks whether the source exists and what it contains, again each time it changes. */
export function useSourceInspection(source: ProjectSource | undefined): SourceLook {
  // A blank target or a source that is only text leaves the identity null.
  const hasPlace = source?.target.trim() && !isOnlyText(source);
  const identity = hasPlace ? sourceIdentity({ source }) : null;
  const { value, reading, error } = useKeyedBridgeRead(identity, async () => {
    if (!source) throw new Error("There is no source.");
    const { kind, target } = source;
    const bridge = getTavrinBridge();
    // Without a bridge the result is "unchecked", which isn't an error.
    return bridge ? await bridge.inspectSource({ kind, target }) : uninspected(source);
  });
  // A null error passes the value on, even if it is null.
  if (error === null || !source) return { inspection: value, isInspecting: reading };
  const inspection: SourceInspection = {
    ...uninspected(source),
    status: "invalid",
    targetType: "unknown",
    message: error,
    signals: [],
  };
  return { inspection, isInspecting: reading };
}

/**
 * Also the base for the failed inspection above, which thereby keeps `canOpen: false`.
 */
function uninspected({ kind, target }: ProjectSource): SourceInspection {
  return {
    ok: false,
    status: "unchecked",
    kind,
    target,
    targetType: kind === "url" ? "url" : "unknown",
    message: "Source inspection runs in the installed app.",
    signals: ["browser preview"],
    canOpen: false,
  };
}
