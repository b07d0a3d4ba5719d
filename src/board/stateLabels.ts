/** The words shown to the operator for the States of packets, runs and records. */

type Labels = Readonly<Record<string, string>>;

export const acceptedLabel = "Accepted";
export const acceptedOverrideLabel = "Accepted · override";

const PACKET_STATES: Labels = {
  PROPOSED: "Proposed",
  READY: "Ready to start",
  IN_PROGRESS: "In progress",
  REVIEW_READY: "Ready for review",
  RETURNED: "Returned by the agent",
  RETURNED_UNREVIEWED: "Returned, not reviewed yet",
  AUDITED_PARTIAL: "Partly checked, not signed off",
  AUDITED: acceptedLabel,
  AUDITED_MERGEABLE: "Accepted, ready to merge",
  MERGED: "Merged",
  BLOCKED: "Blocked",
  DEFERRED: "Parked",
  DONE: "Done",
  CLOSED: "Closed",
  UNKNOWN: "Status unclear",
};

/**
 * Only accepted States have an entry here. Others, such as DONE, keep their usual label even with
 * an override.
 */
const OVERRIDDEN_STATES: Labels = {
  AUDITED: acceptedOverrideLabel,
  AUDITED_MERGEABLE: "Accepted · override, ready to merge",
};

/**
 * Tries the override labels first, then the usual ones, and at last makes a label from the text
 * itself, so an unknown `shipping_soon` reads "Shipping soon".
 */
export function packetStateLabel(
  state: string,
  { acceptedWithOverride = false }: { acceptedWithOverride?: boolean } = {},
): string {
  const key = stateKey(state);
  const overridden = acceptedWithOverride ? labelIn(OVERRIDDEN_STATES, key) : undefined;
  return overridden ?? labelIn(PACKET_STATES, key) ?? humanised(state);
}

/**
 * Holds the States that read differently as a claim, such as "Still working" for IN_PROGRESS.
 * Those missing here, like MERGED, get the packet's label.
 */
const REPORTED_STATES: Labels = {
  AWAITING_REVIEW: "Ready for review",
  REVIEW_READY: "Ready for review",
  IN_PROGRESS: "Still working",
  BLOCKED: "Blocked",
  DONE: "Done",
};

/** The label for a State that an agent claims. */
export function reportedStateLabel(state: string): string {
  return labelIn(REPORTED_STATES, stateKey(state)) ?? packetStateLabel(state);
}

const TRUTH_GAPS: Labels = {
  aligned: "On track",
  unobserved: "Not watched",
  drifted: "Record and computer disagree",
  died_silently: "Stopped without a report",
};

/**
 * Only case and outer spaces are evened out, so `died silently` without the underscore misses the
 * table and reads "Died silently".
 */
export function truthGapLabel(gap: string): string {
  return labelIn(TRUTH_GAPS, gap.trim().toLowerCase()) ?? humanised(gap);
}

/**
 * One level has its own words. Any other is shown as written, tidied up.
 */
export function autonomyLevelLabel(level: string): string {
  return stateKey(level) === "FULL_HUMAN" ? "New work paused" : humanised(level);
}

const CUE_TYPES: Labels = {
  SPAWN: "No return yet",
  RETURN: "Returned",
  PROOF: "Review stage",
  GAP: "Check the run",
  BREACH: "Needs a decision",
  RELEASE: "Ready to release",
};

export function cueTypeLabel(type: string): string {
  return labelIn(CUE_TYPES, type.trim().toUpperCase()) ?? humanised(type);
}

export const integrityLabels = {
  verified: "Record intact",
  unverifiable: "Can't be checked",
} as const;

/**
 * Brings spellings to the form of the tables' keys: `in-progress` and `In progress` both become
 * IN_PROGRESS.
 */
function stateKey(text: string): string {
  return text.trim().toUpperCase().replace(/[ -]+/g, "_");
}

/** Agents choose these words, so they could be a name like `constructor`. */
function labelIn(labels: Labels, key: string): string | undefined {
  return Object.hasOwn(labels, key) ? labels[key] : undefined;
}

function humanised(text: string): string {
  const words = text
    .replace(/[_\s-]+/g, " ")
    .trim()
    .toLowerCase();
  // Text of only spaces, hyphens or underscores leaves no words, so the label says that nothing
  // was recorded.
  return words ? words.charAt(0).toUpperCase() + words.slice(1) : "Not recorded";
}
