import { mkdtemp, rm } from "node:fs/promises";
import path from "node:path";
import { PRODUCT_NAME } from "../../common/product.js";
import { sweepAbandonedFolders } from "./abandonedFiles.js";
import { makeClosedFolder, userFolder } from "./userFolders.js";

/** A process that was killed leaves these. The number is its process id. */
const WORK_FOLDER = /^(\d+)-/;
let isSwept = false;

/**
 * Gives `work` a folder of its own and deletes it afterwards. It lies in the application's own folder,
 * because agents and other accounts can write to the system's folder for temporary files.
 */
export async function withClosedFolder<T>(work: (folder: string) => Promise<T>): Promise<T> {
  const views = makeClosedFolder(userFolder("data", PRODUCT_NAME), "views");
  if (!isSwept) void sweepAbandonedFolders(views, WORK_FOLDER);
  isSwept = true;
  const folder = await mkdtemp(path.join(views, `${process.pid}-`));
  try {
    return await work(folder);
  } finally {
    // A virus scanner may hold a file for a moment. What remains then is deleted later.
    await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
  }
}
