import type { SignalRecord } from "../board/packetRecord.js";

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
