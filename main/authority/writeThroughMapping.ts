/**
 * Remembers which project in the hosted ledger belongs to a project on this machine, and which
 * account created it. A lost entry only costs another lookup, so errors are ignored.
 */
import path from "node:path";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import {
  isJsonObject,
  type JsonObject,
  nonEmptyTextOrNull,
  parseJsonOrThrow,
  prettyJson,
} from "../../common/lib/json.js";
import { decodeJwtClaims } from "../account/sessionTokens.js";
import { readBytes, writeFileAtomic } from "../platform/wholeFiles.js";

const TAVRIN_WRITE_THROUGH_FILENAME = "tavrin-write-through.json";

/** Members stand in the order in which they are written. */
export interface WriteThroughEntry {
  tavrinProjectId: string;
  memberId: string | null;
  projectName: string;
  principalRef: string | null;
  tenantId: string | null;
}

/** By the id of the project on this machine. */
type WriteThroughMapping = Map<string, WriteThroughEntry>;

export type LedgerOwner = Pick<WriteThroughEntry, "principalRef" | "tenantId">;

/**
 * A token whose claims can't be decoded gives null for both members. Such an owner counts as
 * unknown and never conflicts with an entry.
 */
export function ownerOf(token: string): LedgerOwner {
  const { sub, user_id, tenant_id } = decodeJwtClaims(token) ?? {};
  return {
    principalRef: nonEmptyTextOrNull(sub) ?? nonEmptyTextOrNull(user_id),
    tenantId: nonEmptyTextOrNull(tenant_id),
  };
}

/** The hosted project, unless another account created it. */
export async function resolveTavrinProjectId(
  cvProjectId: string,
  dataFolder: string,
  owner?: LedgerOwner,
): Promise<string | null> {
  const entry = (await loadWriteThroughMapping(dataFolder)).get(cvProjectId);
  // Null stands both for no entry and for an entry of another account; callers can't tell them
  // apart. Without `owner`, the entry counts whoever created it.
  if (!entry || (owner && isOfAnotherOwner(entry, owner))) return null;
  return entry.tavrinProjectId;
}

/** Values that are unknown on either side aren't compared. */
export function isOfAnotherOwner(entry: LedgerOwner, owner: LedgerOwner): boolean {
  // One known difference is enough. An entry with principal `u-1` and no tenant fits the owner
  // `u-1` in tenant `t-9`, but not the owner `u-2`.
  const differs = (a: string | null, b: string | null) => a !== null && b !== null && a !== b;
  return differs(entry.principalRef, owner.principalRef) || differs(entry.tenantId, owner.tenantId);
}

/**
 * Read and parse errors end in a warning and an empty map, not in a rejection. Each call reads the
 * file again and returns a new map, so changes to it last only once `saveWriteThroughMapping` has
 * written them.
 */
export async function loadWriteThroughMapping(dataFolder: string): Promise<WriteThroughMapping> {
  const file = tavrinWriteThroughPath(dataFolder);
  const startFresh = (problem: string): WriteThroughMapping => {
    console.warn(`[tavrin-write-through] mapping ${problem} — starting fresh`);
    return new Map();
  };
  let text: string | undefined;
  try {
    text = (await readBytes(file))?.toString();
  } catch (error) {
    return startFresh(`unreadable (${file}): ${errorMessageOf(error)}`);
  }
  // This case gives no warning. An empty file isn't meant here: its text is "", which goes on to
  // the parser.
  if (text === undefined) return new Map();
  let stored: unknown;
  try {
    stored = parseJsonOrThrow(text);
  } catch (error) {
    return startFresh(`corrupt JSON (${file}): ${errorMessageOf(error)}`);
  }
  // The version must be the number 1; the text "1" is refused too.
  if (!isJsonObject(stored) || stored.version !== 1) {
    return startFresh(`has unsupported shape/version (${file}); expected version 1`);
  }
  const { byCvProjectId } = stored;
  // A `byCvProjectId` that is absent or no object counts as having no entries, without a warning.
  const entries = Object.entries(isJsonObject(byCvProjectId) ? byCvProjectId : {});
  const mapping: WriteThroughMapping = new Map();
  const dropped: string[] = [];
  // Entries are judged one by one, so a bad one doesn't cost the others. The ids of those dropped
  // are gathered for a single warning.
  for (const [id, value] of entries) {
    const entry = isJsonObject(value) ? entryOf(value) : undefined;
    if (entry) mapping.set(id, entry);
    else dropped.push(id);
  }
  if (dropped.length > 0) {
    const noun = dropped.length === 1 ? "entry" : "entries";
    const ids = dropped.join(", ");
    console.warn(
      `[tavrin-write-through] mapping (${file}) dropped ${dropped.length} invalid ${noun}: ${ids}`,
    );
  }
  return mapping;
}

function entryOf({
  tavrinProjectId,
  memberId,
  projectName,
  principalRef,
  tenantId,
}: JsonObject): WriteThroughEntry | undefined {
  const [project, name, member] = [tavrinProjectId, projectName, memberId].map(nonEmptyTextOrNull);
  // An entry needs a project id and a name. Its `memberId` may be null only if null was stored: an
  // absent, empty or numeric one drops the entry. The principal and the tenant are treated more
  // mildly, and become null when they are unusable.
  if (!project || !name || (!member && memberId !== null)) return undefined;
  return {
    tavrinProjectId: project,
    memberId: member ?? null,
    projectName: name,
    principalRef: nonEmptyTextOrNull(principalRef),
    tenantId: nonEmptyTextOrNull(tenantId),
  };
}

/**
 * Replaces the whole file with this map, so entries that loading dropped are gone after the next
 * save. A failed write is only warned about, and the caller isn't told.
 */
export async function saveWriteThroughMapping(
  dataFolder: string,
  mapping: WriteThroughMapping,
): Promise<void> {
  const file = tavrinWriteThroughPath(dataFolder);
  const document = { version: 1, byCvProjectId: Object.fromEntries(mapping) };
  try {
    await writeFileAtomic(file, prettyJson(document));
  } catch (error) {
    const reason = errorMessageOf(error);
    console.warn(`[tavrin-write-through] mapping save failed (${file}): ${reason}`);
  }
}

export function tavrinWriteThroughPath(dataFolder: string): string {
  return path.join(dataFolder, TAVRIN_WRITE_THROUGH_FILENAME);
}
