import path from "node:path";
import type { CheckResult } from "../../common/verify/verification.js";
import { emptySubmodules } from "../copies/emptySubmodules.js";
import { isPathInside, realOrResolved } from "../platform/paths.js";
import { withUsedPorts } from "../platform/usedPorts.js";
import { repositoryOfCopy } from "../repository/copyPlaces.js";
import { emptySubmodulesNote, usedServerHint, usedServerNote } from "./checkTexts.js";
import { fetchSubmodules } from "./missingTools.js";

/**
 * Runs a check in a copy, and adds what it may have judged in place of this work, or without. Nobody can
 * tell whether it did, so its verdict stays.
 */
export async function withCopyNotes(
  folder: string,
  run: () => Promise<CheckResult>,
): Promise<CheckResult> {
  const copy = realOrResolved(folder);
  const repository = await repositoryOfCopy(copy);
  const others = repository === null ? [] : [realOrResolved(repository), path.dirname(copy)];
  const isOthers = (place: string) =>
    !isPathInside(place, copy) && others.some((other) => isPathInside(place, other));
  const { result, ports } = await withUsedPorts(isOthers, run);
  const { name, kind, inputNotes = [] } = result;
  if (kind !== "pass" && kind !== "fail") return result;
  const used = ports.length > 0 ? [usedServerNote(name, ports)] : [];
  const empty = kind === "pass" ? await emptySubmodules(copy) : [];
  const lacking = empty.length > 0 ? [emptySubmodulesNote(empty, fetchSubmodules(copy))] : [];
  const notes = [...inputNotes, ...used, ...lacking];
  const hint = result.hint ?? (kind === "fail" ? used.map(usedServerHint)[0] : undefined);
  return { ...result, ...(notes.length > 0 && { inputNotes: notes }), ...(hint && { hint }) };
}
