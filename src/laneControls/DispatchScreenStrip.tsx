/*
 * Shows the verdict on a task's dispatch as a row of chips, a paragraph of reasons and one chip
 * for each module that was run. The verdict is read from the board by task id, and two plain
 * functions turn it into texts. Nothing here writes to the board or holds the dispatch back.
 */
import type { AutonomyAdvisory, DispatchVerdict } from "../../common/board/evidenceLinks.js";
import { useBoard } from "../board/useBoard.js";
import { Chip } from "../components/ui/Chip.js";
import type { Tone } from "../components/ui/tone.js";

/**
 * The lookup by action has no fallback, so each action of a verdict needs an entry. "warn" and
 * "escalate" look the same and differ only in the label.
 */
const ACTION_TONES = {
  allow: "verified",
  warn: "pending",
  escalate: "pending",
  block: "tampered",
} as const;

/**
 * A module's status may be one that isn't listed; the chip is then "muted" and still shows the
 * status as text.
 */
const MODULE_TONES = new Map<string, Tone>([
  ["passed", "verified"],
  ["warned", "pending"],
  ["blocked", "tampered"],
]);

/** Shows what the evidence service said about the text of a dispatch. It never stops one. */
export function DispatchScreenStrip({ taskId }: { taskId: string }) {
  const verdict = useBoard((board) => board.dispatchVerdicts[taskId]);
  // Without a verdict for this task the strip takes no room.
  if (!verdict) return null;
  const { label, trustLabel, detail } = dispatchScreenSummary(verdict);
  const advisory = autonomyAdvisoryText(verdict.autonomyAdvisory);
  return (
    <div className="stack" data-testid="dispatch-screen">
      <p className="line">
        <Chip tone={ACTION_TONES[verdict.action]}>{label}</Chip>
        <Chip bare>{trustLabel}</Chip>
        {verdict.truncated && <Chip bare>truncated</Chip>}
      </p>
      <p>{detail}</p>
      {advisory && <p className="muted">{advisory}</p>}
      {verdict.modules.length > 0 && (
        <p className="line">
          {verdict.modules.map(({ module, status, riskScore }) => (
            <Chip
              key={module}
              bare
              tone={MODULE_TONES.get(status) ?? "muted"}
              title={`${module}: ${status} (risk ${riskScore})`}
            >
              {module} · {status}
            </Chip>
          ))}
        </p>
      )}
    </div>
  );
}

/**
 * An empty reason or a flag that isn't set drops out of `detail`, so no double spaces are left.
 * The score is rounded to two places, and `Number` then takes off trailing zeros: 0.876 gives
 * 0.88, and 0.8 gives 0.8 rather than 0.80.
 */
function dispatchScreenSummary(verdict: DispatchVerdict) {
  const { action, trustScore, reason, trustReasoning, truncated } = verdict;
  return {
    label: `dispatch screen · ${action}`,
    trustLabel: `trust ${Number(trustScore.toFixed(2))}`,
    detail: [
      "The platform screened the content Ostrand sent for this dispatch handoff.",
      reason,
      trustReasoning,
      truncated &&
        "Long handoff content was truncated before screening — only the sent prefix was checked.",
      "Advisory only — this screen result did not stop the dispatch.",
    ]
      .filter(Boolean)
      .join(" "),
  };
}

function autonomyAdvisoryText(advisory: AutonomyAdvisory | null | undefined): string | null {
  if (advisory?.advisory !== true) return null;
  const { mode, weakestDimensionName: name, weakestDimensionValue: value } = advisory;
  // The test is against null, not for truth, so a weakest value of 0 is still named. If either
  // half is missing, the whole addition is left out.
  const weakest =
    name !== null && value !== null ? ` — weakest trust dimension ${name} ${value}` : "";
  return `Platform advisory (Ombrin unified gate): ${mode.toUpperCase()}${weakest}. Advisory only; it never gates this dispatch.`;
}
