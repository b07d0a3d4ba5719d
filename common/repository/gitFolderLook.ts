/** What the operator's git commands would meet in the git folder of an agent's copy. */
export interface GitFolderLook {
  /** Something there would have them write elsewhere, or wait forever. Whole sentences. */
  problem: string | null;
  /** Leads the copy back to the lane's branch, without the word `git`. Null if it is there. */
  leadBack: string | null;
}

export interface GitFolderRequest {
  /** Where the commands will run. */
  folder: string;
  /** The lane's branch, if they commit to it. */
  branch?: string | undefined;
}
