export const ACCESS_KINDS = [
  "board",
  "repo",
  "cloud",
  "browser",
  "evidence",
  "auth",
  "custom",
] as const;
type AccessKind = (typeof ACCESS_KINDS)[number];

/**
 * A place, tool or rule that all agents of a board share. It is there to be read: nothing follows
 * its path or runs its command. The file keeps this order.
 */
export interface AccessEntry {
  id: string;
  name: string;
  kind: AccessKind;
  /** A short label. */
  status: string;
  description: string;
  path?: string;
  /** For the operator, to look at the entry. */
  command?: string;
  notes?: string;
  owner?: string;
}

export type AccessProfile = AccessEntry;

export interface SaveAccessProfileRequest {
  boardFolderPath: string;
  entry: Partial<AccessEntry>;
}

export interface SaveAccessProfileResult {
  entry: AccessProfile;
  registryPath: string;
  eventPath: string;
}
