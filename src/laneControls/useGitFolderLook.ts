import type { GitFolderLook, GitFolderRequest } from "../../common/repository/gitFolderLook.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { type KeyedRead, useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";

/** What the operator's git commands would meet in a folder. They are shown only when that is known. */
export function useGitFolderLook({ folder, branch }: GitFolderRequest): KeyedRead<GitFolderLook> {
  return useKeyedBridgeRead(`${branch ?? ""}\n${folder}`, async () => {
    const found = await getTavrinBridge()?.lookAtGitFolder({ folder, branch });
    if (found === undefined) throw new Error("Ostrand can't look at this folder here.");
    return found;
  });
}
