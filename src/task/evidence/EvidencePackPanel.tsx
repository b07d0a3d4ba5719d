/*
 * Shows the export of a project's audit trail and what became of it. The state of the export is
 * kept outside the component under the project's id, and the panel derives the chip, the button's
 * label and the result below from it. A click starts `exportEvidence` with the project and the
 * open board folder, and the panel then follows the state from generating to saved or failed.
 * Without the desktop bridge there is only a notice, and without a folder the button is disabled.
 * A saved pack is described by `evidencePackSealText`, both in the chip and in the result.
 */
import { useBoard } from "../../board/useBoard.js";
import { Banner } from "../../components/ui/Banner.js";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { Disclosure } from "../../components/ui/Disclosure.js";
import { Facts } from "../../components/ui/Facts.js";
import { Measured } from "../../components/ui/Measured.js";
import { PageLink } from "../../components/ui/PageLink.js";
import { type Tone, toneClass } from "../../components/ui/tone.js";
import { getTavrinBridge, hasHostedService } from "../../lib/bridge.js";
import { formatByteSize } from "../../lib/byteSize.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { notify } from "../../lib/notify.js";
import { countNoun } from "../../lib/shortTexts.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import {
  DAMAGED_RECORD_TEXT,
  type EvidenceExport,
  exportEvidence,
  useEvidenceExport,
} from "./evidenceExports.js";
import { type ExportedPack, evidencePackSealText } from "./sealText.js";

/** Exports the whole history of a project as one file that others can verify. */
export function EvidencePackPanel({ project }: { project: ProjectRecord }) {
  const bridge = getTavrinBridge();
  const boardFolderPath = useBoard((board) => board.folderPath);
  const state = useEvidenceExport(project.id);
  // Set only in the saved state, so the result and the folder button disappear while a new export
  // runs or after it has failed.
  const pack = state.kind === "saved" ? state.pack : undefined;
  // This return has to stay below the hooks, because React needs the same hooks to run on each
  // render.
  if (!bridge) {
    return (
      <div className="stack">
        <h2 className="line">
          Evidence Pack
          <Chip className="end">Desktop app only</Chip>
        </h2>
        <p>Evidence pack export is available only inside the packaged desktop app.</p>
      </div>
    );
  }
  // The chip's reason is also the button's tooltip, which explains why the button is disabled when
  // no folder is open.
  const chip = statusChip(state, boardFolderPath !== null);
  return (
    <div className="stack">
      <h2>Evidence Pack</h2>
      <p className="muted">
        Bundle this project's audit trail into a portable <code>.tar.gz</code>
        {hasHostedService()
          ? ". When you are signed in to Ostrand cloud, export fetches the platform release pack (hash-chained; sealed with the platform's Ed25519 key when its signer is available — the result below says which you got). Without a sign-in, or if the platform call fails, it falls back to the local pack"
          : ""}
        : a SHA-256 hash chain that detects whether any record was altered after export. The local
        pack is unsigned.
      </p>
      <PackContents />
      <header className="line">
        <h2>Export</h2>
        <Chip className="end" tone={chip.tone}>
          {chip.label}
        </Chip>
      </header>
      {!boardFolderPath && (
        <p>
          Connect a project folder first on the <PageLink to="/setup">folder-setup page</PageLink>.
          The pack reads its contents from <code>&lt;folder&gt;/missions/</code>.
        </p>
      )}
      <p className="line">
        <Button
          busy={state.kind === "generating"}
          disabled={!boardFolderPath}
          title={chip.reason}
          onClick={() => boardFolderPath && void exportEvidence(project, boardFolderPath)}
        >
          {exportLabel(state)}
        </Button>
        {pack && (
          <Button
            kind="quiet"
            onClick={() => {
              // Opening the folder can fail after a successful export, for which the panel has no
              // state of its own. The error goes to a notification and the pack stays on show.
              bridge
                .showItemInFolder(pack.path)
                .catch((error: unknown) => notify.error(plainErrorText(error)));
            }}
          >
            Show in folder
          </Button>
        )}
      </p>
      {pack && <SavedPack pack={pack} />}
      {state.kind === "failed" && (
        <div role="alert">
          <p className="alarm">✗ Export failed — {state.reason}</p>
          <p className="as-written">{state.message}</p>
        </div>
      )}
    </div>
  );
}

/**
 * A failed export has the same label as one that was never started, since there is no pack to
 * export again.
 */
function exportLabel({ kind }: EvidenceExport): string {
  if (kind === "generating") return "Generating…";
  return kind === "saved" ? "Export again" : "Export evidence pack";
}

/**
 * The common form for all states. Only the missing folder gives a reason here; the label and tone
 * of a saved pack come from its seal text.
 */
interface StatusChip {
  label: string;
  tone?: Tone;
  /** Why nothing can be exported. */
  reason?: string;
}

function statusChip(state: EvidenceExport, hasBoard: boolean): StatusChip {
  // Comes first, so a missing folder outweighs even a saved pack in the chip. The details of that
  // pack still appear below the button.
  if (!hasBoard) return { label: "◐ no folder", reason: "No board folder is connected." };
  if (state.kind === "generating") return { label: "⌛ generating…", tone: "live" };
  // Leaves the wording to the same function that writes the result below, so that the chip and the
  // headline can't disagree about the seal.
  if (state.kind === "saved") return evidencePackSealText(state.pack);
  // What remains besides a failure is an export that hasn't been started.
  return state.kind === "failed" ? { label: "✗ failed", tone: "alarm" } : { label: "ready" };
}

/**
 * Texts for display only; changing them doesn't change what is exported. The names also serve as
 * React keys, so each may occur just once.
 */
const PACK_FILES = [
  ["README.md", "operator-readable explanation of every file"],
  ["manifest.json", "machine-readable index + project metadata + chain head"],
  ["missions.jsonl", "raw event log (canonical source of truth)"],
  ["chain-records.jsonl", "hash-chained linearization for offline verification"],
  ["authority-events.jsonl", "disputes + resolutions (when present)"],
  ["SHA256SUMS", "per-file integrity hashes"],
] as const;

/**
 * The list describes the local pack alone. The remark about the other layout appears only where a
 * hosted service could deliver such a pack.
 */
function PackContents() {
  return (
    <Disclosure summary="What's inside the local pack">
      {hasHostedService() && (
        <p className="hint">
          (The platform release pack has its own layout — tasks, events, policy decisions, an
          audit-chain extract, and an embedded offline verifier — documented in its README.md.)
        </p>
      )}
      <ul className="hint">
        {PACK_FILES.map(([name, content]) => (
          <li key={name}>
            <code>{name}</code> — {content}
          </li>
        ))}
      </ul>
    </Disclosure>
  );
}

/**
 * The warning about a damaged record comes before the headline, because a pack can be saved
 * although its chain is broken. A local pack also tells why the platform's pack wasn't available,
 * if there is a hosted service and a reason was given.
 */
function SavedPack({ pack }: { pack: ExportedPack }) {
  const { headline, tone, detail } = evidencePackSealText(pack);
  // Being a constant, this also narrows the type of `pack` wherever it is tested, which gives
  // access to the fallback reason and the counts of a local pack.
  const isLocal = pack.source === "local-evidence-pack";
  // The comparison with false is deliberate in effect: a pack that says nothing about its chain
  // raises no alarm.
  return (
    <>
      {pack.chainValid === false && (
        <Banner tone="alarm" role="alert">
          <p>{DAMAGED_RECORD_TEXT}</p>
        </Banner>
      )}
      <p className="as-written">
        <b className={tone === "neutral" ? undefined : toneClass(tone)}>{headline}</b>{" "}
        <Measured>{pack.filename}</Measured>
      </p>
      <p className="muted">{detail}</p>
      {isLocal && hasHostedService() && pack.platformFallbackReason && (
        <p className="hint">Platform release pack unavailable — {pack.platformFallbackReason}</p>
      )}
      <Facts
        facts={[
          ["Size:", formatByteSize(pack.sizeBytes)],
          ["Bundled:", isLocal ? bundledText(pack) : null],
          ["SHA-256:", <Measured key="hash">{pack.sha256}</Measured>],
          ["Path:", <Measured key="path">{pack.path}</Measured>],
        ]}
      />
      <p className="hint">
        Hand the file + SHA-256 to the recipient. They can confirm the downloaded archive matches
        this checksum with <code>sha256sum</code> (Linux/macOS) or <code>Get-FileHash</code>{" "}
        (PowerShell).
        {hasHostedService() && (
          <>
            {" "}
            For a platform pack, run its embedded verifier or <code>corvane-verify</code> to check
            the contents and report the detached-signature state.
          </>
        )}
      </p>
    </>
  );
}

/**
 * Accepts only a local pack, whose type has these counts. Tasks and events are listed even at
 * zero, but authority events only if there are some: with 2, 5 and 0 the text has two parts, with
 * 2, 5 and 1 it has three.
 */
function bundledText(pack: Extract<ExportedPack, { source: "local-evidence-pack" }>): string {
  const { missionCount, eventCount, authorityEventCount } = pack;
  return [
    countNoun(missionCount, "task"),
    countNoun(eventCount, "event"),
    ...(authorityEventCount > 0 ? [countNoun(authorityEventCount, "authority event")] : []),
  ].join(", ");
}
