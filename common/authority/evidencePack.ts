/** What leaves the machine as one file, for somebody who has neither the board nor Ostrand. */

export interface EvidenceExportRequest {
  projectId: string;
  projectName: string;
  /** Its workflow. */
  projectKind: string;
  boardFolderPath: string;
  /** What the pack states the verification of. */
  lanes?: { agentId: string; taskId: string }[];
  /** Default: the operator's downloads. */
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

/** Whether a pack is what the hosted service sealed. A companion program gives the same answers. */
export interface ReleasePackVerification {
  status:
    | "verified"
    /** The seal holds, and nobody said whose it should be. */
    | "unverified-no-anchor"
    | "unsigned"
    /** A key is pinned, so somebody may have taken the seal away. */
    | "unsigned-anchor-configured"
    | "untrusted-key"
    | "invalid"
    | "manifest-mismatch"
    | "broken"
    | "anchor-config-invalid"
    /** The companion's alone. */
    | "unverified-no-lib";
  message: string;
}

/** The hosted service's own pack, exactly as it came. */
export interface SavedReleasePack extends SavedPack {
  signatureVerification: ReleasePackVerification;
  packFormat: string | null;
}

export type EvidenceExportResult = (
  | (SavedReleasePack & { source: "platform-release-pack" })
  | (EvidencePackResult & {
      source: "local-evidence-pack";
      /** Why it isn't the hosted service's own pack. */
      platformFallbackReason: string;
    })
) & {
  /** Whether the board's record can be trusted; absent without a board, or while it has none. */
  chainValid?: boolean;
};
