import type { Stats } from "node:fs";
import { chmod, lstat, stat } from "node:fs/promises";
import path from "node:path";
import { repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import { isMissing } from "../platform/heldFiles.js";
import { AgentBridgeError } from "./agentBridgeError.js";
import { repositoryOfCopy } from "./copyPlaces.js";
import { topFolder } from "./git/topFolder.js";

/**
 * Refuses a copy where another account could have put its own files, which checks and agents would
 * then run as the operator. In a folder that is open to all, others can make the folder of copies
 * first. So only accounts that can change the repository itself may write there. The copy needn't
 * exist yet. On Windows, nothing is refused.
 */
export async function assertCopyIsClosed(copy: string): Promise<void> {
  const account = process.getuid?.();
  if (account === undefined || repositoryBesideCopy(copy) === null) return;
  const found = await repositoryOfCopy(copy);
  const repository = found === null ? undefined : await orAbsent(stat(found));
  const owners = new Set([account, ROOT]);
  for (const place of [path.dirname(copy), copy]) {
    const entry = await orAbsent(lstat(place));
    // An own link can lead to a drive that isn't connected.
    const folder = entry?.isSymbolicLink() ? await orAbsent(stat(place)) : entry;
    for (const owner of [entry?.uid, folder?.uid]) {
      if (owner === undefined || owners.has(owner)) continue;
      // Git itself refuses another account's repository, unless the operator has allowed it.
      const isTrusted = found && owner === repository?.uid && (await topFolder(found)).ok;
      if (!isTrusted) throw refusal(place);
      owners.add(owner);
    }
    const surplus = folder ? surplusRights(folder, repository) : 0;
    if (!folder || surplus === 0) continue;
    if (folder.uid !== account) throw refusal(place);
    // Some drives give everybody all rights, and can't change that.
    await chmod(place, folder.mode & 0o7777 & ~surplus).catch(() => {});
  }
}

const ROOT = 0;
const GROUP_WRITES = 0o020;
const OTHERS_WRITE = 0o002;

/**
 * The rights to write in a folder that go beyond those in the repository. Many systems let the group
 * write everywhere, because each user has a group of his own.
 */
function surplusRights(folder: Stats, repository: Stats | undefined): number {
  const shared = repository?.mode ?? 0;
  const isOpen = (shared & OTHERS_WRITE) !== 0;
  const isSharedWithGroup = (shared & GROUP_WRITES) !== 0 && folder.gid === repository?.gid;
  const allowed = isOpen ? GROUP_WRITES | OTHERS_WRITE : isSharedWithGroup ? GROUP_WRITES : 0;
  return folder.mode & (GROUP_WRITES | OTHERS_WRITE) & ~allowed;
}

async function orAbsent(status: Promise<Stats>): Promise<Stats | undefined> {
  return await status.catch((error) => {
    if (isMissing(error)) return undefined;
    throw error;
  });
}

function refusal(place: string): AgentBridgeError {
  return new AgentBridgeError(
    `another account can write to ${place}, so what runs there as you could be its programs. Have that folder removed, or move the repository to a folder of your own, then try again.`,
  );
}
