/*
 * Turns the result of a successful export into the words and the tone that the interface shows for
 * its seal. A local pack gets one fixed text. For any other pack the verification status picks an
 * entry from a table, and the verification's own message, if it has one, replaces the detail of
 * that entry.
 */
import type {
  EvidenceExportResult,
  ReleasePackVerification,
} from "../../../common/authority/evidencePack.js";
import type { Tone } from "../../components/ui/tone.js";

/**
 * Narrowed to the successful result, so a caller has to check `ok` before it can ask for a text.
 */
export type ExportedPack = Extract<EvidenceExportResult, { ok: true }>;

interface SealText {
  headline: string;
  /** A short text for a chip. */
  label: string;
  /**
   * "verified" belongs to the status of the same name alone. A seal that couldn't be checked or
   * attributed is "pending", whereas "alarm" stands for a check that failed, a seal that should be
   * there, or an unreadable anchor.
   */
  tone: Tone;
  detail: string;
}

const LOCAL: SealText = {
  headline: "Local pack exported (unsigned)",
  label: "unsigned",
  tone: "neutral",
  detail: "Local evidence packs do not carry a detached Ed25519 signature.",
};

/** `detail` is used if the verification gives no message of its own. */
const PLATFORM: Readonly<Record<ReleasePackVerification["status"], SealText>> = {
  verified: {
    headline: "Platform release pack — Ed25519 signature verified",
    label: "✓ seal verified",
    tone: "verified",
    detail: "",
  },
  unsigned: {
    headline: "Platform release pack exported (unsigned)",
    label: "unsigned",
    tone: "neutral",
    detail: "",
  },
  "unsigned-anchor-configured": {
    headline: "Platform release pack — seal MISSING while a signer is pinned",
    label: "✗ seal missing",
    tone: "alarm",
    detail:
      "A release-pack signing key is pinned, so an unsealed pack from this source is a failure rather than a legitimate unsigned pack.",
  },
  "untrusted-key": {
    headline: "Platform release pack — signed by an UNTRUSTED key",
    label: "✗ untrusted key",
    tone: "alarm",
    detail: "",
  },
  "manifest-mismatch": {
    headline: "Platform release pack — contents do not match SHA256SUMS",
    label: "✗ contents altered",
    tone: "alarm",
    detail:
      "The manifest does not describe the files in this archive, so any seal over it attests to something other than this pack.",
  },
  "anchor-config-invalid": {
    headline: "Release-pack trust anchor is misconfigured",
    label: "✗ anchor unreadable",
    tone: "alarm",
    detail:
      "The configured signing-key fingerprint(s) could not be read, so no attribution check could run.",
  },
  "unverified-no-anchor": {
    headline: "Seal present but unattributed — no trust anchor configured",
    label: "? seal unattributed",
    tone: "pending",
    detail:
      "No expected signing-key fingerprint is configured, so the seal proves only that the pack is self-consistent.",
  },
  broken: {
    headline: "Release-pack seal could not be verified",
    label: "? seal unavailable",
    tone: "pending",
    detail: "",
  },
  "unverified-no-lib": {
    headline: "Release-pack seal could not be verified",
    label: "? seal unavailable",
    tone: "pending",
    detail: "",
  },
  invalid: {
    headline: "Platform release pack — signature verification failed",
    label: "✗ invalid seal",
    tone: "alarm",
    detail: "",
  },
};

/** Says what kind of pack was exported, and how far its signature can be trusted. */
export function evidencePackSealText(pack: ExportedPack): SealText {
  // A local pack is answered before `signatureVerification` is read, so its text depends on no
  // verification.
  if (pack.source === "local-evidence-pack") return LOCAL;
  const { status, message } = pack.signatureVerification;
  // The table's type demands an entry for each status, so no fallback is needed here, and a new
  // status doesn't compile until it has a text.
  const text = PLATFORM[status];
  // With `||` an empty message also falls back to the table, which `??` would not do. The spread
  // makes a copy, so the shared entry stays unchanged.
  return { ...text, detail: message || text.detail };
}
