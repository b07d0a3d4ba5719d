/*
 * Wraps the run of a check, so that a result with a verdict also tells about used servers, CMake
 * builds elsewhere and empty submodules.
 */
import type { CheckResult } from "../../../common/verify/verification.js";
import { emptySubmodules } from "../../copies/emptySubmodules.js";
import { realOrResolved } from "../../platform/paths.js";
import { withUsedPorts } from "../../platform/usedPorts.js";
import { otherFoldersThan } from "../../repository/copyPlaces.js";
import {
  buildsElsewhereNote,
  caveatHint,
  emptySubmodulesNote,
  usedServerNote,
} from "../checkTexts.js";
import { fetchSubmodules } from "../missing/missingTools.js";
import { buildsElsewhere } from "./cmakeBuild.js";

/**
 * Runs a check in a copy, and adds what it may have judged in place of this work, or without. Nobody can
 * tell whether it did, so its verdict stays.
 */
export async function withCopyNotes(
  folder: string,
  run: () => Promise<CheckResult>,
): Promise<CheckResult> {
  const copy = realOrResolved(folder);
  const { result, ports } = await withUsedPorts(await otherFoldersThan(copy), run);
  const { kind, inputNotes = [] } = result;
  if (kind !== "pass" && kind !== "fail") return result;
  const elsewhere = ports.length > 0 ? [usedServerNote(ports)] : [];
  const lacking: string[] = [];
  // Only a pass is followed by these two lookups. A failed check gets just the note about ports.
  if (kind === "pass") {
    const builds = await buildsElsewhere(copy);
    if (builds.length > 0) elsewhere.push(buildsElsewhereNote(builds));
    const empty = await emptySubmodules(copy);
    if (empty.length > 0) lacking.push(emptySubmodulesNote(empty, fetchSubmodules(copy)));
  }
  const notes = [...inputNotes, ...elsewhere, ...lacking];
  const [note] = elsewhere;
  // A hint that the result already has wins. Otherwise the first note in `elsewhere` becomes the
  // hint, so ports go before builds. Submodules alone give a note but no hint.
  const hint = result.hint ?? (note && caveatHint(kind, note));
  // Both keys are left out when there is nothing to say, instead of being set to undefined.
  return { ...result, ...(notes.length > 0 && { inputNotes: notes }), ...(hint && { hint }) };
}
