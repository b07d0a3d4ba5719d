/*
 * Runs a check inside `withUsedPorts`, then builds notes from the ports it hands back and, after a
 * pass, from the copy's empty submodules and CMake builds. The notes join those that the result
 * already had, and its `kind` is never changed.
 */
import type { CheckResult } from "../../common/verify/verification.js";
import { emptySubmodules } from "../copies/emptySubmodules.js";
import { realOrResolved } from "../platform/paths.js";
import { withUsedPorts } from "../platform/usedPorts.js";
import { otherFoldersThan } from "../repository/copyPlaces.js";
import {
  buildsElsewhereNote,
  emptySubmodulesNote,
  usedServerHint,
  usedServerNote,
} from "./checkTexts.js";
import { buildsElsewhere } from "./cmakeBuild.js";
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
  const { result, ports } = await withUsedPorts(await otherFoldersThan(copy), run);
  const { name, kind, inputNotes = [] } = result;
  // Any other kind goes back as it came, even if ports were found.
  if (kind !== "pass" && kind !== "fail") return result;
  const used = ports.length > 0 ? [usedServerNote(name, ports)] : [];
  // After a failure this list and `builds` stay empty, so neither adds a note.
  const empty = kind === "pass" ? await emptySubmodules(copy) : [];
  const lacking = empty.length > 0 ? [emptySubmodulesNote(empty, fetchSubmodules(copy))] : [];
  const builds = kind === "pass" ? await buildsElsewhere(copy) : [];
  const notes = [
    ...inputNotes,
    ...used,
    ...lacking,
    ...(builds.length > 0 ? [buildsElsewhereNote(name, builds)] : []),
  ];
  // A hint from the check itself wins. `used` holds one note at most, so `[0]` gives its hint or
  // undefined.
  const hint = result.hint ?? (kind === "fail" ? used.map(usedServerHint)[0] : undefined);
  return { ...result, ...(notes.length > 0 && { inputNotes: notes }), ...(hint && { hint }) };
}
