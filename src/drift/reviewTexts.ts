import type { SignalRecord } from "../board/packetRecord.js";

/** Texts shown while the operator reviews an agent's return. */

export const refereeLabelTexts = {
  supported: "Supported",
  conflicts: "Conflicts with evidence",
  /** Only the text check says so. */
  may_conflict: "May conflict",
  not_established: "Not established",
} as const;

export type RefereeLabel = keyof typeof refereeLabelTexts;

export function refereeLabelCounts(
  findings: readonly { label: string }[],
): Readonly<Record<RefereeLabel, number>> {
  const count = (wanted: RefereeLabel) => findings.filter(({ label }) => label === wanted).length;
  return {
    supported: count("supported"),
    conflicts: count("conflicts"),
    may_conflict: count("may_conflict"),
    not_established: count("not_established"),
  };
}

/** Ends a sentence that asks for checks. `act` is a link to them. */
export const runChecksBelow = { act: "Run checks", place: " is below." } as const;

/** What the agent says about its work, in its own words. */
interface SignalReportQuote {
  quote: string;
  agent: string | null;
  state: string | null;
  at: string | null;
}

export function signalReportQuote(signal: SignalRecord | null): SignalReportQuote | null {
  const [verdict, next, action] = [signal?.verdict, signal?.next, signal?.action].map(
    (text) => text?.trim() ?? "",
  );
  const said = verdict || (action && `action: ${action}`);
  if (!signal || !said) return null;
  const { owner: agent, state, at } = signal;
  return { quote: next ? `${said} Next: ${next}` : said, agent, state, at };
}

/** The complete text of a return, for comparing it with decisions. */
export function joinReportParts(
  signal: Pick<SignalRecord, "verdict" | "next"> | null,
  reportBody?: string | null,
): string {
  return [signal?.verdict, signal?.next, reportBody].filter((part) => part?.trim()).join("\n\n");
}
