/** Evidence packs: single files for people who have neither the board nor Ostrand. */

export interface EvidenceExportRequest {
  projectId: string;
  projectName: string;
  /** The id of the project's workflow. */
  projectKind: string;
  boardFolderPath: string;
  /** The lanes whose verification the pack reports. */
  lanes?: { agentId: string; taskId: string }[];
  /** Default: the operator's downloads folder. */
  outputDir?: string | null;
}

interface SavedPack {
  ok: true;
  path: string;
  filename: string;
  sizeBytes: number;
  sha256: string;
}

export type EvidencePackResult =
  | (SavedPack & { missionCount: number; eventCount: number; authorityEventCount: number })
  | {
      ok: false;
      error:
        | "board_folder_missing"
        | "output_dir_unwritable"
        | "no_missions_for_project"
        | "write_failed";
      message: string;
    };

/**
 * Whether a pack is unchanged since the hosted service sealed it. A companion program answers with
 * the same values.
 */
export interface ReleasePackVerification {
  status:
    | "verified"
    /** The seal is valid, but no key is pinned that says whose seal it should be. */
    | "unverified-no-anchor"
    | "unsigned"
    /** The pack has no seal although a key is pinned, so somebody may have removed it. */
    | "unsigned-anchor-configured"
    | "untrusted-key"
    | "invalid"
    | "manifest-mismatch"
    | "broken"
    | "anchor-config-invalid"
    /** Only the companion program answers this. */
    | "unverified-no-lib";
  message: string;
}

/** The hosted service's own pack, saved unchanged. */
export interface SavedReleasePack extends SavedPack {
  signatureVerification: ReleasePackVerification;
  packFormat: string | null;
}

export type EvidenceExportResult = (
  | (SavedReleasePack & { source: "platform-release-pack" })
  | (EvidencePackResult & {
      source: "local-evidence-pack";
      /** Why this machine built the pack instead of the hosted service. */
      platformFallbackReason: string;
    })
) & {
  /** Whether the board's record can be trusted. Absent without a board or without a record. */
  chainValid?: boolean;
};
