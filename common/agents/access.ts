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
 * A place, tool or rule that all agents of a board share. It is information only: the console never
 * opens the path or runs the command. Members stand in the order of the file.
 */
export interface AccessEntry {
  id: string;
  name: string;
  kind: AccessKind;
  /** A short label, chosen by the operator. */
  status: string;
  description: string;
  path?: string;
  /** A command with which the operator can inspect the entry. */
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
