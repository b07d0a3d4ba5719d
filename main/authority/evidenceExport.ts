import path from "node:path";
import type { EvidenceExportResult } from "../../common/evidencePack.js";
import { membersOf, objectsIn, textOrAbsent } from "../../common/json.js";
import {
  computeVerifyAttestation,
  type VerifyAttestation,
} from "../board/acceptance/verifyAttestation.js";
import type { AppFacts } from "../platform/desktop.js";
import { buildEvidencePack } from "./evidencePack.js";

export interface ExportDependencies {
  facts: Pick<AppFacts, "version" | "folder">;
}

/** What the record shows is worked out here and now, never taken from the page. */
export async function exportEvidence(
  input: unknown,
  { facts }: ExportDependencies,
): Promise<EvidenceExportResult> {
  if (input === undefined || input === null) throw new Error("evidence:export needs a request");
  const request = membersOf(input);
  const boardFolderPath = textOrAbsent(request.boardFolderPath) ?? "";
  const verifyAttestation = boardFolderPath
    ? await attestLanes(boardFolderPath, request.lanes)
    : undefined;
  const result = await buildEvidencePack({
    projectId: textOrAbsent(request.projectId) ?? "",
    projectName: textOrAbsent(request.projectName) ?? "",
    projectKind: textOrAbsent(request.projectKind) ?? "",
    boardFolderPath,
    outputDir: textOrAbsent(request.outputDir) ?? downloadsFolder(facts),
    corvaneVersion: facts.version,
    verifyAttestation,
  });
  return {
    ...result,
    source: "local-evidence-pack",
    platformFallbackReason: "no-tavrin-project",
    ...(verifyAttestation && { chainValid: verifyAttestation.chainValid }),
  };
}

const MAX_LANES = 50;

async function attestLanes(board: string, listed: unknown): Promise<VerifyAttestation> {
  const lanes = objectsIn(listed)
    .flatMap(({ agentId, taskId }) =>
      typeof agentId === "string" && typeof taskId === "string" ? [{ agentId, taskId }] : [],
    )
    .slice(0, MAX_LANES);
  const attestation = await computeVerifyAttestation(board, lanes);
  const truncatedLaneCount = Array.isArray(listed) ? listed.length - lanes.length : 0;
  return truncatedLaneCount > 0 ? { ...attestation, truncatedLaneCount } : attestation;
}

/** A bare Linux system names none. */
function downloadsFolder(facts: ExportDependencies["facts"]): string {
  try {
    return facts.folder("downloads");
  } catch {
    return path.join(facts.folder("home"), "Downloads");
  }
}
