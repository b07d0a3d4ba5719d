/*
 * Runs evidence pack exports through the desktop bridge and keeps the latest state of each
 * project's export in a store outside React. `exportEvidence` writes "generating" and then the
 * outcome into that store, and `useEvidenceExport` reads it for a component. The hook also marks
 * its project as shown, and an outcome that arrives while its project isn't shown goes out as a
 * notification.
 */
import { useEffect } from "react";
import { createStore, useStore } from "zustand";
import { getTavrinBridge } from "../../lib/bridge.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { notify } from "../../lib/notify.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { type ExportedPack, evidencePackSealText } from "./sealText.js";

export type EvidenceExport =
  | { kind: "idle" | "generating" }
  | { kind: "saved"; pack: ExportedPack }
  | { kind: "failed"; reason: string; message: string };

const IDLE: EvidenceExport = { kind: "idle" };

export const DAMAGED_RECORD_TEXT =
  "This board’s record doesn’t verify, and the pack says so. Check it under Proof record before you hand it on.";

/**
 * The exports by project. They are kept here so that they continue when the operator leaves the
 * tab.
 */
const exports = createStore<Readonly<Record<string, EvidenceExport>>>()(() => ({}));
/** The projects whose export is on screen. */
const shown = new Set<string>();

export function useEvidenceExport(projectId: string): EvidenceExport {
  useEffect(() => {
    shown.add(projectId);
    return () => void shown.delete(projectId);
  }, [projectId]);
  // IDLE is one shared object, so a project without an entry gives the same reference each time. A
  // new object per call would look like a change to the store hook.
  return useStore(exports, (all) => all[projectId] ?? IDLE);
}

/** Does nothing while an export is already running. */
export async function exportEvidence(
  project: ProjectRecord,
  boardFolderPath: string,
): Promise<void> {
  const bridge = getTavrinBridge();
  // Nothing is awaited between this check and the "generating" entry below, so two quick clicks
  // can't both start an export.
  if (!bridge || exports.getState()[project.id]?.kind === "generating") return;
  exports.setState({ [project.id]: { kind: "generating" } });
  // Both handlers answer with an outcome, so a rejected call ends as "failed" and doesn't leave
  // the project at "generating", which would block later exports.
  const outcome = await bridge
    .evidenceExport({
      projectId: project.id,
      projectName: project.title,
      projectKind: project.workflow,
      boardFolderPath,
      lanes: (project.crewStatus ?? []).flatMap(({ id, taskId }) =>
        taskId ? { agentId: id, taskId } : [],
      ),
    })
    .then(
      (pack): EvidenceExport =>
        pack.ok
          ? { kind: "saved", pack }
          : { kind: "failed", reason: pack.error, message: plainErrorText(pack.message) },
      (error: unknown): EvidenceExport => ({
        kind: "failed",
        reason: "ipc_error",
        message: plainErrorText(error),
      }),
    );
  exports.setState({ [project.id]: outcome });
  // Read after the wait, so what counts is whether the project is on screen now, not when the
  // export began.
  if (!shown.has(project.id)) announce(outcome);
}

function announce(outcome: EvidenceExport): void {
  if (outcome.kind === "failed") {
    notify.error(`Export failed — ${outcome.reason}. ${outcome.message}`);
  } else if (outcome.kind === "saved") {
    const { pack } = outcome;
    const text = `${evidencePackSealText(pack).headline}: ${pack.filename}`;
    if (pack.chainValid === false) notify.warning(`${text}. ${DAMAGED_RECORD_TEXT}`);
    else notify.success(text);
  }
}
