/*
 * Renders the outcome of one source scan as a card and keeps no state of its own, so the content
 * follows from the `scan` prop on each render. Name, git and framework details pass through
 * `scanFacts`, which turns gaps into readable words. A scan that succeeded, names a root and could
 * have checks also gets a `VerifyConfigCard`, keyed by that root so that another root starts with
 * fresh state.
 */
import { isText } from "../../../common/lib/json.js";
import { PRODUCT_VERSION } from "../../../common/productVersion.js";
import type { SourceScanResult } from "../../../common/verify/sourceScan.js";
import { Banner } from "../../components/ui/Banner.js";
import { Chip } from "../../components/ui/Chip.js";
import { Facts } from "../../components/ui/Facts.js";
import { Measured } from "../../components/ui/Measured.js";
import { sourceVersionWarning } from "./sourceIntake.js";
import { VerifyConfigCard } from "./VerifyConfigCard.js";

/**
 * Caps the script list: a scan with ten scripts shows the first six, in the order of
 * `Object.entries`.
 */
const SHOWN_SCRIPTS = 6;

/** Shows what a scan of the source found. */
export function SourceScanCard({ scan }: { scan: SourceScanResult }) {
  const { ok, status, kind, root, message, git, importantFiles, nextChecks } = scan;
  const scripts = Object.entries(scan.scripts);
  const warning = sourceVersionWarning(scan, PRODUCT_VERSION);
  const present = importantFiles.filter((file) => file.present);
  // Any kind other than a repo or folder qualifies only by having at least one script.
  const canHaveChecks = kind === "repo" || kind === "folder" || scripts.length > 0;
  return (
    <section className="stack" aria-label="Source scan">
      <p className="line">
        <b>{message}</b>
        <Chip tone={ok ? "verified" : "pending"} className="end">
          {status}
        </Chip>
      </p>
      <Facts facts={scanFacts(scan)} />
      {warning && (
        <Banner tone="pending" title={warning.title}>
          <p>{warning.body}</p>
        </Banner>
      )}
      {scripts.length > 0 && (
        <>
          <h3>Scripts</h3>
          <Facts
            className="measured"
            facts={scripts
              .slice(0, SHOWN_SCRIPTS)
              .map(([name, command]) => [
                name,
                isText(command) ? command : JSON.stringify(command),
              ])}
          />
        </>
      )}
      {ok && root && canHaveChecks && <VerifyConfigCard key={root} root={root} />}
      {git.root && git.root !== root && (
        <p>
          Repo root <Measured className="as-written">{git.root}</Measured>
        </p>
      )}
      <h3>Found</h3>
      {present.length > 0 ? (
        <p className="line">
          {present.map(({ path }) => (
            <Chip key={path} bare>
              {path}
            </Chip>
          ))}
        </p>
      ) : (
        <p className="muted">No tracked source markers found.</p>
      )}
      <h3>Next checks</h3>
      <ul>
        {nextChecks.map((check) => (
          <li key={check}>→ {check}</li>
        ))}
      </ul>
    </section>
  );
}

function scanFacts(scan: SourceScanResult): [string, string][] {
  const { packageName, packageVersion, packageManager, git, frameworks } = scan;
  // Missing parts drop out before joining, so a name without a version stands alone, and "not
  // detected" appears only when both are empty.
  const name = [packageName, packageVersion].filter(Boolean).join(" ") || "not detected";
  // A repository without a known branch name still reads as "repo", to differ from "none".
  const branch = git.isRepo ? (git.branch ?? "repo") : "none";
  // Compares with null because 0 is a real count and must show as "0 changed"; null falls back to
  // the git status text.
  const changes = git.changedFiles === null ? git.status : `${git.changedFiles} changed`;
  return [
    ["Package", `${name} · ${packageManager}`],
    ["Git", `${branch} · ${changes}`],
    ["Frameworks", frameworks.join(", ") || "none detected"],
  ];
}
