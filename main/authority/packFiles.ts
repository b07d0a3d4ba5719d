/** Where evidence packs are saved, whoever made them. */
import path from "node:path";
import { sweepAbandonedFiles } from "../platform/abandonedFiles.js";
import { pathPresent, placeNewFile } from "../platform/wholeFiles.js";

/**
 * A separate file with what the record showed when the pack was saved. The pack itself can't be
 * changed.
 */
export function attestationPathOf(packPath: string): string {
  return `${packPath}.verify-attestation.json`;
}

const UNFINISHED_PACK =
  /^(?:corvane-evidence-.+|release-pack|.+\.verify-attestation\.json)\.tmp-(\d+)-[0-9a-f]{8}$/;

/** Removes partial files that an interrupted export left. */
export async function sweepUnfinishedPacks(folder: string): Promise<void> {
  await sweepAbandonedFiles(folder, UNFINISHED_PACK);
}

/** Moves a finished pack to the first free name in its folder, and returns the path. */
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
    // The statement about an earlier pack must not be mistaken for one about this pack.
    if (await pathPresent(attestationPathOf(target))) continue;
    if (await placeNewFile(finished, target)) return target;
  }
}
