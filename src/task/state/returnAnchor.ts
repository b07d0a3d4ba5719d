const ANCHOR_FIELDS = [
  "returnAnchor",
  "boardFolderPath",
  "workspacePath",
  "packetPath",
  "dispatchId",
  "sourceIdentity",
] as const;

/**
 * Identifies the return that an action on a lane belongs to. After another return, the action no
 * longer counts.
 */
export type ReturnAnchorEntry = Readonly<Record<(typeof ANCHOR_FIELDS)[number], string>>;

export function returnAnchorMatches(
  entry: ReturnAnchorEntry | null | undefined,
  query: { readonly [Field in keyof ReturnAnchorEntry]?: string | null },
): boolean {
  return ANCHOR_FIELDS.every((field) => query[field] && query[field] === entry?.[field]);
}
