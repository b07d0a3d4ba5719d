import { isUtf8 } from "node:buffer";
import { realpath } from "node:fs/promises";
import path from "node:path";
import type { ReturnReportResult } from "../../../common/board/packet/returns.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { isJsonObject } from "../../../common/lib/json.js";
import { requireString } from "../../../common/lib/signalText.js";
import { foreignTextOf } from "../../platform/foreignText.js";
import { isPathInside } from "../../platform/paths.js";
import { openRegularFile } from "../../platform/regularFiles.js";

/** How much of a report is read at most, in bytes. */
const RETURN_REPORT_READ_CAP = 65_536;

/**
 * Reads the beginning of the report that a return names. Agents choose the path, so only files
 * below the board or the task's own source are read. Never rejects, because a return can be judged
 * without its report.
 */
export async function readReturnReportBody(request: unknown): Promise<ReturnReportResult> {
  try {
    if (!isJsonObject(request)) throw new Error("input object required");
    const boardFolderPath = requireString(request.boardFolderPath, "boardFolderPath");
    const reportPath = requireString(request.reportPath, "reportPath");
    if (!path.isAbsolute(boardFolderPath)) throw new Error("boardFolderPath must be absolute");
    const { missionSourceRoot } = request;
    const roots = [boardFolderPath];
    if (typeof missionSourceRoot === "string" && path.isAbsolute(missionSourceRoot)) {
      roots.push(missionSourceRoot);
    }
    const candidates = path.isAbsolute(reportPath)
      ? [path.resolve(reportPath)]
      : roots.map((root) => path.join(root, reportPath));
    for (const candidate of candidates) {
      const report = await readBelow(roots, candidate).catch(() => undefined);
      if (report) return { ok: true, path: candidate, ...report };
    }
  } catch (error) {
    return { ok: false, error: errorMessageOf(error) };
  }
  return {
    ok: false,
    error:
      "report path does not resolve to a readable file under the board folder or mission source root",
  };
}

/** Whether a path lies below the root. Compares the paths only and reads no file. */
function isUnderRoot(root: string, target: string): boolean {
  return isPathInside(path.resolve(target), path.resolve(root), {
    self: false,
    dottedNames: false,
  });
}

async function readBelow(
  roots: string[],
  candidate: string,
): Promise<{ body: string; truncated: boolean } | undefined> {
  for (const root of roots) {
    if (!isUnderRoot(root, candidate)) continue;
    // A link on the board must not give access to other files of this computer.
    const file = await realpath(candidate);
    if (isUnderRoot(await realpath(root), file)) return readBeginning(file);
  }
  return undefined;
}

async function readBeginning(
  file: string,
): Promise<{ body: string; truncated: boolean } | undefined> {
  const handle = await openRegularFile(file);
  try {
    const status = await handle.stat();
    if (!status.isFile()) return undefined;
    const bytes = Buffer.alloc(Math.min(status.size, RETURN_REPORT_READ_CAP));
    let length = 0;
    while (length < bytes.length) {
      const { bytesRead } = await handle.read(bytes, length, bytes.length - length, length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    const read = bytes.subarray(0, length);
    const body = read.includes(0) ? foreignTextOf(read) : read.toString();
    // A picture, for example. A text can have zero bytes too, as `git diff -z` writes them.
    if (body.includes("\0") && !isUtf8(read)) return undefined;
    return { body, truncated: status.size > RETURN_REPORT_READ_CAP };
  } finally {
    await handle.close();
  }
}
