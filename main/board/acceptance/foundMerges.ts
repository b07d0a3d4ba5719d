import path from "node:path";
import { membersOf, textOrAbsent, textsIn } from "../../../common/lib/json.js";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import { readProfileFile, writeProfileFile } from "../../platform/profileFiles.js";
import { forgetDerived } from "../../record/walkMemory.js";

/**
 * The record names only the merges that Ostrand made. Those that the operator made by hand are found
 * once and noted in the data folder, because git forgets what would prove them. Each stands under the
 * hash of the record that the merged work was about, which names board, task and accept.
 */

/** Undefined in a process that keeps no such file. What is found there counts until it ends. */
let file: string | undefined;
/** When each was found. Earlier versions didn't note it. */
let found = new Map<string, string | undefined>();
let isSaved = true;
const changes = createKeyedQueue();

export async function keepFoundMerges(dataFolder: string): Promise<void> {
  file = path.join(dataFolder, "found-merges.json");
  found = new Map();
  await readMerges(file);
}

async function readMerges(file: string): Promise<void> {
  const { merges, times } = (await readProfileFile(file)) ?? {};
  for (const merge of textsIn(merges)) {
    found.set(merge, textOrAbsent(membersOf(times)[merge]) ?? found.get(merge));
  }
  forgetDerived();
}

export function isFoundMerge(chainHash: string): boolean {
  return found.has(chainHash);
}

export function foundMergeTime(chainHash: string): string | undefined {
  return found.get(chainHash);
}

/** This is for good: nobody looks for that work again. */
export async function noteFoundMerge(chainHash: string): Promise<void> {
  found.set(chainHash, new Date().toISOString());
  isSaved = false;
  forgetDerived();
  await changes.run("file", async () => {
    // Many are found at once when a board is first opened, and one write holds all of them.
    if (file === undefined || isSaved) return;
    isSaved = true;
    // At the start, another program may have held the file.
    await readMerges(file);
    await writeProfileFile(file, { merges: [...found.keys()], times: Object.fromEntries(found) });
  });
}
