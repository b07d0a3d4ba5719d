/** Where packs lie, whoever made them. */
import path from "node:path";
import { sweepAbandonedFiles } from "../platform/abandonedFiles.js";
import { pathPresent, placeNewFile } from "../platform/wholeFiles.js";

/** What the record showed when a pack was saved that can't be changed any more. */
export function attestationPathOf(packPath: string): string {
  return `${packPath}.verify-attestation.json`;
}

const UNFINISHED_PACK =
  /^(?:corvane-evidence-.+|release-pack|.+\.verify-attestation\.json)\.tmp-(\d+)-[0-9a-f]{8}$/;

/** Removes what an export left that was ended half-way. */
export async function sweepUnfinishedPacks(folder: string): Promise<void> {
  await sweepAbandonedFiles(folder, UNFINISHED_PACK);
}

/** Gives a finished pack the first free name of its folder, and answers its path. */
export async function placePack(
  finished: string,
  folder: string,
  filename: string,
): Promise<string> {
  const [ending = ""] = /(\.tar)?\.[^.]*$/.exec(filename) ?? [];
  const stem = filename.slice(0, filename.length - ending.length);
  for (let copy = 1; ; copy++) {
    const name = copy === 1 ? filename : `${stem} (${copy})${ending}`;
    const target = path.join(folder, name);
    // An earlier pack's statement must not pass for one about this pack.
    if (await pathPresent(attestationPathOf(target))) continue;
    if (await placeNewFile(finished, target)) return target;
  }
}
