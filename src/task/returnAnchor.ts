const ANCHOR_FIELDS = [
  "returnAnchor",
  "boardFolderPath",
  "workspacePath",
  "packetPath",
  "dispatchId",
  "sourceIdentity",
] as const;

/**
 * To what an act on a lane belongs: its newest return on the record, and where that came from. After
 * another return, the act no longer counts.
 */
export type ReturnAnchorEntry = Readonly<Record<(typeof ANCHOR_FIELDS)[number], string>>;

export function returnAnchorMatches(
  entry: ReturnAnchorEntry | null | undefined,
  query: { readonly [Field in keyof ReturnAnchorEntry]?: string | null },
): boolean {
  return ANCHOR_FIELDS.every((field) => query[field] && query[field] === entry?.[field]);
}
