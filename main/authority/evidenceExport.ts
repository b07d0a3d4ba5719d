/*
 * Runs one evidence export from the request to a file on disk. The board's lanes are attested
 * first because both outcomes need the result: a hosted pack gets it as a file beside it, while a
 * local pack is given it during the build. Leftovers in the output folder are swept before a new
 * pack is written. When the hosted path answers with a failure, that isn't an error here: its
 * message becomes the reason for the fallback in the local result.
 */
import path from "node:path";
import type { EvidenceExportResult } from "../../common/authority/evidencePack.js";
import {
  membersOf,
  objectsIn,
  prettyJson,
  textOrAbsent,
  textOrEmpty,
} from "../../common/lib/json.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import type { Account } from "../account/accountState.js";
import { getOperatorJwtWithRefresh, withAuthRefreshRetry } from "../account/tokenRefresh.js";
import {
  computeVerifyAttestation,
  type VerifyAttestation,
} from "../board/acceptance/verifyAttestation.js";
import { hostedDependencies } from "../hosted/hostedDependencies.js";
import type { AppFacts } from "../platform/desktop.js";
import { createWholeFile } from "../platform/wholeFiles.js";
import { buildEvidencePack } from "./evidencePack.js";
import { attestationPathOf, sweepUnfinishedPacks } from "./packFiles.js";
import { type FetchedReleasePack, fetchReleasePack } from "./releasePackFetch.js";
import { ownerOf, resolveTavrinProjectId } from "./writeThroughMapping.js";

export interface ExportDependencies {
  facts: Pick<AppFacts, "version" | "folder">;
  dataFolder: string;
  account: Account;
}

/**
 * Saves the hosted service's own pack of a project or, if there is none, builds one here. What the
 * record shows is read here and never taken from the page.
 */
export async function exportEvidence(
  input: unknown,
  dependencies: ExportDependencies,
): Promise<EvidenceExportResult> {
  // Only a missing request throws here. Missing members become empty texts, which the local build
  // answers with a reason of its own.
  if (input === undefined || input === null) throw new Error("evidence:export needs a request");
  const request = membersOf(input);
  const { facts } = dependencies;
  const projectId = textOrEmpty(request.projectId);
  const boardFolderPath = textOrEmpty(request.boardFolderPath);
  const outputDir = textOrAbsent(request.outputDir) ?? downloadsFolder(facts);
  const verifyAttestation = boardFolderPath
    ? await attestLanes(boardFolderPath, request.lanes)
    : undefined;
  // This is undefined without a board and false when the chain hasn't begun. Spreading either adds
  // nothing, so chainValid is then absent, which is different from a chain that was found broken.
  const standing = verifyAttestation &&
    !verifyAttestation.chainNotBegun && { chainValid: verifyAttestation.chainValid };

  // A relative folder would be resolved against the process's working folder, so nothing is swept
  // there.
  if (path.isAbsolute(outputDir)) await sweepUnfinishedPacks(outputDir);
  const hosted = await exportHostedPack(projectId, outputDir, dependencies);
  if (hosted.ok) {
    if (verifyAttestation) await attestBeside(hosted.path, verifyAttestation);
    return { ...hosted, source: "platform-release-pack", ...standing };
  }
  const local = await buildEvidencePack({
    projectId,
    projectName: withoutSecrets(textOrEmpty(request.projectName)),
    projectKind: textOrEmpty(request.projectKind),
    boardFolderPath,
    outputDir,
    corvaneVersion: facts.version,
    verifyAttestation,
  });
  const platformFallbackReason = hosted.message;
  return { ...local, source: "local-evidence-pack", platformFallbackReason, ...standing };
}

async function exportHostedPack(
  cvProjectId: string,
  outputDir: string,
  { account, dataFolder }: ExportDependencies,
): Promise<FetchedReleasePack | { ok: false; message: string }> {
  // Failing to get a token doesn't end the export. The project is then looked up without an owner,
  // and if none is found the local pack is built.
  const token = await getOperatorJwtWithRefresh(account).catch(() => null);
  const owner = token === null ? undefined : ownerOf(token);
  const projectId = await resolveTavrinProjectId(cvProjectId, dataFolder, owner);
  if (projectId === null) return { ok: false, message: "no-tavrin-project" };
  // Such a request is refused below, with the reason.
  if (!path.isAbsolute(outputDir)) return { ok: false, message: "no folder to save it in" };
  const dependencies = hostedDependencies(account);
  // The fetch is handed over as a function so that it can be run again after the sign-in has been
  // refreshed.
  return await withAuthRefreshRetry(account, () =>
    fetchReleasePack({ projectId, outputDir }, dependencies),
  );
}

/**
 * The pack itself must stay as it was sealed, so this goes into a separate file. The pack is saved
 * even if this fails.
 */
async function attestBeside(packPath: string, attestation: VerifyAttestation): Promise<void> {
  const text = prettyJson(attestation);
  // The error is dropped on purpose, since the pack beside it is already complete.
  await createWholeFile(attestationPathOf(packPath), text).catch(() => false);
}

const MAX_LANES = 50;

/**
 * Entries without a text for both ids are dropped before the cut, so they don't use up any of the
 * 50 places.
 */
async function attestLanes(board: string, listed: unknown): Promise<VerifyAttestation> {
  const lanes = objectsIn(listed)
    .flatMap(({ agentId, taskId }) =>
      typeof agentId === "string" && typeof taskId === "string" ? [{ agentId, taskId }] : [],
    )
    .slice(0, MAX_LANES);
  const attestation = await computeVerifyAttestation(board, lanes);
  // This counts dropped entries as well as those over the limit. Of 60 listed lanes with 5
  // unusable, 55 remain and 50 are checked, so 10 are reported.
  const truncatedLaneCount = Array.isArray(listed) ? listed.length - lanes.length : 0;
  return truncatedLaneCount > 0 ? { ...attestation, truncatedLaneCount } : attestation;
}

/** A minimal Linux system may not name a downloads folder. */
function downloadsFolder(facts: ExportDependencies["facts"]): string {
  // The lookup throws when the system has no such folder, so the fallback has to be in the catch.
  try {
    return facts.folder("downloads");
  } catch {
    return path.join(facts.folder("home"), "Downloads");
  }
}
