/*
 * Keeps the links between a board's tasks and their evidence in a sidecar file, and distrusts what
 * it finds there. Loading judges each entry by itself, so a malformed one is left out and named in
 * the log while its neighbours stay. The readers build new objects from the fields they know,
 * which is why extra fields don't come through. Saving hands the document on without looking at
 * its entries.
 */
import type { SidecarSaveResult } from "../../common/board/boardRecord.js";
import {
  BUNDLE_SCOPES,
  type DispatchVerdict,
  SCREENING_ACTIONS,
  type WendrelDispatchLink,
  type WendrelLinksDocument,
  type WendrelSignalLink,
} from "../../common/board/evidenceLinks.js";
import {
  isFiniteNumber,
  isJsonObject,
  isNonEmptyText,
  isTextOrNull,
  type JsonValue,
} from "../../common/lib/json.js";
import {
  loadSidecar,
  logDroppedEntries,
  type Sidecar,
  saveSidecar,
  sidecarPath,
} from "./sidecarFile.js";

/**
 * Which dispatches and returns are linked to evidence. Contains only public data, never a token.
 */
const LINKS_SIDECAR: Sidecar = {
  fileName: "wendrel-links.json",
  label: "[wendrel] links sidecar",
  // Version 1 had no verdicts.
  versions: [1, 2],
};

export function wendrelLinksPath(boardFolderPath: string): string {
  return sidecarPath(boardFolderPath, LINKS_SIDECAR);
}

export async function loadWendrelLinks(
  boardFolderPath: string,
): Promise<WendrelLinksDocument | null> {
  const document = await loadSidecar(LINKS_SIDECAR, boardFolderPath);
  if (!document) return null;
  const dropped: string[] = [];
  // Runs one reader over one map. The three calls below share `dropped`, where a rejected entry is
  // noted by map and task, such as `injectionLinks[TASK-2]`.
  const entriesOf = <Entry>(map: string, read: (stored: JsonValue) => Entry | undefined) => {
    const stored = document[map];
    const entries: [taskId: string, entry: Entry][] = [];
    // A map that is missing, as verdicts are in version 1, counts as empty and isn't reported as
    // dropped.
    for (const [taskId, value] of Object.entries(isJsonObject(stored) ? stored : {})) {
      const entry = value === undefined ? undefined : read(value);
      if (entry) entries.push([taskId, entry]);
      else dropped.push(`${map}[${taskId}]`);
    }
    return Object.fromEntries(entries);
  };
  // The result has the current shape whatever version was stored, so callers handle only one.
  const links: WendrelLinksDocument = {
    version: 2,
    injectionLinks: entriesOf("injectionLinks", dispatchLinkOf),
    signalLinks: entriesOf("signalLinks", signalLinkOf),
    dispatchVerdicts: entriesOf("dispatchVerdicts", verdictOf),
  };
  // Must follow all three maps, since each may still add to the list.
  logDroppedEntries(LINKS_SIDECAR, boardFolderPath, dropped);
  return links;
}

export function saveWendrelLinks(
  boardFolderPath: unknown,
  document: unknown,
): Promise<SidecarSaveResult> {
  return saveSidecar(LINKS_SIDECAR, boardFolderPath, async () => document);
}

function dispatchLinkOf(stored: JsonValue): WendrelDispatchLink | undefined {
  if (!isJsonObject(stored)) return undefined;
  const { injectionId, bundleHash, recordCount, assembledAt } = stored;
  // Taking the value from the known list also narrows its type; a scope such as `year` finds
  // nothing and rejects the link.
  const scope = BUNDLE_SCOPES.find((known) => known === stored.scope);
  if (!isNonEmptyText(injectionId) || !isNonEmptyText(bundleHash) || !scope) return undefined;
  if (!isFiniteNumber(recordCount) || !isNonEmptyText(assembledAt)) return undefined;
  return { injectionId, bundleHash, scope, recordCount, assembledAt };
}

/**
 * The compiler refuses a name that the type lacks, but doesn't notice one missing here. A field
 * added to the type must be added to this list too, or loaded links lack it despite the cast
 * below.
 */
const SIGNAL_LINK_FIELDS = [
  "boundInjectionId",
  "originalInjectionId",
  "responseHash",
  "keyId",
  "boundAt",
  "tenantId",
  "projectId",
  "bundleHash",
  "agentName",
  "injectedAt",
  "responseRecordedAt",
  "signature",
] as const satisfies readonly (keyof WendrelSignalLink)[];

/**
 * All or nothing: a single absent or empty field, such as a signature of "", rejects the link.
 */
function signalLinkOf(stored: JsonValue): WendrelSignalLink | undefined {
  if (!isJsonObject(stored)) return undefined;
  const fields = SIGNAL_LINK_FIELDS.map((name) => [name, stored[name]] as const);
  if (!fields.every(([, value]) => isNonEmptyText(value))) return undefined;
  // The check above has shown that every field is a string.
  return Object.fromEntries(fields) as unknown as WendrelSignalLink;
}

function verdictOf(stored: JsonValue): DispatchVerdict | undefined {
  if (!isJsonObject(stored)) return undefined;
  const { blocked, reason, trustScore, trustReasoning, requestId, checkedAt, truncated } = stored;
  const action = SCREENING_ACTIONS.find((known) => known === stored.action);
  // Without a list of modules, the one undefined makes the length check below fail (0 < 1). An
  // empty list passes it (0 < 0 is false), so a verdict may have no modules.
  const modules = Array.isArray(stored.modules) ? stored.modules.map(moduleOf) : [undefined];
  const allModules = modules.filter((module) => module !== undefined);
  if (
    !action ||
    typeof blocked !== "boolean" ||
    !isTextOrNull(reason) ||
    !isFiniteNumber(trustScore) ||
    !isTextOrNull(trustReasoning) ||
    allModules.length < modules.length ||
    typeof requestId !== "string" ||
    !isNonEmptyText(checkedAt) ||
    typeof truncated !== "boolean"
  ) {
    return undefined;
  }
  return {
    action,
    blocked,
    reason,
    trustScore,
    trustReasoning,
    modules: allModules,
    requestId,
    checkedAt,
    truncated,
  };
}

/**
 * One module that fails here costs the whole verdict, so no verdict is shown with part of its
 * modules. `status` may be any string.
 */
function moduleOf(stored: JsonValue): DispatchVerdict["modules"][number] | undefined {
  if (!isJsonObject(stored)) return undefined;
  const { module, status, riskScore } = stored;
  if (!isNonEmptyText(module) || typeof status !== "string" || !isFiniteNumber(riskScore)) {
    return undefined;
  }
  return { module, status, riskScore };
}
