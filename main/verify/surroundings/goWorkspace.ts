import { existsSync } from "node:fs";
import { copyFile } from "node:fs/promises";
import path from "node:path";
import { selfAndAncestors } from "../../platform/folderOverlap.js";
import { isPathInside } from "../../platform/paths.js";
import { readRegularFile } from "../../platform/regularFiles.js";
import { writeFileAtomic } from "../../platform/wholeFiles.js";

/**
 * Go refuses to work in a folder that the `go.work` above it doesn't list. That file can list the
 * operator's folder, but never a copy. So the copy gets one beside it, which lists it in his folder's place.
 */
export async function goWorkspace(
  repository: string,
  copy: string,
): Promise<Record<string, string>> {
  const above = selfAndAncestors(copy).find((folder) => existsSync(path.join(folder, "go.work")));
  if (above === undefined || above === copy) return {};
  const list = await readRegularFile(path.join(above, "go.work"), "utf8").catch(() => "");
  const lines = list.split("\n").flatMap((line) => {
    const [, bare, quoted] = LISTED.exec(line) ?? [];
    const way = bare ?? quoted;
    if (way === undefined) return [line];
    const place = path.resolve(above, way);
    const isOwn = isPathInside(place, repository);
    const module = isOwn ? path.join(copy, path.relative(repository, place)) : place;
    // Go refuses a list with one that isn't there. He may have committed it later, or not at all.
    if (isOwn && !existsSync(path.join(module, "go.mod"))) return [];
    return [line.replace(LISTED, () => JSON.stringify(module))];
  });
  const own = lines.join("\n");
  if (!own.includes(JSON.stringify(copy).slice(0, -1))) return { GOWORK: "off" };
  const file = `${copy}.work`;
  await copyFile(path.join(above, "go.work.sum"), `${file}.sum`).catch(() => {});
  const isWritten = await writeFileAtomic(file, own).then(
    () => true,
    () => false,
  );
  return { GOWORK: isWritten ? file : "off" };
}

/** The way to another folder in a line of such a file. It begins with a dot, and can be quoted. */
const LISTED = /(?<=^|\s)(?:(\.{1,2}(?:\/\S*)?)(?=\s|$)|["`](\.{1,2}(?:\/[^"`\n]*)?)["`])/;
