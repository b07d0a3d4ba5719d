/*
 * Reads the board's project truth over the bridge and shows it as short text lines, headed by a
 * chip on the state of its log. The section mounts the panel only while it is open, the panel
 * fetches, and the answer is split between `chainWords` for the chip and `TruthRecord` for the
 * content. The record is treated as loose JSON: fields are read through helpers or type checks,
 * and gaps become "?" or are left out.
 */
import { Check, TriangleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import type { ProjectTruthRead, TruthLogCheck } from "../../common/board/boardRecord.js";
import {
  isJsonObject,
  type JsonObject,
  type JsonValue,
  membersOf,
  objectsIn,
  textOrAbsent,
  textOrEmpty,
  textsIn,
} from "../../common/lib/json.js";
import { Chip } from "../components/ui/Chip.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { Icon } from "../components/ui/Icon.js";
import { Measured } from "../components/ui/Measured.js";
import type { Tone } from "../components/ui/tone.js";
import { getTavrinBridge, isWebShell } from "../lib/bridge.js";

/**
 * The versions and decisions that the board's agents have recorded. They are read when the section
 * is opened.
 */
export function ProjectTruthSection({ folderPath }: { folderPath: string | null }) {
  // The panel exists only while this is true, so closing and opening the section reads the truth
  // again.
  const [isOpen, setIsOpen] = useState(false);
  if (isWebShell() || !folderPath) return null;
  return (
    <Disclosure summary="Project truth · versions and decisions" onToggle={setIsOpen}>
      {isOpen && <ProjectTruthPanel key={folderPath} folderPath={folderPath} />}
    </Disclosure>
  );
}

/** Also pass the folder as `key`, so that another board starts empty. */
function ProjectTruthPanel({ folderPath }: { folderPath: string }) {
  const [read, setRead] = useState<ProjectTruthRead | null>(null);
  useEffect(() => {
    // Stops an answer that arrives after the panel was closed from being stored.
    let isOver = false;
    getTavrinBridge()
      ?.readProjectTruth(folderPath)
      .then(
        (answer) => isOver || setRead(answer),
        () => {},
      );
    return () => {
      isOver = true;
    };
  }, [folderPath]);

  // Stays empty while the read is running, and also when it failed or there is no bridge.
  if (!read) return null;
  if (!read.present) {
    return (
      <p className="muted">
        No ground truth recorded yet — so a fresh session can't open knowing the real versions,
        builds, and decisions. Your agents set it once (via the truth tool) and every session after
        reads it here.
      </p>
    );
  }
  // A record can be present and still not be a JSON object. The chip is shown even then, with the
  // reason from the chain below it if there is one.
  const { truth, chain, recordVsChain } = read;
  return (
    <div className="stack" data-testid="project-truth">
      <TruthChainChip chain={chain} recordVsChain={recordVsChain} />
      {isJsonObject(truth) ? (
        <TruthRecord truth={truth} />
      ) : (
        <p>
          This board's record couldn't be read, so there's nothing to show here. Nothing was
          changed. Make sure the board folder is still available, then try again.{" "}
          {chain.why && <Measured>({chain.why})</Measured>}
        </p>
      )}
    </div>
  );
}

type ChipProps = Pick<ProjectTruthRead, "chain" | "recordVsChain">;

function TruthChainChip({ chain, recordVsChain }: ChipProps) {
  const { text, tone, title } = chainWords(chain, recordVsChain);
  const icon = tone === "verified" ? Check : text.startsWith("chain BROKEN") ? TriangleAlert : null;
  return (
    <Chip tone={tone} {...(title && { title })}>
      {icon && <Icon of={icon} />}
      {text}
    </Chip>
  );
}

interface ChainWords {
  text: string;
  tone: Tone;
  title?: string | undefined;
}

/** An unbroken chain only shows that the log wasn't changed, not that what it says is right. */
function chainWords(
  { verified, length, brokenAt, why }: TruthLogCheck,
  recordVsChain: ProjectTruthRead["recordVsChain"],
): ChainWords {
  // The order of the checks matters. Comparing the record with the log says something only once
  // the log's own links hold and it has entries.
  if (!verified) {
    const text = brokenAt ? `chain BROKEN @${brokenAt}` : "chain unverifiable";
    return { text, tone: "alarm", title: why };
  }
  if (length === 0) return { text: "no linked entries yet", tone: "faint" };
  if (recordVsChain === "matches") {
    return {
      text: `chain verified · ${length}`,
      tone: "verified",
      title:
        "The log's links check out, and the record shown is the one its last update saved. Someone able to edit both files could make them line up too, so this doesn't say the record was never changed, or who changed it. It doesn't mean what the record says is correct.",
    };
  }
  if (recordVsChain === "differs") {
    return {
      text: "doesn't match its last saved update",
      tone: "alarm",
      title:
        "The record shown is not the one its log last recorded. The log's own links check out, but that can't tell which file changed or who changed it: an update that stopped between its two writes looks the same. Check the record against source before relying on it.",
    };
  }
  // Reached when `recordVsChain` is neither "matches" nor "differs". It stays an alarm, so that a
  // missing comparison isn't taken for a match.
  return {
    text: "can't be checked",
    tone: "alarm",
    title:
      "The log's own links check out, but its last entry holds no record that could be compared with the one shown, so nothing here says the two are the same.",
  };
}

function TruthRecord({ truth }: { truth: JsonObject }) {
  const products = objectsIn(truth.products).map(productLine);
  // An entry with id "D-4" and summary "Use SQLite" becomes "[D-4] Use SQLite".
  const decisions = objectsIn(truth.decisions).map(
    ({ id, summary }) => `[${textOrAbsent(id) ?? "?"}] ${textOrEmpty(summary)}`,
  );
  return (
    <>
      <Lines of={products} />
      <Lines of={decisions} />
      <Lines of={textsIn(truth.state)} />
      <p className="hint">
        updated {textOrAbsent(truth.updated) ?? "?"} by {textOrAbsent(truth.updated_by) ?? "?"}
      </p>
    </>
  );
}

function Lines({ of: lines }: { of: readonly string[] }) {
  if (lines.length === 0) return null;
  return (
    <ul>
      {lines.map((line, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two lines can have the same text
        <li key={at}>{line}</li>
      ))}
    </ul>
  );
}

function productLine({ name, status, version, latest_build }: JsonObject): string {
  const { artifact, signed } = membersOf(latest_build);
  const build = textOrAbsent(artifact);
  // Only a real boolean says anything about signing. Text such as "true" adds no remark, so an
  // unclear value isn't shown as signed or unsigned.
  const signature =
    typeof signed !== "boolean"
      ? ""
      : signed
        ? " (recorded as signed — not checked here)"
        : " (recorded as unsigned)";
  // Name and status always take a place, with "?" if absent, while version and build drop out. For
  // example, name "App", no status, version "1.2" and no artifact give "App · ? · 1.2". The
  // signature is attached to the artifact, so it disappears along with it.
  return [
    textOrAbsent(name) ?? "?",
    textOrAbsent(status) ?? "?",
    versionText(version),
    build && `${build}${signature}`,
  ]
    .filter(Boolean)
    .join(" · ");
}

function versionText(version: JsonValue | undefined): string | null {
  // A number is turned into text, so that version 0 becomes "0" and isn't removed by the
  // `filter(Boolean)` in `productLine`.
  if (typeof version === "number") return String(version);
  // Empty text, blanks and a single "-" count as no version.
  return typeof version === "string" && !/^-?$/.test(version.trim()) ? version : null;
}
